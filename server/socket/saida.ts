import type { Atividades } from './atividades.ts';
import { type Conexao, nomeDaSala, salasAbertas } from './conexoes.ts';
import type { ContextoDaVoz, VozDoTempoReal } from './voz.ts';

type Contexto = ContextoDaVoz & VozDoTempoReal & Atividades;

/** Quando uma conexão se fecha, e quando alguém deixa de ter direito ao que ouvia. */
export function criarSaida(contexto: Contexto) {
  const { io, voz, conexoes, limites, config, tentar, paraUsuarios } = contexto;
  const { estaOnline, avisarPresenca, avisarPresencaDeTodoJeito, esquecerStatus, esquecerAtividades } = contexto;
  const { avisarSaidaDaVoz, avisarTransmissoes, soltarTransmissoes, encerrarTodas, tirarDaVoz, aoExcluirCanal } =
    contexto;

  /** Cada passo por si: um que falhe não pode deixar a pessoa presa na voz, ou online para sempre. */
  function aoDesconectar(conexao: Conexao): void {
    const { id } = conexao.data.conta;
    // As salas de quem estava invisível não ouvem que ele se foi.
    const abertas = estaOnline(id) ? salasAbertas(conexao) : [];
    const comTransmissao = new Set(abertas);

    tentar('saída da voz', () => {
      const participante = voz.sair(conexao.id);
      if (participante) avisarSaidaDaVoz(participante);
    });
    tentar('saída da conta', () => {
      // O que a pessoa jogava e ouvia some antes dela, enquanto ainda se sabe em que salas estava.
      if (conexoes.da(id).length === 1) esquecerAtividades(id);
    });
    if (conexoes.tirar(conexao)) {
      tentar('presença', () => avisarPresencaDeTodoJeito(id));
      esquecerStatus(id);
    }
    tentar('saída das transmissões', () => {
      for (const salaId of soltarTransmissoes(conexao.id)) comTransmissao.add(salaId);
    });
    for (const salaId of abertas) avisarPresenca(salaId);
    for (const salaId of comTransmissao) tentar('transmissões', () => avisarTransmissoes(salaId));
    limites.esquecer(conexao.id);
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
    for (const canalId of canais) aoExcluirCanal(canalId, salaId);
    io.local.in(nomeDaSala(salaId)).socketsLeave(nomeDaSala(salaId));
  });

  return {
    aoDesconectar,

    aoSairDaSala: emTodaInstancia('saiu da sala', (salaId: string, usuarioId: string) => {
      for (const conexao of conexoes.da(usuarioId)) conexao.leave(nomeDaSala(salaId));
      for (const { socketId, salaId: onde } of voz.doUsuario(usuarioId)) if (onde === salaId) tirarDaVoz(socketId, {});
      encerrarTodas({ salaId, usuarioId });
      avisarPresenca(salaId);
    }),

    aoExcluirSala(salaId: string, { membros, canais }: { membros: string[]; canais: string[] }): void {
      esvaziarCanais(salaId, canais);
      paraUsuarios(membros).emit('sala:excluida', { salaId });
    },

    /**
     * Corta as conexões no transporte, depois de os avisos já enviados saírem. Uma despedida do protocolo faria a
     * página desistir de voltar; assim ela volta, e ouve que já não entra.
     */
    aoEncerrarConta: emTodaInstancia('conta encerrada', (usuarioId: string) => {
      for (const conexao of conexoes.da(usuarioId)) conexao.conn.close();
    }),
  };
}
