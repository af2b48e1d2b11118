/** Um desenho de linhas em 24 unidades, na cor do texto de quem o contém. Só corpos constantes passam por aqui. */
export const svgIcone = (corpo: string, { lado = 20, traco = 2 } = {}): string =>
  `<svg viewBox="0 0 24 24" width="${lado}" height="${lado}" fill="none" stroke="currentColor" stroke-width="${traco}" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${corpo}</svg>`;

/**
 * Diagonal added after a body to make its off version, as in micMudo, foneMudo and
 * cameraDesligada. Coming last, it is painted on top.
 */
const RISCO = '<path d="M4 4l16 16"/>';
/**
 * From here to BALAO, each body serves more than one icon, so a change to one shows up everywhere
 * it is used.
 */
const MICROFONE = '<rect x="9" y="3" width="6" height="11" rx="3"/><path d="M5.5 11.5a6.5 6.5 0 0 0 13 0M12 18v3"/>';
const FONE =
  '<path d="M4 14v-2a8 8 0 0 1 16 0v2"/><rect x="3.5" y="13.5" width="4" height="6.5" rx="1.8"/><rect x="16.5" y="13.5" width="4" height="6.5" rx="1.8"/>';
const CAMERA = '<rect x="3" y="6.5" width="12.5" height="11" rx="2.5"/><path d="m15.5 10.5 5.5-3v9l-5.5-3z"/>';
/**
 * Only the speaker itself, without sound: volume adds one wave to it, and som in the account set
 * adds two.
 */
const ALTO_FALANTE = '<path d="M4 9.5v5h3.5l4.5 4v-13l-4.5 4z"/>';
const FOLHAS =
  '<rect x="8.5" y="8.5" width="11.5" height="11.5" rx="2"/><path d="M15.5 5.5A2 2 0 0 0 13.5 3.5h-8a2 2 0 0 0-2 2v8a2 2 0 0 0 2 2"/>';
const LAPIS = '<path d="M4 20h4L19 9a2.1 2.1 0 0 0-3-3L5 17zM14 8l3 3"/>';
const MONITOR = '<rect x="3" y="4.5" width="18" height="12" rx="2"/><path d="M9 20h6"/>';
const QUADRO =
  '<rect x="3.5" y="4.5" width="17" height="15" rx="2"/><circle cx="8.5" cy="9.5" r="1.5"/><path d="m4 17 5-4.5 4 3.5 3-2.5 4.5 4"/>';
/**
 * The lines end at x = 16.5, which leaves the right side free for what the icons add there: a
 * second person, a plus or a check.
 */
const PESSOA = '<circle cx="10" cy="8.5" r="3.5"/><path d="M3.5 19c.6-3.4 3.1-5 6.5-5s5.9 1.6 6.5 5"/>';
/**
 * The right half stays empty here, and STEAM draws its two dots in it.
 */
const CONTROLE = '<rect x="2.5" y="7.5" width="19" height="10" rx="5"/><path d="M7.5 11v3M6 12.5h3"/>';
const NOTAS =
  '<path d="M9 17.5v-11l10-2v11"/><circle cx="6.5" cy="17.5" r="2.5"/><circle cx="16.5" cy="15.5" r="2.5"/>';
const TROFEU =
  '<path d="M8 4h8v5a4 4 0 0 1-8 0zM8 5.5H4.5c0 3 1.5 4.5 3.7 4.5M16 5.5h3.5c0 3-1.5 4.5-3.7 4.5M12 13v4M8.5 20h7M10 17h4"/>';
const BALAO = '<path d="M4 5.5h16v11H10l-4.5 3.5v-3.5H4z"/>';

/**
 * Bodies only, without the svg tag: desenhar adds it, and the names here become the names in
 * ICONES. A line of length .01, as in mais, is painted as a dot because the line caps are round;
 * with the default stroke the dot is about 2 units wide.
 */
const CORPOS = {
  encaminhar: '<path d="m14.5 5 5.5 5.5-5.5 5.5"/><path d="M20 10.5h-8a8 8 0 0 0-8 8"/>',
  copiar: FOLHAS,
  imagem: QUADRO,
  baixar: '<path d="M12 4v11M7 10.5l5 5 5-5M5 20h14"/>',
  link: '<path d="M10 14a4 4 0 0 0 5.7 0l3-3A4 4 0 0 0 13 5.3l-1.2 1.2"/><path d="M14 10a4 4 0 0 0-5.7 0l-3 3a4 4 0 0 0 5.7 5.7l1.2-1.2"/>',
  abrir:
    '<path d="M13.5 4.5h6v6M19.5 4.5l-8.5 8.5"/><path d="M10 5.5H6a2 2 0 0 0-2 2V18a2 2 0 0 0 2 2h10.5a2 2 0 0 0 2-2v-4"/>',
  mic: MICROFONE,
  micMudo: MICROFONE + RISCO,
  fone: FONE,
  foneMudo: FONE + RISCO,
  volume: `${ALTO_FALANTE}<path d="M15.5 9a4 4 0 0 1 0 6"/>`,
  telaCheia: '<path d="M4 9V4h5M15 4h5v5M20 15v5h-5M9 20H4v-5"/>',
  contrair: '<path d="M9 4v5H4M20 9h-5V4M15 20v-5h5M4 15h5v5"/>',
  destacar: '<rect x="3.5" y="4" width="17" height="10" rx="1.5"/><path d="M3.5 18.5h4M10 18.5h4M16.5 18.5h4"/>',
  pip: '<rect x="3" y="5" width="18" height="14" rx="2"/><rect x="12" y="11.5" width="6.5" height="4.5" rx="1"/>',
  telefone:
    '<path d="M7 3.5 9.5 8 7.5 10a12 12 0 0 0 6.5 6.5l2-2 4.5 2.5-1 3a2 2 0 0 1-2 1.3C10 20.5 3.5 14 2.7 6.5a2 2 0 0 1 1.3-2z"/>',
  amigos: `${PESSOA}<path d="M16 5.2a3.5 3.5 0 0 1 0 6.6M18 14.5c1.9.7 3.1 2.2 3.5 4.5"/>`,
  mensagem: BALAO,
  check: '<path d="m5 12.5 4.5 4.5L19 7.5"/>',
  fechar: '<path d="M6 6l12 12M18 6 6 18"/>',
  mais: '<path d="M12 5.5v.01M12 12v.01M12 18.5v.01"/>',
  tela: MONITOR,
  camera: CAMERA,
  cameraDesligada: CAMERA + RISCO,
  olho: '<path d="M2.5 12c2-4 5.5-6.5 9.5-6.5s7.5 2.5 9.5 6.5c-2 4-5.5 6.5-9.5 6.5S4.5 16 2.5 12z"/><circle cx="12" cy="12" r="3"/>',
  olhoFechado:
    '<path d="M4 4l16 16M9.9 5.8A10 10 0 0 1 12 5.5c4 0 7.5 2.5 9.5 6.5a13 13 0 0 1-2.6 3.5M6.4 7.5A13 13 0 0 0 2.5 12c2 4 5.5 6.5 9.5 6.5a10 10 0 0 0 4.6-1.1M10 10a3 3 0 0 0 4 4"/>',
  reagir: '<circle cx="12" cy="12" r="8.5"/><path d="M8.5 14c.8 1.4 2 2.1 3.5 2.1s2.7-.7 3.5-2.1M9 9.7v.1M15 9.7v.1"/>',
  responder: '<path d="M9 6 4 11l5 5"/><path d="M4 11h9a6 6 0 0 1 6 6v1"/>',
  fixar: '<path d="M9 4h6l-1 6 3.5 3.5h-11L10 10zM12 13.5V20"/>',
  lupa: '<circle cx="11" cy="11" r="6.5"/><path d="m20 20-4-4"/>',
  editar: LAPIS,
  lixeira: '<path d="M4.5 7h15M9.5 7V4.5h5V7M6.5 7l1 12.5h9l1-12.5M10.5 11v5M13.5 11v5"/>',
  sons: NOTAS,
  convidar: `${PESSOA}<path d="M19 8v6M16 11h6"/>`,
  menu: '<path d="M4 7h16M4 12h16M4 17h16"/>',
  inicio: '<path d="M4 11 12 4l8 7M6.5 9.5V20h11V9.5"/>',
  novo: '<path d="M12 5v14M5 12h14"/>',
  seta: '<path d="m7 10 5 5 5-5"/>',
  canal: '<path d="M9.5 4.5 7.5 19.5M16.5 4.5l-2 15M4.5 9h15.5M4 15h15.5"/>',
  pasta: '<path d="M3.5 18.5v-13h6l2 2.5h9v10.5z"/>',
  enviar: '<path d="M4 12 20 4.5 16 20l-4.5-5.5z"/><path d="m11.5 14.5 4-5"/>',
  sairDaConta: '<path d="M12 4v8M7.5 6.7a7.5 7.5 0 1 0 9 0"/>',
  sair: '<path d="M14 4.5H6.5a2 2 0 0 0-2 2v11a2 2 0 0 0 2 2H14M10 12h10M16.5 8.5 20 12l-3.5 3.5"/>',
  trofeu: TROFEU,
  engrenagem:
    '<circle cx="12" cy="12" r="3"/><path d="M12 3.5v2.3M12 18.2v2.3M3.5 12h2.3M18.2 12h2.3M6 6l1.6 1.6M16.4 16.4 18 18M18 6l-1.6 1.6M7.6 16.4 6 18"/>',
  // O único desenho cheio.
  sairVoz:
    '<path fill="currentColor" stroke="none" d="M3 13.2c5-4.9 13-4.9 18 0 .6.6.6 1.5 0 2.1l-1.7 1.7c-.5.5-1.3.6-1.9.2l-2.3-1.5a1.5 1.5 0 0 1-.7-1.3v-1.6a11 11 0 0 0-4.8 0v1.6c0 .5-.3 1-.7 1.3l-2.3 1.5c-.6.4-1.4.3-1.9-.2L3 15.3a1.5 1.5 0 0 1 0-2.1z"/>',
} as const;

/**
 * Wraps each body with svgIcone and keeps it under the same name. Object.fromEntries loses track
 * of which names went in, so the cast brings them back and a misspelled icon name fails to
 * compile. Without opcoes the defaults of svgIcone apply: 20 pixels and a stroke of 2.
 */
const desenhar = <Nome extends string>(corpos: Record<Nome, string>, opcoes?: { lado: number; traco: number }) =>
  Object.fromEntries(Object.entries<string>(corpos).map(([nome, corpo]) => [nome, svgIcone(corpo, opcoes)])) as Record<
    Nome,
    string
  >;

/** O mesmo desenho para a mesma ação, em toda tela. */
export const ICONES = desenhar(CORPOS);

/**
 * The stroke is in drawing units and shrinks with the icon: 1.8 × 18 / 24 gives a line of 1.35
 * pixels, against about 1.67 for the default 2 × 20 / 24.
 */
const MIUDO = { lado: 18, traco: 1.8 };
/**
 * The two short lines are again dots, made by the round caps.
 */
const STEAM = `${CONTROLE}<path d="M15.5 11.5v.01M17.5 13.5v.01"/>`;

/**
 * Names are separate from those in ICONES and may stand for other drawings: amigos here is a
 * person with a check, while in ICONES it is two people. The plus of amigo is the same drawing as
 * convidar there.
 */
export const ICONES_PERFIL = desenhar(
  {
    conversa: BALAO,
    amigo: `${PESSOA}<path d="M19 8v6M16 11h6"/>`,
    amigos: `${PESSOA}<path d="m16 11 2 2 4-4"/>`,
    bloquear: '<circle cx="12" cy="12" r="8.5"/><path d="m6 6 12 12"/>',
    steam: STEAM,
    presente:
      '<rect x="4" y="9" width="16" height="11" rx="1.5"/><path d="M4 13h16M12 9v11M12 9C9 9 7.5 7.5 7.5 6S9 4 10 5s2 4 2 4 1-3 2-4 2.5-.5 2.5 1S15 9 12 9z"/>',
    jogo: CONTROLE,
    musica: NOTAS,
    voz: FONE,
    tela: MONITOR,
  },
  MIUDO,
);

/**
 * Here too a shared name can differ: seta points right in this set and down in ICONES, so swapping
 * one set for the other changes more than the size.
 */
export const ICONES_CONTA = desenhar(
  {
    foto: '<circle cx="12" cy="8.5" r="4"/><path d="M4.5 20c.7-4 3.7-6 7.5-6s6.8 2 7.5 6"/>',
    som: `${ALTO_FALANTE}<path d="M15.5 9a4 4 0 0 1 0 6M18 6.5a7.5 7.5 0 0 1 0 11"/>`,
    capa: QUADRO,
    nivel: TROFEU,
    steam: STEAM,
    sino: '<path d="M6 16.5V11a6 6 0 0 1 12 0v5.5l1.5 1.5h-15zM10 20.5h4"/>',
    escudo: '<path d="M12 3.5 19 6v5.5c0 4.5-3 7.5-7 9-4-1.5-7-4.5-7-9V6z"/><path d="m9 12 2 2 4-4"/>',
    seta: '<path d="m9 5.5 6.5 6.5L9 18.5"/>',
    editar: LAPIS,
    cursor: '<path d="m5 4 13.5 6-5.5 2-2 5.5z"/><path d="m13.5 13.5 5 5"/>',
    tema: '<path d="M12 3.5a8.5 8.5 0 1 0 0 17c1.5 0 2-1 1.5-2.2-.6-1.5.3-2.8 2-2.8h2a3 3 0 0 0 3-3c0-5-3.8-9-8.5-9z"/><path d="M8 9.5v.01M12 7.5v.01M16 9.5v.01M7.5 13.5v.01"/>',
    copiar: FOLHAS,
  },
  MIUDO,
);

/**
 * Parsed drawings, by their full markup. Size and stroke are part of that text, so the same body
 * at 18 and at 20 pixels takes two entries. Entries are never removed, which suits a fixed set of
 * icons.
 */
const moldes = new Map<string, Element>();

/** Um elemento com o desenho, para entrar ao lado de texto. Cada desenho se lê uma vez e depois se copia. */
export function icone(marcacao: string): SVGElement {
  let molde = moldes.get(marcacao);
  if (!molde) {
    // A template parses the markup without putting it on the page, and the HTML parser gives the
    // svg and its children the right namespace, which createElement('svg') would not.
    const lido = document.createElement('template');
    lido.innerHTML = marcacao;
    // Only the first element is kept, so the markup has to be a single svg.
    molde = lido.content.firstElementChild as Element;
    moldes.set(marcacao, molde);
  }
  // Hands out a deep copy and keeps the mould. A node can be in only one place, so returning the
  // mould itself would pull the icon out of the last button that got it. importNode also brings
  // the copy from the template's own document into this one.
  return document.importNode(molde, true) as SVGElement;
}
