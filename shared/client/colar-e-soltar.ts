import { camadaAberta } from './ui/index.ts';

const doisDigitos = (numero: number) => String(numero).padStart(2, '0');

const ehImagem = ({ type }: File) => type.startsWith('image/');
const semNome = (arquivo: File) => ehImagem(arquivo) && (!arquivo.name.includes('.') || arquivo.name === 'image.png');

/** Uma captura de tela colada vem sem nome, e várias delas seguidas seriam todas iguais: a hora as separa. */
export function nomearPrint(arquivo: File, agora = new Date()): File {
  if (!semNome(arquivo)) return arquivo;
  const { type } = arquivo;
  const dia = [agora.getFullYear(), agora.getMonth() + 1, agora.getDate()].map(doisDigitos).join('-');
  const hora = [agora.getHours(), agora.getMinutes(), agora.getSeconds()].map(doisDigitos).join('');
  const extensao = (type.split('/')[1] || 'png').toLowerCase().replace('jpeg', 'jpg');
  return new File([arquivo], `print ${dia} ${hora}.${extensao}`, { type });
}

/** O que se soltou ou colou. Algumas capturas só vêm entre os itens, e não na lista de arquivos. */
function arquivosDaTransferencia(transferencia: DataTransfer | null): File[] {
  const { files, items } = transferencia ?? {};
  const arquivos = files?.length ? [...files] : [...(items ?? [])].map((item) => item.getAsFile());
  return arquivos.filter((arquivo) => arquivo !== null);
}

/**
 * O que se colou como arquivo. Células de uma planilha trazem o texto e um retrato delas: quem as cola quer o texto.
 * Uma imagem copiada de uma página traz só marcação junto, e continua imagem.
 */
function arquivosColados({ clipboardData }: ClipboardEvent): File[] {
  const arquivos = arquivosDaTransferencia(clipboardData);
  const retrato = arquivos.every(semNome) && clipboardData?.getData('text/plain').trim();
  return retrato ? [] : arquivos.map((arquivo) => nomearPrint(arquivo));
}

type Receber = (arquivos: File[]) => void;

/** Colar e soltar arquivos num elemento. */
export function ligarColarEArrastar(elemento: HTMLElement, receber: Receber): void {
  elemento.addEventListener('paste', (evento) => {
    const arquivos = arquivosColados(evento);
    if (arquivos.length === 0) return;
    evento.preventDefault();
    receber(arquivos);
  });
  const arrastar = (sobre: boolean) => (evento: DragEvent) => {
    evento.preventDefault();
    evento.stopPropagation();
    elemento.classList.toggle('arrastando', sobre);
  };
  elemento.addEventListener('dragover', arrastar(true));
  elemento.addEventListener('dragleave', arrastar(false));
  elemento.addEventListener('drop', (evento) => {
    arrastar(false)(evento);
    const arquivos = arquivosDaTransferencia(evento.dataTransfer).map((arquivo) => nomearPrint(arquivo));
    if (arquivos.length > 0) receber(arquivos);
  });
}

/**
 * Colar uma imagem em qualquer lugar da janela, sem antes clicar na caixa. `seVazio` é de quem pode perguntar ao
 * sistema o que há para colar, quando o navegador não o diz.
 */
export function ligarColarGlobal(receber: Receber, { seVazio }: { seVazio?: () => Promise<File[]> } = {}): void {
  // Solto fora de lugar, um arquivo faria o navegador sair da página para abri-lo, e acabar com uma chamada.
  document.addEventListener('dragover', (evento) => {
    const { dataTransfer, target, defaultPrevented } = evento;
    if (defaultPrevented || !dataTransfer?.types.includes('Files')) return;
    if (target instanceof HTMLInputElement && target.type === 'file') return;
    evento.preventDefault();
    dataTransfer.dropEffect = 'none';
  });
  document.addEventListener('paste', async (evento) => {
    // O que se cola num diálogo, nos ajustes ou nos comentários de uma publicação não é da conversa de baixo.
    if (evento.defaultPrevented || camadaAberta('tela', 'imagem', 'chamada')) return;
    const imagens = arquivosColados(evento).filter(ehImagem);
    if (imagens.length > 0) {
      evento.preventDefault();
      receber(imagens);
    } else if (seVazio && !evento.clipboardData?.getData('text/plain').trim()) {
      const doSistema = await seVazio();
      if (doSistema.length > 0) receber(doSistema);
    }
  });
}
