/** Os campos em que se escreve. Uma caixa de marcar também tem valor, mas ninguém o escreveu. */
export const CAMPO_DE_ESCREVER = 'input:not([type=checkbox], [type=radio], [type=range])';
