import type { Bloco } from './blocos.ts';

/** Onde o aparelho guarda o bloco mais novo que já mostrou. */
export const CHAVE_VISTA = 'quorbel.novidades.vista';

/** O que contar a quem usa o Quorbel, do mais novo ao mais antigo. Um bloco novo no começo se abre sozinho. */
export const NOVIDADES: readonly Bloco[] = [
  {
    id: '2026-12-comunidade',
    data: 'dezembro de 2026',
    titulo: 'A Comunidade abriu as portas',
    itens: [
      {
        titulo: '🌎 Um mural de todo mundo',
        texto: 'Publique um texto, uma foto ou os dois. Curta com dois cliques e comente sem sair do lugar.',
        imagem: 'comunidade.jpg',
      },
      {
        titulo: '🚪 Salas abertas',
        texto: 'O dono decide se a sala aparece para todos. Quem gostar entra sem convite.',
      },
      {
        titulo: '💌 Atividade',
        texto: 'Curtidas, reações e respostas às suas publicações, juntas numa aba só.',
      },
      {
        titulo: '📨 Compartilhe no chat',
        texto: 'Uma publicação vira um cartão na conversa, e abre ali mesmo.',
      },
    ],
  },
  {
    id: '2026-11-salas',
    data: 'novembro de 2026',
    titulo: 'Um lugar para a sua turma',
    itens: [
      {
        titulo: '💬 Salas com canais',
        texto: 'Cada assunto no seu canal, e a turma inteira chega por um link.',
        imagem: 'salas.jpg',
      },
      {
        titulo: '🎧 Voz sem marcar hora',
        texto: 'Entre num canal de voz: quem abrir a sala vê que você está lá.',
      },
      {
        titulo: '📺 Várias telas ao mesmo tempo',
        texto: 'Cada um mostra a sua, e você escolhe a quais assistir.',
      },
      {
        titulo: '🎨 Uma cor, a tela toda',
        texto: 'Escolha um tema e veja na hora como fica, antes de salvar.',
      },
    ],
  },
];
