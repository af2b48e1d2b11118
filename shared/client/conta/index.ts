import type { ParticipanteNaLista } from '../../protocolo/registros.ts';
import { atualizarAvataresDe } from '../avatares.ts';
import { botaoDeIcone } from '../botoes.ts';
import { apagarTudo } from '../cache-salas.ts';
import { el } from '../dom.ts';
import { ICONES } from '../icones.ts';
import { selo } from '../niveis/selo.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { bolinha, rotulo } from '../presenca.ts';
import { confirmar } from '../ui/index.ts';
import type { RecursosDaConta } from './recursos.ts';

/** A própria conta no pé da lateral, e o que muda em qualquer pessoa da tela. */
export function ligarConta(nucleo: Nucleo, recursos: RecursosDaConta): void {
  const { notificacoes, niveis, transmissao } = recursos;
  const { api, plataforma, pagina, ligacao, casca, aviso, avatar, popover, trazer } = nucleo;
  const { estado, mudar } = pagina;
  const dicaDaFoto = 'Foto de perfil e status';
  let menuAberto = false;
  const foto = el('button', {
    type: 'button',
    id: 'eu-avatar',
    title: dicaDaFoto,
    'aria-label': dicaDaFoto,
    'aria-haspopup': 'dialog',
    // O clique de fora fecha o menu antes de chegar aqui; o que o fechou não o abre de novo.
    onpointerdown() {
      menuAberto = popover.aberto()?.matches('.conta') ?? false;
    },
    onclick() {
      if (!menuAberto) abrirMenu();
      menuAberto = false;
    },
  });
  const nome = el('b', { id: 'eu-nome' }, 'carregando…');
  const codigo = el('button', {
    type: 'button',
    id: 'eu-codigo',
    title: 'Copiar seu código',
    onclick: copiarMeuCodigo,
  });
  const nivel = el('button', { type: 'button', id: 'eu-nivel', onclick: niveis.abrirNivel });
  casca.lateral.append(
    el(
      'footer',
      { class: 'eu' },
      foto,
      el('span', { class: 'eu-texto' }, nome, el('span', { class: 'eu-linha' }, codigo, nivel)),
      botaoDeIcone('Sair da conta', ICONES.sairDaConta, sair),
    ),
  );

  async function abrirMenu(): Promise<void> {
    const modulo = await trazer(import('./abrir-menu.ts'));
    modulo?.abrirMenuDaConta(nucleo, { ...recursos, copiarCodigo: copiarMeuCodigo }, foto);
  }

  async function copiarMeuCodigo(): Promise<void> {
    if (!estado.eu) return;
    const etiqueta = `${estado.eu.usuario}#${estado.eu.codigo}`;
    try {
      await navigator.clipboard.writeText(etiqueta);
      aviso(`Copiado: ${etiqueta}. Passe para quem quiser te adicionar.`);
    } catch {
      aviso(`Seu código: ${etiqueta}`);
    }
  }

  async function sair(): Promise<void> {
    if (!(await confirmar({ titulo: 'Sair da sua conta?', botao: 'Sair', perigo: true }))) return;
    transmissao.encerrar();
    await notificacoes.sair();
    // O servidor fecharia a conexão antes de responder, e a página, tentando voltar, iria parar no login.
    ligacao.encerrar();
    // Sem rede também se sai daqui.
    await api.sair().catch(() => {});
    plataforma.aoSair();
  }

  pagina.observar(['eu'], () => {
    const { eu } = estado;
    if (!eu) return;
    // Invisível aparece como os outros veem; a dica diz o modo.
    const ponto = bolinha(eu.status === 'invisivel' ? 'offline' : eu.status);
    ponto.title = rotulo(eu.status);
    const minha = avatar(eu, 'avatar avatar-p');
    minha.append(ponto);
    foto.replaceChildren(minha);
    nome.textContent = eu.usuario;
    codigo.textContent = `#${eu.codigo ?? ''}`;
    const meuNivel = selo(eu.xp);
    meuNivel.title += ' — ver seus fundos animados';
    nivel.replaceChildren(meuNivel);
  });

  ligacao.ouvir('perfil:status', ({ status }) => {
    if (estado.eu) mudar({ eu: { ...estado.eu, status } });
  });
  // Espalha pela tela o que mudou numa pessoa; sem isto, o próximo desenho traria de volta a foto antiga.
  ligacao.ouvir('usuario:atualizado', ({ usuario: pessoa }) => {
    const { eu, detalhe } = estado;
    if (eu?.id === pessoa.id) mudar({ eu: { ...eu, ...pessoa } });
    const { usuario, cor, avatar: foto } = pessoa;
    const comONovo = (pessoas: readonly ParticipanteNaLista[]) =>
      pessoas.map((outra) => (outra.usuarioId === pessoa.id ? { ...outra, usuario, cor, avatar: foto } : outra));
    mudar({ naChamada: comONovo(estado.naChamada) });
    atualizarAvataresDe(pessoa, api.avatarUrl);
    if (!detalhe) return;
    const membros = detalhe.membros.map((membro) =>
      // O apelido é da sala, e continua.
      membro.id === pessoa.id
        ? { ...membro, ...pessoa, usuario: membro.apelido || pessoa.usuario, nome_conta: pessoa.usuario }
        : membro,
    );
    const vozes = Object.fromEntries(
      Object.entries(estado.vozes).map(([canalId, pessoas]) => [canalId, comONovo(pessoas)]),
    );
    const { dm } = detalhe;
    const outro = dm?.outro.id === pessoa.id ? { ...dm.outro, ...pessoa } : null;
    mudar({ vozes, detalhe: { ...detalhe, membros, dm: dm && outro ? { ...dm, outro } : dm } });
  });
  ligacao.ouvir('conta:excluida', () => {
    apagarTudo();
    plataforma.aoSair();
  });
}
