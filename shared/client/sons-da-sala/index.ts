import type { SonsDaSala } from '../../protocolo/rotas.ts';
import { botaoDeIcone } from '../botoes.ts';
import { ICONES } from '../icones.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { VozDaPagina } from '../voz/index.ts';
import { soltarBaloes } from './baloes.ts';
import type { PainelDeSons } from './painel.ts';
import { criarReprodutor } from './reprodutor.ts';

/** Quem apertou se acende ao menos isto, mesmo para quem não ouve. */
const ACESO_MS = 1500;
const DE_ENTRADA = 'entrada:';

/** Os sons que alguém aperta para todos no canal de voz, e os que tocam quando um doador chega. */
export function ligarSons(nucleo: Nucleo, { voz }: { voz: VozDaPagina }): void {
  const { plataforma, pagina, ligacao, aviso, trazer } = nucleo;
  const { estado } = pagina;
  const listas = new Map<string, SonsDaSala>();
  /** Conexão → o som de entrada dela, que para quando ela sai. */
  const entradas = new Map<string, AbortController>();
  /** Conexão → quantos sons dela ainda soam. */
  const soando = new Map<string, number>();
  let painel: PainelDeSons | null = null;

  /** Quem ainda está entrando já conta: o som da própria entrada chega antes da resposta a ela. */
  const foraDaVoz = () => estado.chamada.canalId === null && estado.chamada.entrandoEm === null;
  const calado = () => estado.chamada.surdo || foraDaVoz();
  const reprodutor = criarReprodutor({
    plataforma,
    calado,
    aplicarSaida: voz.aplicarSaida,
    aoMudar: () => painel?.mostrarParar(),
  });

  function contar(socketId: string, mais: 1 | -1): void {
    const quantos = (soando.get(socketId) ?? 0) + mais;
    if (quantos > 0) soando.set(socketId, quantos);
    else soando.delete(socketId);
    voz.acender(new Set(soando.keys()));
  }
  async function aceso(socketId: string, ate: Promise<unknown>): Promise<void> {
    contar(socketId, 1);
    await ate;
    contar(socketId, -1);
  }

  ligacao.ouvir('som:tocar', ({ somId, emoji, socketId }) => {
    soltarBaloes(emoji);
    const caminho = `/sons/${encodeURIComponent(somId)}`;
    const minimo = new Promise((pronto) => setTimeout(pronto, ACESO_MS));
    aceso(socketId, Promise.all([reprodutor.tocar({ chave: somId, caminho }), minimo]));
  });

  function pararEntrada(socketId: string): void {
    entradas.get(socketId)?.abort();
    entradas.delete(socketId);
  }
  function pararEntradas(): void {
    for (const socketId of entradas.keys()) pararEntrada(socketId);
  }
  ligacao.ouvir('som:entrada', async ({ usuarioId, socketId, v }) => {
    // Um por vez: quem chega corta o de quem chegou antes.
    pararEntradas();
    const parada = new AbortController();
    entradas.set(socketId, parada);
    const caminho = `/sons-entrada/${encodeURIComponent(usuarioId)}?v=${encodeURIComponent(v)}`;
    await aceso(socketId, reprodutor.tocar({ chave: `${DE_ENTRADA}${usuarioId}:${v}`, caminho }, parada.signal));
    if (entradas.get(socketId) === parada) entradas.delete(socketId);
  });
  ligacao.ouvir('voz:saiu', ({ socketId }) => pararEntrada(socketId));
  pagina.observarJa(['chamada'], () => {
    if (foraDaVoz()) pararEntradas();
    if (calado()) reprodutor.parar();
  });

  ligacao.ouvir('sala:sons', ({ salaId, sons }) => {
    const lida = listas.get(salaId);
    if (!lida) return;
    listas.set(salaId, { ...lida, sons });
    reprodutor.largar((chave) => chave.startsWith(DE_ENTRADA) || sons.some(({ id }) => id === chave));
    if (painel?.aberto() && painel.salaId === salaId) painel.receber(sons);
  });

  async function abrir(ancora: HTMLElement): Promise<void> {
    const { salaId } = estado.chamada;
    if (!salaId) return aviso('Entre num canal de voz para usar os sons.', true);
    const modulo = await trazer(import('./painel.ts'));
    if (!modulo || !ancora.isConnected) return;
    painel = modulo.abrirPainelDeSons(nucleo, ancora, {
      salaId,
      guardada: listas.get(salaId),
      reprodutor,
      aoLer: (lista) => listas.set(salaId, lista),
    });
  }
  function botaoDosSons(onde: string): HTMLElement {
    let estavaAberto = false;
    // O clique de fora fecha o painel antes de chegar aqui; o que o fechou não o abre de novo.
    const lembrar = () => {
      estavaAberto = painel?.aberto() ?? false;
    };
    const aoClicar = ({ currentTarget }: MouseEvent) => {
      if (!estavaAberto) abrir(currentTarget as HTMLElement);
      estavaAberto = false;
    };
    return botaoDeIcone('Sons da sala', ICONES.sons, aoClicar, {
      id: `btn-sons${onde}`,
      'aria-haspopup': 'dialog',
      onpointerdown: lembrar,
      onkeydown: lembrar,
    });
  }
  voz.acrescentarBotoes((onde) => [botaoDosSons(onde)]);
}
