import type { LinhaDaSala } from '../../protocolo/registros.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { campoTexto, modal } from '../ui/index.ts';

/** Um diálogo de um campo só: Enter faz o mesmo que o botão, que não se aperta duas vezes. */
function perguntar(opcoes: {
  titulo: string;
  sub: string;
  botao: string;
  rotulo: string;
  dica: string;
  limite?: number;
  /** O pedido ao servidor; a recusa, ou nada para pedir, deixa o diálogo aberto. Devolve o que fazer depois dele. */
  aoConfirmar: (escrito: string) => Promise<(() => Promise<void>) | null>;
}): void {
  const { titulo, sub, botao, rotulo, dica, limite, aoConfirmar } = opcoes;
  const { campo, input } = campoTexto(rotulo, '', dica, limite);
  const confirmar = async () => {
    const enviar = campo.closest('.modal')?.querySelector<HTMLButtonElement>('.btn-primario');
    if (!enviar || enviar.disabled) return;
    enviar.disabled = true;
    try {
      const continuar = await aoConfirmar(input.value);
      if (!continuar) return;
      // Fechado antes de a sala abrir: o foco vai para a mensagem, e outro Enter não pede tudo de novo.
      fechar();
      await continuar();
    } finally {
      enviar.disabled = false;
    }
  };
  input.addEventListener('keydown', ({ key, isComposing }) => {
    if (key === 'Enter' && !isComposing) confirmar();
  });
  const fechar = modal({
    titulo,
    sub,
    conteudo: campo,
    acoes: [
      { texto: 'Cancelar', aoClicar: () => fechar() },
      { texto: botao, classe: 'btn-primario', aoClicar: confirmar },
    ],
  });
}

/** O código de um convite, colado sozinho ou dentro do link, com o que vier depois dele. */
function codigoDoConvite(colado: string): string {
  const [endereco = ''] = colado.split(/[?#]/);
  const pedacos = endereco.split('/').map((pedaco) => pedaco.trim());
  return pedacos.findLast(Boolean)?.toUpperCase() ?? '';
}

/** As portas de entrada: criar uma sala ou chegar a uma pelo convite. `aoEntrar` leva a pessoa até ela. */
export function criarEntradas(
  { plataforma, api, aviso, tentar }: Nucleo,
  { aoEntrar }: { aoEntrar: (sala: LinhaDaSala) => Promise<unknown> },
) {
  /** Aceita um convite. Devolve como abrir a sala dele; nada quando foi recusado. */
  async function aceitar(codigo: string): Promise<(() => Promise<void>) | null> {
    const aceito = await tentar(api.aceitarConvite(codigo));
    if (!aceito) return null;
    const { sala, jaEra } = aceito;
    return async () => {
      await aoEntrar(sala);
      aviso(jaEra ? 'Você já estava nessa sala.' : 'Bem-vindo à sala!');
    };
  }

  const criarSala = () =>
    perguntar({
      titulo: 'Criar uma sala',
      sub: 'Depois é só mandar o link do convite para a galera.',
      rotulo: 'Nome da sala',
      dica: 'Squad da madrugada',
      botao: 'Criar',
      async aoConfirmar(nome) {
        const sala = await tentar(api.criarSala(nome));
        if (!sala) return null;
        return async () => {
          await aoEntrar(sala);
          aviso('Sala criada.');
        };
      },
    });

  const entrarPorConvite = () =>
    perguntar({
      titulo: 'Entrar em uma sala',
      sub: 'Cole o link que te mandaram, ou só o código.',
      rotulo: 'Código ou link do convite',
      dica: 'ABCD2345',
      limite: 300,
      botao: 'Entrar',
      async aoConfirmar(escrito) {
        const codigo = codigoDoConvite(escrito);
        return codigo ? aceitar(codigo) : null;
      },
    });

  return {
    /** O convite que veio num link: ninguém precisa colá-lo. */
    aceitarConvite: async (codigo: string) => (await aceitar(codigo))?.(),
    adicionarSala({ currentTarget }: MouseEvent): void {
      if (plataforma.adicionarSala) {
        plataforma.adicionarSala({ criarSala, entrarPorConvite }, currentTarget as HTMLElement);
        return;
      }
      modal({
        titulo: 'Adicionar uma sala',
        sub: 'Crie a sua e chame a galera, ou entre numa com o convite que te mandaram.',
        acoes: [
          {
            texto: 'Tenho um convite',
            aoClicar(fechar) {
              fechar();
              entrarPorConvite();
            },
          },
          {
            texto: 'Criar uma sala',
            classe: 'btn-primario',
            aoClicar(fechar) {
              fechar();
              criarSala();
            },
          },
        ],
      });
    },
  };
}
