import { botao } from '../../botoes.ts';
import { el } from '../../dom.ts';
import type { Nucleo } from '../../nucleo/nucleo.ts';

/** O "+" ao lado da caixa: o que mais cabe numa conversa, além de texto. */
export function criarMais(
  nucleo: Nucleo,
  receber: (arquivos: File[]) => unknown,
  abrirCanal: (canalId: string) => unknown,
) {
  const { pagina, menu, trazer, aviso } = nucleo;
  /**
   * O canal para o qual se escolhe: atrás da janela de arquivos ele pode sumir, e outro tomar o lugar dele. Nenhum
   * enquanto uma sala vem: como o que se escreve, é do que abrir nela.
   */
  let para: string | null = null;
  const escolher = el('input', {
    type: 'file',
    multiple: true,
    hidden: true,
    onclick() {
      para = pagina.canalAtual();
    },
    onchange() {
      const arquivos = [...(escolher.files ?? [])];
      const outro = para && para !== pagina.canalAtual();
      para = null;
      // O mesmo arquivo pode ser escolhido de novo.
      escolher.value = '';
      if (outro) aviso('O arquivo era para outra conversa.', true);
      else receber(arquivos);
    },
  });
  const dica = 'Mais: enviar arquivo, criar tópico, criar enquete';
  const mais = botao('+', abrir, {
    class: 'btn-icone btn-mais',
    title: dica,
    'aria-label': dica,
    'aria-haspopup': 'menu',
  });

  const criarEnquete = async () => (await trazer(import('../../enquetes/criar.ts')))?.abrirCriarEnquete(nucleo);
  const verFigurinhas = async () => (await trazer(import('../../figurinhas/painel.ts')))?.abrirFigurinhas(nucleo, mais);

  function abrir(): void {
    const naSala = pagina.modo() === 'sala';
    const canal = pagina.canalAberto();
    const podeTerTopico = naSala && canal && canal.topico_de === null && canal.podeEscrever !== false;
    const criarTopico = async () => {
      if (canal) (await trazer(import('../../canais/criar-topico.ts')))?.abrirCriarTopico(nucleo, canal, abrirCanal);
    };
    menu.abrir(
      [
        [
          { simbolo: '📎', texto: 'Enviar arquivo', aoClicar: () => escolher.click() },
          podeTerTopico && { simbolo: '🧵', texto: 'Criar tópico', aoClicar: criarTopico },
          { simbolo: '📊', texto: 'Criar enquete', aoClicar: criarEnquete },
          naSala && { simbolo: '🖼️', texto: 'Figurinhas e GIFs', aoClicar: verFigurinhas },
        ],
      ],
      mais,
      'menu-mais',
    );
  }
  return { botao: mais, escolher };
}
