import type { Canal, ParticipanteNaLista } from '../../protocolo/registros.ts';
import { botao, dizerNoBotao } from '../botoes.ts';
import { el } from '../dom.ts';
import { ICONES, icone } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { VozDaPagina } from '../voz/index.ts';

interface OpcoesDoPainel {
  voz: VozDaPagina;
  /** O canal da ligação na conversa aberta; nada fora de uma conversa direta. */
  canal: () => Canal | null;
  /** Está tocando do outro lado. */
  chamando: () => boolean;
  entrar: () => void;
  /** O botão de ligar, na cabeça da conversa. */
  ligar: HTMLElement;
}

/** O desenho e a dica vêm com o estado da chamada. */
const controle = (aoClicar: () => void) => el('button', { type: 'button', class: 'btn-icone', onclick: aoClicar });

/** Aqui a foto é tudo o que diz quem é. */
function comNome(foto: HTMLElement, nome: string): HTMLElement {
  foto.role = 'img';
  foto.ariaLabel = nome;
  return foto;
}

function pintar(alvo: HTMLElement, dica: string, desenho: string, desligado = false): void {
  dizerNoBotao(alvo, dica);
  alvo.classList.toggle('ativo-perigo', desligado);
  alvo.replaceChildren(icone(desenho));
}

/** A ligação de uma conversa direta, acima das mensagens. Devolve como desenhá-la de novo. */
export function ligarPainel(nucleo: Nucleo, { voz, canal, chamando, entrar, ligar }: OpcoesDoPainel): () => void {
  const { pagina, casca, avatar } = nucleo;
  const { estado } = pagina;
  const pessoas = el('div', { class: 'dm-chamada-pessoas' });
  const situacao = el('p', { class: 'dm-chamada-situacao', role: 'status' });
  const acoes = el('div', { class: 'dm-chamada-acoes' });
  const painel = el('section', { class: 'dm-chamada', id: 'dm-chamada', hidden: true }, pessoas, situacao, acoes);
  casca.cena.before(painel);

  const [mudo, surdo, desligar] = [controle(voz.trocarMicrofone), controle(voz.trocarSom), controle(voz.sair)];
  desligar.classList.add('desligar');
  pintar(desligar, 'Desligar', ICONES.sairVoz);
  const aceitar = botao('Entrar na chamada', entrar, { class: 'btn btn-verde' });

  /** Do que já está aberto embaixo não é preciso avisar. */
  const selosDe = (pessoa: ParticipanteNaLista): Node[] =>
    pessoa.usuarioId === pagina.euId() ? [] : voz.selos.flatMap((selo) => selo(pessoa, false, estado.assistindo) ?? []);

  function desenharPessoa(pessoa: ParticipanteNaLista): HTMLElement {
    const { socketId, usuarioId } = pessoa;
    // A foto de agora, e não a de quando a pessoa entrou.
    const quem = [estado.eu, estado.detalhe?.dm?.outro].find((conhecida) => conhecida?.id === usuarioId) ?? pessoa;
    const semSom = pessoa.surdo ? ICONES.foneMudo : pessoa.mudo && ICONES.micMudo;
    const selos = selosDe(pessoa);
    if (pessoa.afk) {
      selos.push(el('span', { class: 'selo-afk', title: 'Ausente: 10 minutos sem interagir' }, 'AFK'));
    }
    return el(
      'div',
      {
        class: estado.falando.has(socketId) ? 'dm-chamada-pessoa falando' : 'dm-chamada-pessoa',
        'data-sid': socketId,
      },
      el(
        'div',
        { class: 'dm-chamada-foto' },
        comNome(avatar(quem, 'avatar'), quem.usuario),
        semSom && el('span', { class: 'dm-chamada-mudo' }, icone(semSom)),
      ),
      selos.length > 0 && el('div', { class: 'dm-chamada-selos' }, ...selos),
    );
  }

  function desenhar(): void {
    const daLigacao = canal();
    const { chamada } = estado;
    const outro = estado.detalhe?.dm?.outro.usuario ?? '';
    const presentes = (daLigacao && estado.vozes[daLigacao.id]) ?? [];
    const conectada = daLigacao !== null && chamada.canalId === daLigacao.id;
    const noTeclado = acoes.querySelector(':focus-visible') !== null;
    painel.hidden = !conectada && presentes.length === 0;
    if (painel.hidden) {
      // A cabeça da conversa olha se a ligação já tem os botões dela.
      for (const parte of [pessoas, acoes]) parte.replaceChildren();
      // Quem desligou pelo teclado continua perto da ligação.
      if (noTeclado) ligar.focus({ preventScroll: true });
      return;
    }
    painel.ariaLabel = `Chamada com ${outro}`;
    pessoas.replaceChildren(...presentes.map(desenharPessoa));
    if (!conectada) situacao.textContent = `${outro || 'Alguém'} está numa chamada com você`;
    else if (chamada.reconectando) situacao.textContent = 'Reconectando…';
    else if (presentes.length > 1) situacao.textContent = 'Em chamada';
    else situacao.textContent = chamando() ? `Chamando ${outro}…` : 'Só você está na chamada';

    pintar(mudo, ...rotulos(chamada.mudo, 'microfone', [ICONES.mic, ICONES.micMudo]));
    pintar(surdo, ...rotulos(chamada.surdo, 'som', [ICONES.fone, ICONES.foneMudo]));
    const botoes = conectada ? [mudo, surdo, desligar] : [aceitar];
    if (acoes.firstChild === botoes[0]) return;
    acoes.replaceChildren(...botoes);
    if (noTeclado) botoes[0]?.focus({ preventScroll: true });
  }
  const rotulos = (desligado: boolean, oQue: string, [ligadoSvg, desligadoSvg]: [string, string]) =>
    [`${desligado ? 'Ativar' : 'Desativar'} ${oQue}`, desligado ? desligadoSvg : ligadoSvg, desligado] as const;

  pagina.observar(['detalhe', 'vozes', 'chamada', 'transmissoes', 'assistindo', 'eu'], desenhar);
  return desenhar;
}
