import { ehChave, lerChave } from './pix.ts';

export type Ambiente = Readonly<Record<string, string | undefined>>;

const ENDERECO = /^https?:\/\/[^/\s]+/i;

/** Como se escreve o que só falharia quando alguém precisasse dele, e o que acontece com o que não é assim. */
const FORMAS: readonly (readonly [nome: string, forma: RegExp, aviso: string])[] = [
  ['PUBLIC_URL', ENDERECO, 'precisa começar com https://, senão os links dos e-mails não abrem'],
  [
    'SOCKET_PATH',
    /^\/(.+\/)?socket\.io\/?$/,
    'precisa ser /socket.io, com o prefixo antes se houver, senão as páginas não se conectam',
  ],
  ['ALLOWED_ORIGINS', /^(\*$|null$|\S+:\/\/)/, 'precisa ter cada origem inteira, como https://exemplo.com.br'],
  [
    'PUSH_CONTATO',
    /^(mailto:|https:\/\/)./i,
    'precisa começar com mailto: ou https://, senão quem fecha a página não é avisado',
  ],
  ['MP_API_URL', ENDERECO, 'precisa começar com https://, senão nenhuma doação passa pelo Mercado Pago'],
];

/** A primeira não serve de nada sem a segunda. */
const JUNTAS = [
  ['SMTP_USER', 'SMTP_PASS'],
  ['SMTP_PASS', 'SMTP_USER'],
  ['SMTP_USER', 'SMTP_HOST'],
  ['SMTP_FROM', 'SMTP_HOST'],
  ['TURN_URLS', 'TURN_SECRET'],
  ['TURN_SECRET', 'TURN_URLS'],
] as const;

const SEM_BANCO =
  'PIX_CHAVE não é um CPF, um CNPJ, um telefone com DDD, um e-mail nem uma chave aleatória: ninguém consegue doar nela';

/** Uma frase para cada variável que está escrita e não serve como está. */
export function conferirVariaveis(env: Ambiente): string[] {
  // Só uma lista tem vírgulas, e nela cada item se confere.
  const itens = (nome: string) => (env[nome] ?? '').split(',').flatMap((item) => item.trim() || []);
  return [
    ...FORMAS.flatMap(([nome, forma, aviso]) =>
      itens(nome).every((item) => forma.test(item)) ? [] : `${nome} ${aviso}`,
    ),
    ...(env.PIX_CHAVE && !ehChave(lerChave(env.PIX_CHAVE)) ? [SEM_BANCO] : []),
    ...JUNTAS.flatMap(([nome, outra]) => (env[nome] && !env[outra] ? `${nome} não serve sem ${outra}` : [])),
  ];
}
