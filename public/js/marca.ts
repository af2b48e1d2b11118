/*
 * Diz ao estilo que há scripts, antes de o corpo aparecer: um script comum, que a página espera. Só então o que entra
 * com animação pode começar escondido.
 */
document.documentElement.classList.add('js');
