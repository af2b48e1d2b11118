import { criarFolego, criarVez } from '../../shared/vez.ts';
import { contaDaConexao } from './abertura.ts';
import type { Atividades } from './atividades.ts';
import { type Conexao, nomeDaSala, salasAbertas } from './conexoes.ts';
import type { Base } from './contexto.ts';
import type { Presenca } from './presenca.ts';
import type { TransmissoesDoTempoReal } from './transmissoes.ts';
import type { VozDoTempoReal } from './voz.ts';

interface Partes {
  presenca: Presenca;
  atividades: Atividades;
  voz: VozDoTempoReal;
  telas: TransmissoesDoTempoReal;
  conferirDireitos: (salaId: string) => void;
}

/** Quando uma conexão se fecha, e quando alguém deixa de ter direito ao que ouvia. */
export function criarSaida(base: Base, { presenca, atividades, voz, telas, conferirDireitos }: Partes) {
  const { io, salas, conexoes, config, tentar, paraUsuarios } = base;

  /** Cada passo por si: um que falhe não pode deixar a pessoa presa na voz, ou online para sempre. */
  function aoDesconectar(conexao: Conexao): void {
    const { id } = conexao.data.conta;
    tentar('saída da voz', () => voz.soltarVoz(conexao.id));
    tentar('saída da conta', () => {
      // O que a pessoa jogava e ouvia some antes dela, enquanto ainda se sabe em que salas estava.
      if (conexoes.da(id).length === 1) atividades.esquecerAtividades(id);
    });
    if (conexoes.tirar(conexao)) {
      tentar('presença', () => presenca.avisarPresencaDeTodoJeito(id));
      presenca.esquecerStatus(id);
    }
    tentar('saída das transmissões', () => {
      for (const salaId of new Set(telas.soltarTransmissoes(conexao.id))) telas.avisarTransmissoes(salaId);
    });
  }

  /** Quem sai pode estar ligado a outra instância: cada uma faz o mesmo com as conexões que tem. */
  function emTodaInstancia<Valores extends unknown[]>(nome: string, fazer: (...valores: Valores) => void) {
    const aqui = (...valores: Valores) => tentar(nome, () => fazer(...valores));
    io.on(nome, aqui as (...valores: unknown[]) => void);
    return (...valores: Valores): void => {
      aqui(...valores);
      if (config.redisUrl) io.serverSideEmit(nome, ...valores);
    };
  }

  const esvaziarCanais = emTodaInstancia('sala excluída', (salaId: string, canais: string[]) => {
    for (const canalId of canais) voz.aoExcluirCanal(canalId, salaId, { motivo: 'fora-da-sala' });
    io.local.in(nomeDaSala(salaId)).socketsLeave(nomeDaSala(salaId));
  });

  /**
   * Corta a conexão no transporte, depois de os avisos já enviados saírem. Uma despedida do protocolo faria a página
   * desistir de voltar; assim ela volta, e ouve que já não entra.
   */
  function cortar(conexao: Conexao): void {
    // Numa queda as telas esperam pelo dono, e quem assiste continua ligado a ele; desta vez ele não volta.
    telas.encerrarTodas(({ hostSocket }) => hostSocket === conexao.id);
    conexao.conn.close();
    // Quem deixa de ler só cai muito depois, e até lá continuaria na chamada. De um transporte que se fecha, a despedida
    // já não sai.
    conexao.disconnect();
  }

  /** Se tudo o que a conexão tem aberto ainda é de quem a abriu. */
  function aindaPode(conexao: Conexao): boolean {
    const { id } = conexao.data.conta;
    if (!contaDaConexao(conexao, base)) return false;
    if (!salasAbertas(conexao).every((salaId) => salas.ehMembro(salaId, id))) return false;
    const canalId = base.voz.canalDoSocket(conexao.id);
    if (!canalId) return true;
    const canal = base.canais.doMembro(canalId, id);
    return canal !== undefined && !base.amigos.dmBloqueada(canal.sala_id);
  }

  return {
    aoDesconectar,

    /**
     * O que as outras instâncias avisaram se perdeu, também quem foi tirado do quê. As páginas leem de novo o que têm
     * aberto; a conexão de quem perdeu algo cai, e na volta cada porta diz o que ainda se abre.
     */
    aoPerderAvisos: emTodaInstancia('avisos perdidos', async () => {
      io.local.emit('servidor:avisos-perdidos');
      const folego = criarFolego(criarVez());
      for (const conexao of [...io.sockets.sockets.values()] as Conexao[]) {
        await folego();
        if (!aindaPode(conexao)) cortar(conexao);
      }
    }),

    aoMudarDireitos: emTodaInstancia('direitos', conferirDireitos),
    aoExcluirCanal: emTodaInstancia('canal excluído', (canalId: string, salaId: string) =>
      voz.aoExcluirCanal(canalId, salaId),
    ),

    aoSairDaSala: emTodaInstancia('saiu da sala', (salaId: string, usuarioId: string) => {
      for (const conexao of conexoes.da(usuarioId)) conexao.leave(nomeDaSala(salaId));
      voz.tirarDaSala(salaId, usuarioId, { motivo: 'fora-da-sala' });
      telas.encerrarTodas((outra) => outra.salaId === salaId && outra.usuarioId === usuarioId);
      presenca.avisarPresenca(salaId);
    }),

    aoExcluirSala(salaId: string, { membros, canais }: { membros: readonly string[]; canais: string[] }): void {
      // A conversa já não diz de quem é, e o telefone da outra pessoa continuaria tocando.
      if (salas.ehDm(salaId)) paraUsuarios(membros).emit('dm:chamada-fim', { salaId });
      // Antes de a voz acabar: é por aqui que quem estava nela sabe por quê.
      paraUsuarios(membros).emit('sala:excluida', { salaId });
      esvaziarCanais(salaId, canais);
    },

    aoEncerrarConta: emTodaInstancia('conta encerrada', (usuarioId: string) => {
      // Também as que esperam por quem caiu.
      telas.encerrarTodas((outra) => outra.usuarioId === usuarioId);
      for (const conexao of conexoes.da(usuarioId)) cortar(conexao);
    }),
    aoEncerrarSessao: emTodaInstancia('sessão encerrada', (usuarioId: string) => {
      for (const conexao of conexoes.da(usuarioId)) if (!contaDaConexao(conexao, base)) cortar(conexao);
    }),
  };
}
