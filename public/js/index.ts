import { ligarNumeros } from '../../shared/client/capa/numeros.ts';
import { ligarRolagem } from '../../shared/client/capa/rolagem.ts';
import { ligarTelemetria } from '../../shared/client/capa/telemetria.ts';
import { jornada } from '../../shared/client/doacoes/jornada.ts';
import { placar } from '../../shared/client/doacoes/placar.ts';
import { porId } from '../../shared/client/dom.ts';
import { aoSairNoutraAba } from '../../shared/client/saida.ts';
import { BASE, quorbelApi } from './api.ts';

/** Quem já entrou volta ao aplicativo em vez de entrar de novo. */
async function oferecerVolta(): Promise<void> {
  const eu = await quorbelApi.eu().catch(() => null);
  if (!eu) return;
  const botao = porId('btn-topo', HTMLAnchorElement);
  botao.textContent = 'Abrir o Quorbel';
  botao.href = `${BASE}/app`;
  aoSairNoutraAba(() => location.reload());
}

// Primeiro a conta: uma saída por concluir vai antes de qualquer outro pedido.
oferecerVolta();
ligarRolagem();
ligarTelemetria();
porId('niveis').replaceChildren(jornada(null));
porId('placar').replaceChildren(placar((periodo) => quorbelApi.pedir('GET', `/doadores/ranking?periodo=${periodo}`)));
ligarNumeros(BASE);
