import { textoDaFalha } from '../../shared/client/api.ts';
import { el, porId } from '../../shared/client/dom.ts';
import { aoSairNoutraAba, guardarSaida } from '../../shared/client/saida.ts';
import { criarTorradas } from '../../shared/client/ui/index.ts';
import { BASE, quorbelApi } from './api.ts';

const aviso = criarTorradas(porId('torradas'));

/** A quem já entrou, a página diz quem é e oferece as salas ou a saída. */
async function mostrarConta(): Promise<void> {
  const eu = await quorbelApi.eu().catch(() => null);
  if (!eu) return;
  const sair = el('button', { type: 'button', class: 'btn btn-fantasma' }, 'Sair');
  sair.addEventListener('click', async () => {
    sair.disabled = true;
    try {
      await quorbelApi.sair();
      location.reload();
    } catch (falha) {
      // A sessão continua aberta, e a página diz isso: a saída não fica para depois.
      guardarSaida(null);
      aviso(textoDaFalha(falha), true);
      sair.disabled = false;
    }
  });
  aoSairNoutraAba(() => location.reload());
  porId('acoes').replaceChildren(
    el('a', { class: 'btn btn-primario', href: `${BASE}/app` }, 'Abrir o Quorbel'),
    el('div', { class: 'entrada-quem' }, el('span', {}, 'Você entrou como ', el('b', {}, eu.usuario), '.'), sair),
  );
}

mostrarConta();
