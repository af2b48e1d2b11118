import { createSocket, type Socket } from 'node:dgram';
import type { Page } from '@playwright/test';

const IP = '127.0.0.1';

interface Porta {
  lado: number;
  /** A porta da página que está atrás desta. */
  real: number;
  muda: boolean;
  soquete: Socket;
}

/**
 * A linha por onde passa o som entre duas páginas, para cortar. Cada candidato de uma ponta vira uma porta daqui, e a
 * outra ponta recebe os pacotes como se viessem da porta que ela conhece.
 */
export async function abrirLinhaDeVoz(paginas: readonly Page[]) {
  const portas: Porta[] = [];
  let cortada = false;

  async function abrirPorta(lado: number, real: number): Promise<Porta> {
    const porta: Porta = { lado, real, muda: false, soquete: createSocket('udp4') };
    portas.push(porta);
    porta.soquete.on('message', (pacote, de) => {
      const volta = portas.find((outra) => outra.lado !== lado && outra.real === de.port);
      if (volta && !cortada && !porta.muda && !volta.muda) volta.soquete.send(pacote, real, IP, () => {});
    });
    await new Promise<void>((pronto) => porta.soquete.bind(0, IP, pronto));
    porta.soquete.unref();
    return porta;
  }

  /** O candidato como a outra ponta deve vê-lo; nada para um caminho que fugiria da linha. */
  async function passar(deQuem: number, candidato: string): Promise<string | null> {
    const campos = candidato.split(' ');
    const [, , protocolo, , ip, real, , tipo] = campos;
    if (protocolo?.toLowerCase() !== 'udp' || ip !== IP || tipo !== 'host') return null;
    const conhecida = portas.find(({ lado, real: porta }) => lado === deQuem && porta === Number(real));
    const porta = conhecida ?? (await abrirPorta(deQuem, Number(real)));
    campos[5] = String(porta.soquete.address().port);
    return campos.join(' ');
  }

  for (const [lado, page] of paginas.entries()) {
    // O que uma página recebe veio da outra.
    await page.exposeFunction('passarNaLinha', (candidato: string) => passar(1 - lado, candidato));
    await page.addInitScript(() => {
      const linha = (candidato: string): Promise<string | null> => Reflect.get(window, 'passarNaLinha')(candidato);
      window.RTCPeerConnection = class extends RTCPeerConnection {
        override setRemoteDescription({ type, sdp = '' }: RTCSessionDescriptionInit): Promise<void> {
          return super.setRemoteDescription({ type, sdp: sdp.replace(/^a=candidate.*\r\n/gm, '') });
        }
        override async addIceCandidate(dado?: RTCIceCandidateInit | null): Promise<void> {
          const candidate = await linha(dado?.candidate ?? '');
          if (candidate) await super.addIceCandidate({ ...dado, candidate });
        }
      };
    });
  }
  return {
    cortar() {
      cortada = true;
    },
    religar() {
      cortada = false;
    },
    /** As conexões de agora nunca mais se falam; as próximas, sim: é o que acontece a quem troca de rede. */
    emudecer() {
      for (const porta of portas) porta.muda = true;
    },
    fechar() {
      for (const { soquete } of portas) soquete.close();
    },
  };
}
