/*
 * Opens the dialog that changes the user name and says, as the person types, whether the name is
 * free. Each edit discards the earlier verdict and restarts a timer; when it runs out, conferir
 * asks the server and sets livre. That flag only guards the Enter key: the Salvar button sends
 * without it, and a refusal from the server appears in the same status line.
 */
import { textoDaFalha } from '../api.ts';
import { el } from '../dom.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { campoTexto, criarVez, modal } from '../ui/index.ts';

const NOME_MAX = 24;
/** Só se pergunta quando a pessoa para de escrever. */
const PAUSA_MS = 350;

/** Trocar o nome de usuário, sabendo antes se ele está livre. */
export function abrirTrocaDeNome({ pedir, aviso, pagina }: Nucleo): void {
  const { eu } = pagina.estado;
  if (!eu) return;
  const { campo, input } = campoTexto('Novo nome de usuário', eu.usuario, '', NOME_MAX);
  input.autocomplete = 'off';
  input.spellcheck = false;
  const estado = el('p', { class: 'estado-nome', role: 'status' });
  const dizer = (texto: string, tom = '') => {
    estado.className = `estado-nome ${tom}`;
    estado.textContent = texto;
  };
  // Checking, comparing and saving all use this form, so the name checked is the name sent: ' Ana
  // Lima ' becomes 'Ana Lima'.
  const escrito = () => input.value.trim().replace(/\s+/g, ' ');

  let livre = false;
  // Number of the current attempt. It rises with each edit and each failed save, and a check
  // started under an older number is ignored.
  let vez = 0;
  let espera = 0;
  async function conferir(nome: string, minha: number): Promise<void> {
    const [texto, tom] = await pedir('GET', `/perfil/nome/disponivel?nome=${encodeURIComponent(nome)}`).then(
      ({ ok, disponivel, atual, erro }) => {
        if (ok && atual) return ['Esse é o seu nome atual.'];
        if (!ok || !disponivel) return [erro || 'Esse nome já está em uso.', 'ruim'];
        return ['✓ Nome disponível', 'bom'];
      },
      (falha) => [textoDaFalha(falha), 'ruim'],
    );
    // A resposta de um nome que já mudou não diz nada sobre o de agora.
    if (minha !== vez) return;
    // Only a free name carries 'bom'. The current name comes without a tone, so it leaves livre
    // false.
    livre = tom === 'bom';
    dizer(texto ?? '', tom);
  }
  input.addEventListener('input', () => {
    clearTimeout(espera);
    livre = false;
    vez++;
    const nome = escrito();
    if (!nome) return dizer('');
    if (nome === eu.usuario) return dizer('Esse é o seu nome atual.');
    dizer('Conferindo…');
    // nome and vez are handed over as they are now; conferir later compares that number with the
    // one then current.
    espera = window.setTimeout(conferir, PAUSA_MS, nome, vez);
  });

  const conteudo = el(
    'div',
    { class: 'form' },
    campo,
    estado,
    el(
      'p',
      { class: 'dica' },
      `Seu código${eu.codigo ? ` #${eu.codigo}` : ''} continua o mesmo: seus amigos não perdem você.`,
    ),
  );
  const naVez = criarVez(conteudo);
  const salvar = () =>
    naVez(async () => {
      const nome = escrito();
      // An empty or unchanged name closes the dialog without a request.
      if (!nome || nome === eu.usuario) return fechar();
      try {
        const { usuario } = await pedir('POST', '/perfil/nome', { usuario: nome });
        pagina.mudar({ eu: usuario });
        aviso(`Pronto! Agora você é ${usuario.usuario}.`);
        fechar();
      } catch (falha) {
        livre = false;
        // Drops a check still on its way, which could otherwise replace the refusal with
        // "available" and reopen Enter.
        vez++;
        dizer(textoDaFalha(falha), 'ruim');
      }
    });
  input.addEventListener('keydown', ({ key, isComposing }) => {
    // While isComposing, Enter confirms text in an input method and must not save.
    if (key === 'Enter' && !isComposing && livre) salvar();
  });
  const fechar = modal({
    titulo: 'Nome de usuário',
    sub: 'É assim que você aparece nas salas, no chat e na voz.',
    conteudo,
    acoes: [
      { texto: 'Cancelar', aoClicar: () => fechar() },
      { texto: 'Salvar', classe: 'btn-primario', aoClicar: salvar },
    ],
    // Closing during the pause cancels the check that was about to start.
    aoFechar: () => clearTimeout(espera),
  });
  input.select();
}
