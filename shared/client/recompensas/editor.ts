/*
 * Shows the dialog that creates or edits a shop border, with a live preview on the editor's own
 * photo. The fields and the chosen file feed `pintar`, which repaints the preview, while `gravar`
 * gathers the same values, uploads new art if there is some, and hands everything to the caller's
 * `salvar`. The local art and the `fechado` flag are shared by these steps and settled when the
 * dialog closes.
 */
import type { ItemDoPainelDaLoja, PedidoDaRota } from '../../protocolo/rotas.ts';
import { especialPorId } from '../../regras/fundos.ts';
import { provar } from '../bordas.ts';
import { area, campo, entrada, ladoALado, marca } from '../campos.ts';
import { el } from '../dom.ts';
import { enviarMidia } from '../enviar-arquivo.ts';
import { ajustarArte, aplicarFundo } from '../niveis/borda.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { criarVez, modal } from '../ui/index.ts';
import { prepararArte } from './arte.ts';

export type DadosDoItem = Partial<PedidoDaRota<'POST /admin/loja/itens'>>;

const PADRAO = { cor: '#ff7a1a', faisca: '#ffe2a8', preco: 5000 } as const;

/** Criar uma borda, ou mudar uma que existe. A prévia é a foto de quem edita. */
export function editarItem(
  nucleo: Nucleo,
  item: ItemDoPainelDaLoja | null,
  salvar: (dados: DadosDoItem) => Promise<boolean>,
): void {
  const { pagina, plataforma, aviso } = nucleo;
  const { eu } = pagina.estado;
  if (!eu) return;
  // Um dragão de fábrica guarda o desenho dele: só a cor do cartão muda.
  const deFabrica = item?.embutido === true;
  // Holds the file to upload together with the object URL the preview uses. Each URL keeps its
  // file in memory until revoked, so replacing the art and closing the dialog both go through
  // `largarArte`.
  let arteLocal: { arquivo: File; endereco: string } | null = null;

  let fechado = false;
  const largarArte = () => {
    if (arteLocal) URL.revokeObjectURL(arteLocal.endereco);
    arteLocal = null;
  };
  const arquivo = el('input', {
    type: 'file',
    accept: 'image/png,image/webp,image/jpeg,image/gif',
    onchange() {
      // Clearing the selection leaves `escolhido` undefined: the old art is dropped and the
      // preview goes back to the stored border, or to the bare photo for a new item.
      const [escolhido] = arquivo.files ?? [];
      largarArte();
      if (escolhido) arteLocal = { arquivo: escolhido, endereco: URL.createObjectURL(escolhido) };
      pintar();
    },
  });
  const nome = entrada(item?.nome ?? '', { maxlength: 40, placeholder: 'Ex.: Fênix Dourada' });
  const descricao = area(item?.descricao ?? '', {
    rows: 2,
    maxlength: 160,
    placeholder: 'Ex.: Uma fênix dourada enrolada em volta da sua foto, soltando faíscas.',
  });
  const preco = entrada(item?.preco ?? PADRAO.preco, { type: 'number', min: 1, step: 500 });
  // `||` also swaps an empty stored colour for the default, which `??` would keep.
  const cor = entrada(item?.cor || PADRAO.cor, { type: 'color', oninput: pintar });
  const faisca = entrada(item?.faisca || PADRAO.faisca, { type: 'color', oninput: pintar });
  const naVitrine = marca('Na vitrine', item?.aVenda ?? true);

  const foto = provar(nucleo, eu, '');
  const palco = el('div', { class: 'loja-palco' }, foto);
  function pintar(): void {
    palco.style.setProperty('--cor', cor.value);
    // Newly chosen art wins over the stored one. With local art `guardado` is false, so the call
    // below clears the border before the local art is put on; without it, an item found in the
    // catalogue is shown by its id.
    const guardado = !arteLocal && item && especialPorId(item.id);
    aplicarFundo(foto, guardado ? guardado.id : null);
    // Stops here for a factory item, whose drawing keeps its own colours, and when there is no art
    // at all to tint.
    if (deFabrica || (!arteLocal && !guardado)) return;
    if (arteLocal) {
      foto.classList.add('com-fundo', 'fundo-fam-dragao');
      // `JSON.stringify` supplies the quotes and escapes around the address inside `url()`.
      foto.style.setProperty('--dragao-arte', `url(${JSON.stringify(arteLocal.endereco)})`);
      ajustarArte(foto, arteLocal.endereco);
    }
    foto.style.setProperty('--dragao-cor', cor.value);
    foto.style.setProperty('--dragao-faisca', faisca.value);
  }

  async function enviarArte(escolhido: File): Promise<string> {
    // Still images come back as a 640×640 square and animated ones untouched. A failure throws,
    // and `gravar` shows its message.
    const blob = await prepararArte(escolhido);
    const envio = { caminho: '/admin/loja/arte', blob, emPartes: true };
    return (await enviarMidia<{ arte: string }>(plataforma, envio)).arte;
  }
  // Resolves to true only when the item was saved; any false keeps the dialog open with what was
  // typed.
  async function gravar(): Promise<boolean> {
    // A new item needs art, while an existing one may keep what it has.
    if (!item && !arteLocal) {
      aviso('Escolha a arte do item.', true);
      return false;
    }
    // The id goes along only when editing, and the spark colour is left out for factory items,
    // which have no field for it. The price is rounded to whole points: 4999.6 becomes 5000.
    const dados: DadosDoItem = {
      ...(item && { id: item.id }),
      nome: nome.value,
      descricao: descricao.value,
      preco: Math.round(Number(preco.value)),
      cor: cor.value,
      ...(!deFabrica && { faisca: faisca.value }),
      aVenda: naVitrine.caixa.checked,
    };
    // `arte` is set only after an upload, so an edit without a new file sends no such field.
    if (arteLocal) {
      try {
        dados.arte = await enviarArte(arteLocal.arquivo);
      } catch (falha) {
        aviso(falha instanceof Error ? falha.message : 'Não consegui enviar a arte.', true);
        return false;
      }
    }
    // Quem fechou o diálogo enquanto a arte subia desistiu.
    return !fechado && salvar(dados);
  }

  const conteudo = el(
    'div',
    { class: 'loja-editor' },
    palco,
    el(
      'div',
      { class: 'form' },
      !deFabrica &&
        campo(
          item ? 'Trocar a arte (opcional)' : 'Arte (PNG transparente, GIF ou WebP animado, quadrada)',
          arquivo,
          'A do ChatGPT serve direto: ela é reduzida para 640×640 antes de subir. GIF e WebP animados sobem como estão (até 32 MB), para continuar animados.',
        ),
      campo('Nome', nome),
      campo('Descrição', descricao, 'Aparece no cartão do item.'),
      campo('Custo (pontos)', preco, 'R$\u00a01 de doação = 1.000 pontos. Os dragões custam 5.000.'),
      ladoALado(
        campo(deFabrica ? 'Cor do cartão' : 'Cor do brilho', cor),
        !deFabrica && campo('Cor das faíscas', faisca),
      ),
      naVitrine.linha,
    ),
  );
  pintar();
  const vez = criarVez(conteudo);
  modal({
    titulo: item ? `Editar: ${item.nome}` : '➕ Novo item das Recompensas',
    largo: true,
    conteudo,
    acoes: [
      { texto: 'Cancelar', aoClicar: (fechar) => fechar() },
      {
        texto: 'Salvar',
        classe: 'btn-primario',
        async aoClicar(fechar) {
          if (await vez(gravar)) fechar();
        },
      },
    ],
    aoFechar() {
      // Read by `gravar` once the upload ends. Revoking the URL does not disturb an upload under
      // way, which works from the file itself.
      fechado = true;
      largarArte();
    },
  });
}
