import { quorbelApi } from '../../shared/client/api.ts';
import { el, porId } from '../../shared/client/dom.ts';

/** A quem já entrou, a página diz quem é e oferece a saída. */
async function mostrarConta(): Promise<void> {
  const eu = await quorbelApi.eu().catch(() => null);
  if (!eu) return;
  const sair = el('button', { type: 'button', class: 'btn btn-fantasma' }, 'Sair');
  sair.addEventListener('click', async () => {
    sair.disabled = true;
    await quorbelApi.sair().catch(() => {});
    location.reload();
  });
  porId('acoes').replaceChildren(el('p', { class: 'entrada-sub' }, `Você entrou como ${eu.usuario}.`), sair);
}

mostrarConta();
