import type { PessoaPublica } from '../../protocolo/registros.ts';
import type { ConversaDireta, Presenca } from '../../protocolo/rotas.ts';
import type { Conversa } from '../conversa/index.ts';
import type { Estado } from '../nucleo/estado.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { listaViva } from './lista-viva.ts';
import { relacaoCom } from './relacao.ts';

type Amizades = NonNullable<Estado['amizades']>;
type Conversas = NonNullable<Estado['conversas']>;

const primeiro = (conversas: Conversas, dm: ConversaDireta): Conversas => [
  dm,
  ...conversas.filter(({ salaId }) => salaId !== dm.salaId),
];

/** Quem a pessoa conhece e com quem conversa. Lido a cada conexão; dali em diante, é o que o servidor conta. */
export function ligarListas(
  { pedir, pagina, ligacao }: Nucleo,
  { lendo, lerDeNovo, aoLer }: Pick<Conversa, 'lendo' | 'lerDeNovo' | 'aoLer'>,
) {
  const { estado, mudar } = pagina;
  const amizades = listaViva<Amizades>({
    pedir: () => pedir('GET', '/amigos'),
    atual: () => estado.amizades,
    mostrar: (lista) => mudar({ amizades: lista }),
  });
  const conversas = listaViva<Conversas>({
    pedir: async () => (await pedir('GET', '/dms')).dms,
    atual: () => estado.conversas,
    mostrar(lista) {
      mudar({ conversas: lista });
      // Uma lista pedida antes de a leitura chegar ao servidor traz de volta o que a pessoa já leu.
      if (lista.some(({ salaId, naoLidas }) => salaId === pagina.salaAtual() && naoLidas > 0)) lerDeNovo();
    },
  });

  /** Muda uma pessoa em toda lista em que ela está. */
  function mudarPessoa(id: string, campos: Partial<PessoaPublica> | Presenca): void {
    const mudada = <P extends { id: string }>(pessoa: P): P => (pessoa.id === id ? { ...pessoa, ...campos } : pessoa);
    amizades.mudar(({ amigos, recebidos, enviados, bloqueados }) => ({
      amigos: amigos.map(mudada),
      recebidos: recebidos.map(mudada),
      enviados: enviados.map(mudada),
      bloqueados: bloqueados.map(mudada),
    }));
    conversas.mudar((lista) => lista.map((dm) => (dm.outro.id === id ? { ...dm, outro: mudada(dm.outro) } : dm)));
  }

  /** Algo novo numa conversa a põe no alto da lista. Uma que não está nela tinha sido fechada, ou é nova. */
  function chegouEm(salaId: string, porLer: boolean, ultimaEm = Date.now()): void {
    if (!estado.conversas?.some((dm) => dm.salaId === salaId)) {
      conversas.ler();
      return;
    }
    conversas.somar((lista) => {
      const dm = lista.find((outra) => outra.salaId === salaId);
      return dm ? primeiro(lista, { ...dm, ultimaEm, naoLidas: dm.naoLidas + (porLer ? 1 : 0) }) : lista;
    });
  }
  /** As mensagens que esta página contou em cada conversa: uma leitura pode ser de antes das últimas. */
  const contadas = new Map<string, number[]>();
  function leu(salaId: string, ate: number): void {
    const restam = contadas.get(salaId)?.filter((id) => id > ate) ?? [];
    contadas.set(salaId, restam);
    conversas.mudar((lista) => lista.map((dm) => (dm.salaId === salaId ? { ...dm, naoLidas: restam.length } : dm)));
  }
  const tirar = (salaId: string) => conversas.mudar((lista) => lista.filter((dm) => dm.salaId !== salaId));
  const tem = (salaId: string | null) => estado.conversas?.some((dm) => dm.salaId === salaId) ?? false;

  ligacao.aoVoltarAOuvir(() => {
    amizades.ler();
    conversas.ler();
  });
  ligacao.ouvir('amigos:atualizar', amizades.ler);
  ligacao.ouvir('conta:salas', conversas.ler);
  ligacao.ouvir('amigos:presenca', ({ usuarioId, status, online }) => mudarPessoa(usuarioId, { status, online }));
  ligacao.ouvir('usuario:atualizado', ({ usuario }) => mudarPessoa(usuario.id, usuario));
  ligacao.ouvir('dm:mensagem', ({ salaId, mensagem }) => {
    const { id, usuario_id: autor, canal_id: canalId, criado_em: quando } = mensagem;
    const porLer = autor !== pagina.euId() && !lendo(salaId, canalId);
    if (porLer) contadas.set(salaId, [...(contadas.get(salaId) ?? []), id]);
    chegouEm(salaId, porLer, quando);
  });
  ligacao.ouvir('dm:transmissao', ({ salaId }) => chegouEm(salaId, salaId !== pagina.salaAtual()));
  aoLer(({ salaId, mensagemId }) => {
    if (!estado.conversas || tem(salaId)) leu(salaId, mensagemId);
  });
  // A conta da outra pessoa acabou, e a conversa com ela.
  ligacao.ouvir('sala:excluida', ({ salaId }) => {
    if (tem(salaId)) tirar(salaId);
  });
  // De quem não é amigo só se sabe a presença pelas salas que se abrem. A de um amigo o servidor conta, e uma sala
  // guardada a mostraria como era.
  pagina.observar(['presencas'], () => {
    const { presencas } = estado;
    for (const { outro } of estado.conversas ?? []) {
      const status = presencas[outro.id];
      if (!status || status === outro.status || relacaoCom(estado, outro.id) === 'amigo') continue;
      mudarPessoa(outro.id, { status, online: status !== 'offline' });
    }
  });

  return {
    /** Quem acaba de mudar uma amizade espera até a lista mostrar a mudança. */
    amizadesEmDia: amizades.emDia,
    /** Uma conversa que acaba de ser aberta. A que já está na lista não sai do lugar. */
    acrescentar: (dm: Pick<ConversaDireta, 'salaId' | 'outro'>) =>
      conversas.mudar((lista) =>
        lista.some(({ salaId }) => salaId === dm.salaId)
          ? lista
          : primeiro(lista, { ...dm, ultimaEm: Date.now(), naoLidas: 0 }),
      ),
    /** A pessoa fechou a conversa. Uma mensagem que chegou nisso já a abriu de novo, e só o servidor sabe. */
    async fechada(salaId: string): Promise<void> {
      tirar(salaId);
      await conversas.ler();
    },
  };
}

export type Listas = ReturnType<typeof ligarListas>;
