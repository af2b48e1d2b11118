/**
 * Builds the subject, plain text and HTML of the two password e-mails. Small helpers return pieces
 * of markup with inline styles, each e-mail joins them into a body, and moldura wraps that body in
 * the common page. Escaping happens once, where a value enters the markup: the helpers insert what
 * they receive as it is, so names and links must reach them already escaped. The plain text
 * version takes the same values raw.
 */
const COR = {
  fundo: '#f3f4f8',
  cartao: '#ffffff',
  texto: '#1b1d29',
  suave: '#5b6072',
  fraco: '#8a8fa3',
  borda: '#e4e6ee',
  roxo: '#6845f0',
} as const;
/**
 * Font names use single quotes because this list goes inside style attributes delimited by double
 * quotes, which a double quote would close.
 */
const FONTE = "-apple-system, BlinkMacSystemFont, 'Segoe UI', Roboto, Helvetica, Arial, sans-serif";

/**
 * The fields have the same names as in Mensagem, so adding para to a result gives something enviar
 * accepts.
 */
export interface ModeloDeEmail {
  assunto: string;
  texto: string;
  html: string;
}

const ENTIDADES = [
  // O "&" vem primeiro, ou estragaria as outras.
  ['&', '&amp;'],
  ['<', '&lt;'],
  ['>', '&gt;'],
  ['"', '&quot;'],
  ["'", '&#39;'],
] as const;

/**
 * Applies the pairs one after another: "a<b&c" becomes "a<b&amp;c" and then "a&lt;b&amp;c". Null
 * and undefined give an empty string, while 0 gives "0". Escaping a value twice would show, since
 * "&amp;" would turn into "&amp;amp;".
 */
export const escapar = (valor: unknown): string =>
  ENTIDADES.reduce((texto, [de, para]) => texto.replaceAll(de, para), String(valor ?? ''));

/**
 * Rules are joined without a final semicolon, so whoever appends another rule must begin with one,
 * as the button does with ";text-decoration:none".
 */
const estilo = (...regras: string[]): string => `font-family:${FONTE};${regras.join(';')}`;
/**
 * The argument is inserted as markup; nomeForte escapes the name before calling it.
 */
const forte = (texto: string): string => `<strong style="color:${COR.texto}">${texto}</strong>`;
const titulo = (texto: string): string =>
  `<h1 style="${estilo('margin:0 0 16px', 'font-size:22px', 'line-height:1.3', `color:${COR.texto}`)}">${texto}</h1>`;
/**
 * Takes markup and not plain text, since its callers pass links and bold pieces inside the
 * sentence.
 */
const paragrafo = (conteudo: string): string =>
  `<p style="${estilo('margin:0 0 16px', 'font-size:15px', 'line-height:1.6', `color:${COR.suave}`)}">${conteudo}</p>`;

/** O Outlook do Windows ignora `max-width`: só para ele, uma tabela de largura fixa em volta da coluna. */
const SO_NO_OUTLOOK = {
  abrir:
    '<!--[if mso]><table role="presentation" width="520" cellpadding="0" cellspacing="0" border="0"><tr><td><![endif]-->',
  fechar: '<!--[if mso]></td></tr></table><![endif]-->',
} as const;

/** A moldura comum: só tabelas e estilos na própria marca, que é o que os leitores de e-mail respeitam. */
function moldura(previa: string, corpo: string): string {
  // Of the two parameters, previa is plain text and is escaped below, while corpo is finished
  // markup and goes in untouched. The hidden block opens the body because mail lists take their
  // snippet from the first text they find.
  const rodape = estilo('padding:20px 8px 0', 'font-size:12px', 'line-height:1.6', `color:${COR.fraco}`);
  return `<!doctype html>
<html lang="pt-BR">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="light">
<title>Quorbel</title>
</head>
<body style="margin:0;padding:0;background:${COR.fundo}">
<div style="display:none;max-height:0;overflow:hidden;opacity:0">${escapar(previa)}</div>
<table role="presentation" width="100%" cellpadding="0" cellspacing="0" border="0" style="background:${COR.fundo}">
<tr><td align="center" style="padding:32px 16px">
${SO_NO_OUTLOOK.abrir}
<table role="presentation" width="100%" cellpadding="0" cellspacing="0" border="0" style="max-width:520px;text-align:left">
<tr><td style="${estilo('padding:0 8px 20px', 'font-size:22px', 'font-weight:800', `color:${COR.texto}`)}">Quo<span style="color:${COR.roxo}">rbel</span></td></tr>
<tr><td style="${estilo('padding:32px 28px', `background:${COR.cartao}`, `border:1px solid ${COR.borda}`, 'border-radius:14px', `color:${COR.texto}`)}">
${corpo}
</td></tr>
<tr><td style="${rodape}">Quorbel · um produto Brandwick<br>Você recebeu este e-mail porque ele está cadastrado numa conta do Quorbel.</td></tr>
</table>
${SO_NO_OUTLOOK.fechar}
</td></tr>
</table>
</body>
</html>`;
}

/**
 * Quem se cadastra com o e-mail de outra pessoa escolhe também o nome com que ela é cumprimentada, e muitos leitores
 * fazem um link de tudo o que tem um ponto no meio.
 */
const ola = (usuario: string, mostrar = (nome: string) => nome): string =>
  /[.\u3002\uff0e\uff61]/.test(usuario) ? 'Olá!' : `Olá, ${mostrar(usuario)}!`;
/**
 * Passed to ola as mostrar, so the HTML greeting gets an escaped, bold name and the text greeting
 * keeps the raw one. The search for dots runs on the raw name in both, so the two versions agree
 * on whether to show it.
 */
const nomeForte = (usuario: string): string => forte(escapar(usuario));

/**
 * Here minutos is just printed. The caller must pass the lifetime the link really has, or the
 * e-mail will promise something else.
 */
export function emailRedefinirSenha(dados: { usuario: string; link: string; minutos: number }): ModeloDeEmail {
  const { usuario, link, minutos } = dados;
  // The escaped form serves the button, the fallback link and its visible text; the plain text
  // part uses the raw link, where "&amp;" would break the address.
  const endereco = escapar(link);
  // The padding is repeated in the cell around the link as mso-padding-alt, for Outlook on
  // Windows, which ignores it on links. Change both together.
  const botao = estilo(
    'display:inline-block',
    'padding:14px 24px',
    'font-size:15px',
    'font-weight:700',
    'color:#ffffff',
  );
  const miudo = estilo(
    'margin:0',
    'padding-top:16px',
    `border-top:1px solid ${COR.borda}`,
    'font-size:12px',
    'line-height:1.6',
    `color:${COR.fraco}`,
  );
  // Empty strings in the list become blank lines once joined.
  return {
    assunto: 'Redefina sua senha do Quorbel',
    texto: [
      ola(usuario),
      '',
      'Recebemos um pedido para redefinir a senha da sua conta do Quorbel.',
      'Para criar uma senha nova, abra o link abaixo:',
      '',
      link,
      '',
      `O link vale por ${minutos} minutos e só pode ser usado uma vez.`,
      '',
      'Não foi você? Pode ignorar este e-mail: sua senha continua a mesma.',
      '',
      '— Quorbel · Brandwick',
    ].join('\n'),
    html: moldura(
      `Link para criar uma senha nova. Vale por ${minutos} minutos.`,
      [
        titulo('Vamos criar uma senha nova'),
        paragrafo(`${ola(usuario, nomeForte)} Recebemos um pedido para redefinir a senha da sua conta do Quorbel.`),
        `<table role="presentation" cellpadding="0" cellspacing="0" border="0" style="margin:24px 0"><tr><td style="background:${COR.roxo};border-radius:10px;mso-padding-alt:14px 24px"><a href="${endereco}" style="${botao};text-decoration:none">Criar nova senha</a></td></tr></table>`,
        paragrafo(
          `O link vale por ${forte(`${minutos} minutos`)} e só pode ser usado uma vez. Ao trocar a senha, você sai de todos os aparelhos em que estava conectado.`,
        ),
        paragrafo('Não foi você? Pode ignorar este e-mail: sua senha continua a mesma.'),
        `<p style="${miudo}">Se o botão não funcionar, copie e cole este endereço no navegador:<br><a href="${endereco}" style="color:${COR.roxo};word-break:break-all">${endereco}</a></p>`,
      ].join('\n'),
    ),
  };
}

export function emailSenhaAlterada({ usuario, link }: { usuario: string; link: string }): ModeloDeEmail {
  // One sentence for both versions, so they can't drift apart. It is fixed text with nothing to
  // escape, and it says the sessions have ended, so the caller must end them before sending.
  const aviso = 'A senha da sua conta do Quorbel acabou de ser alterada, e todas as sessões abertas foram encerradas.';
  return {
    assunto: 'Sua senha do Quorbel foi alterada',
    texto: [
      ola(usuario),
      '',
      aviso,
      '',
      'Foi você? Então está tudo certo, não precisa fazer nada.',
      `Não foi você? Redefina a senha agora mesmo: ${link}`,
      '',
      '— Quorbel · Brandwick',
    ].join('\n'),
    html: moldura(
      'A senha da sua conta acabou de ser alterada.',
      [
        titulo('Sua senha foi alterada'),
        paragrafo(`${ola(usuario, nomeForte)} ${aviso}`),
        paragrafo('Foi você? Então está tudo certo, não precisa fazer nada.'),
        paragrafo(
          `Não foi você? <a href="${escapar(link)}" style="color:${COR.roxo};font-weight:700">Redefina a senha agora mesmo</a>.`,
        ),
      ].join('\n'),
    ),
  };
}
