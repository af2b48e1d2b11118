import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import type { Page } from '@playwright/test';

/** Uma linha até o servidor que se pode cortar, ou emudecer sem que nenhum dos lados perceba. */
export async function abrirLinha(porta: number) {
  const pontas = new Set<Socket>();
  const doServidor = new Set<Socket>();
  let destino = porta;
  let caida = false;
  const linha = createServer((cliente) => {
    if (caida) {
      cliente.destroy();
      return;
    }
    const servidor = connect(destino, '127.0.0.1');
    doServidor.add(servidor);
    for (const [uma, outra] of [
      [cliente, servidor],
      [servidor, cliente],
    ] as const) {
      pontas.add(uma);
      uma.pipe(outra);
      uma.on('error', () => outra.destroy());
      uma.on('close', () => {
        pontas.delete(uma);
        outra.destroy();
      });
    }
  });
  await new Promise<void>((pronto) => linha.listen(0, '127.0.0.1', pronto));
  const cortar = () => {
    for (const ponta of pontas) ponta.destroy();
  };
  return {
    porta: (linha.address() as AddressInfo).port,
    cortar,
    /** Ninguém passa até a linha voltar. */
    derrubar() {
      caida = true;
      cortar();
    },
    /** As próximas conexões vão a outro servidor. */
    apontar(novaPorta: number) {
      destino = novaPorta;
    },
    levantar() {
      caida = false;
    },
    /** Nada mais passa nas conexões de agora, ou só as respostas se perdem; as próximas funcionam. */
    emudecer({ soRespostas = false } = {}) {
      for (const ponta of soRespostas ? doServidor : pontas) {
        ponta.unpipe();
        ponta.pause();
      }
    },
    async fechar() {
      cortar();
      await new Promise((pronto) => linha.close(pronto));
    },
  };
}

/** Recarrega a página numa linha em que o servidor ouve tudo e, quando o teste segura, o que ele diz espera. */
export async function abrirLinhaLenta(page: Page) {
  let solta = Promise.resolve();
  await page.routeWebSocket(/socket\.io/, (pagina) => {
    pagina.connectToServer().onMessage(async (dito) => {
      await solta;
      pagina.send(dito);
    });
  });
  await page.reload();
  await page.getByText('online', { exact: true }).waitFor();
  return {
    /** Devolve como soltar. */
    segurar(): () => void {
      let soltar = () => {};
      solta = new Promise((pronto) => {
        soltar = pronto;
      });
      return soltar;
    },
  };
}
