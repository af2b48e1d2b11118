import { porId } from '../dom.ts';

let desmarcar = () => {};

export function calar(): void {
  for (const caixa of ['alerta', 'sucesso']) porId(caixa).classList.add('oculto');
  desmarcar();
  desmarcar = () => {};
}

function mostrar(onde: 'alerta' | 'sucesso', texto: string): void {
  const caixa = porId(onde);
  caixa.textContent = texto;
  caixa.classList.remove('oculto');
  // Num telefone o recado pode nascer fora da vista.
  caixa.scrollIntoView({ block: 'nearest' });
}

/** Um campo recusado aponta para o recado em vez da dica, e a pessoa já está nele para corrigir. */
function marcar(campo: HTMLInputElement): void {
  const dica = campo.getAttribute('aria-describedby') ?? '';
  campo.setAttribute('aria-invalid', 'true');
  campo.setAttribute('aria-describedby', 'alerta');
  desmarcar = () => {
    campo.removeAttribute('aria-invalid');
    campo.setAttribute('aria-describedby', dica);
  };
  campo.focus();
}

/** Diz por que não deu: na linha do campo recusado, ou embaixo do formulário quando não é de um campo só. */
export function recusar(texto: string, campo?: HTMLInputElement): void {
  calar();
  const alerta = porId('alerta');
  porId('formulario').after(alerta);
  if (campo) {
    campo.closest('.campo, .campo-aceite')?.append(alerta);
    marcar(campo);
  }
  mostrar('alerta', texto);
}

export function dizerCerto(texto: string): void {
  calar();
  mostrar('sucesso', texto);
}
