import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { limparEmail } from './nomes.ts';
import { Parte } from './parte.ts';

/** De quantas contas um aparelho se lembra. A que entrou há mais tempo dá lugar à nova. */
const CONTAS_MAX = 8;
const ACASO = { bytes: 6, letras: 8 } as const;
const FORMA = /^[\w-]{51}$/;

/** O que chega pode ser qualquer texto. */
const separar = (guardadas: string): string[] =>
  guardadas
    .split('.')
    .filter((prova) => FORMA.test(prova))
    .slice(0, CONTAS_MAX);

/**
 * O que um aparelho guarda de quem já entrou por ele, e continua guardando depois da saída: uma prova para cada conta,
 * num texto só. Sem ela, quem erra de propósito a senha de alguém gastaria também as tentativas dessa pessoa.
 */
export class Provas extends Parte {
  /** Só quem soube a senha a consegue, e uma senha nova a desfaz. O começo é ao acaso: cada aparelho tem a sua. */
  private fazer(id: string, acaso: string): string {
    const selo = createHmac('sha256', this.hashDe(id) ?? '')
      .update(`${acaso} ${id}`)
      .digest('base64url');
    return acaso + selo;
  }

  private daConta(id: string, provas: readonly string[]): string | undefined {
    return provas.find((prova) => {
      const certa = this.fazer(id, prova.slice(0, ACASO.letras));
      return timingSafeEqual(Buffer.from(prova), Buffer.from(certa));
    });
  }

  /** A prova de que o dono deste e-mail já entrou pelo aparelho. */
  doEmail(email: unknown, guardadas = ''): string | undefined {
    const id = this.idPorEmail(limparEmail(email));
    return id && this.daConta(id, separar(guardadas));
  }

  /** O que o aparelho passa a guardar depois de a conta entrar por ele. */
  juntar(id: string, guardadas = ''): string {
    const provas = separar(guardadas);
    const dela = this.daConta(id, provas) ?? this.fazer(id, randomBytes(ACASO.bytes).toString('base64url'));
    return [dela, ...provas.filter((prova) => prova !== dela)].slice(0, CONTAS_MAX).join('.');
  }
}
