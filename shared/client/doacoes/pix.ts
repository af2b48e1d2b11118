import type { DoacaoPedida, PixDaDoacao } from '../../protocolo/rotas.ts';
import { reais } from '../../regras/doadores.ts';
import { botao } from '../botoes.ts';
import { copiar } from '../copiar-codigo.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';

export const DESISTIU = 'Você desistiu desta doação.';
const ENTRE_CONSULTAS_MS = 5000;
/** Um pouco mais do que o Pix vale, para ver o fim dele. */
const DESISTIR_MS = 35 * 60_000;
const HORA = new Intl.DateTimeFormat('pt-BR', { hour: '2-digit', minute: '2-digit' });

/** Quem paga confere de quem é a chave, sem que ela mostre um documento inteiro. */
export function formatarChave(chave: string): string {
  if (/^\d{11}$/.test(chave)) return `CPF ***.${chave.slice(3, 6)}.${chave.slice(6, 9)}-**`;
  if (/^\d{14}$/.test(chave)) return chave.replace(/(..)(...)(...)(....)(..)/, 'CNPJ $1.$2.$3/$4-$5');
  return chave;
}

const dado = (nome: string, valor: string) => el('div', {}, el('dt', {}, nome), el('dd', {}, valor));

interface Pedida {
  doacao: DoacaoPedida;
  pix: PixDaDoacao;
}

/** Como pagar uma doação e, quando ela se confirma sozinha, a espera por isso. */
export function criarPix(pedir: Nucleo['pedir'], { doacao, pix }: Pedida, { aoAcabar }: { aoAcabar: () => void }) {
  const codigo = el(
    'textarea',
    { rows: 3, readonly: true, 'aria-label': 'Pix copia e cola', onclick: () => codigo.select() },
    pix.copiaECola,
  );
  const copia = botao('Copiar código', () => copiar(pix.copiaECola, copia), { class: 'btn btn-primario' });
  const estado = el(
    'div',
    { class: 'caixa-aviso doacao-estado', role: pix.automatico && 'status' },
    el(
      'p',
      {},
      pix.automatico
        ? '⏳ Esperando o pagamento… A confirmação é automática, em poucos segundos.'
        : 'Depois de pagar, é só aguardar: a doação é conferida no extrato e confirmada à mão, normalmente no mesmo dia. Você recebe um aviso aqui no Quorbel quando a tag e o fundo forem liberados.',
    ),
    doacao.expiraEm !== undefined && el('small', {}, `Este Pix vale até ${HORA.format(doacao.expiraEm)}.`),
  );
  let acabou = false;

  function acabar(classe: string, texto: string): void {
    if (acabou) return;
    acabou = true;
    estado.classList.add(classe);
    estado.replaceChildren(el('p', {}, texto));
    copia.disabled = true;
  }
  const vencer = () =>
    acabar('doacao-vencida', 'Este Pix expirou sem pagamento. Se ainda quiser doar, é só gerar outro.');

  const fim = Date.now() + DESISTIR_MS;
  async function conferir(): Promise<void> {
    if (acabou || !estado.isConnected) return;
    const resposta = await pedir('GET', `/doacoes/${encodeURIComponent(doacao.id)}`).catch(() => null);
    const situacao = resposta?.doacao.estado;
    if (situacao === 'confirmada') {
      acabar('doacao-ok', '💜 Pagamento confirmado! Muito obrigado por apoiar o Quorbel.');
    } else if (situacao === 'cancelada') vencer();
    else {
      // Um telefone que dormiu até depois do prazo ainda pergunta uma vez, quando voltar a ter rede.
      if (!situacao || (pix.automatico && Date.now() <= fim)) setTimeout(conferir, ENTRE_CONSULTAS_MS);
      return;
    }
    aoAcabar();
  }
  if (pix.automatico) setTimeout(conferir, ENTRE_CONSULTAS_MS);

  return {
    /** A doação que se confere à mão pode ser o porquê. Pela outra já se pergunta. */
    aoMudarAConta: () => void (pix.automatico || conferir()),
    /** O código de uma doação de que a pessoa desistiu não se oferece mais. */
    desistir: () => acabar('doacao-vencida', DESISTIU),
    elemento: el(
      'div',
      { class: 'doacao-pix' },
      el('p', { class: 'doacao-pix-valor' }, 'Doação de ', el('b', {}, reais(doacao.centavos))),
      pix.qr && el('div', { class: 'doacao-qr' }, el('img', { src: pix.qr, alt: 'QR Code do Pix' })),
      el('p', { class: 'dica' }, 'Abra o app do seu banco, escolha Pix › Ler QR Code — ou use o copia e cola:'),
      el('label', { class: 'campo' }, codigo),
      copia,
      el(
        'dl',
        { class: 'doacao-dados' },
        pix.chave && dado('Recebedor', `${pix.nome} · ${formatarChave(pix.chave)}`),
        dado('Identificador', doacao.txid),
      ),
      estado,
    ),
  };
}
