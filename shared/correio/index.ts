import { hostname } from 'node:os';
import nodemailer from 'nodemailer';
import type { Configuracao } from '../config.ts';
import { type Log, mensagemDe } from '../log.ts';

export { emailRedefinirSenha, emailSenhaAlterada, escapar, type ModeloDeEmail } from './modelos.ts';

export interface Mensagem {
  para: string;
  assunto: string;
  texto: string;
  html?: string;
}

/** O que o correio precisa de quem fala SMTP. */
interface Transporte {
  sendMail(mensagem: {
    from: string;
    to: { name: string; address: string };
    subject: string;
    text: string;
    html?: string;
  }): Promise<unknown>;
}

interface Correio {
  readonly configurado: boolean;
  /** Diz se o servidor de e-mail aceitou; nunca falha. */
  enviar(mensagem: Mensagem): Promise<boolean>;
}

interface Opcoes {
  log: Log;
  nodeEnv: string;
  transporte?: Transporte;
}

/** Na recusa o servidor de e-mail repete o endereço, às vezes reescrito: por isso sai tudo o que parece um. */
const semEnderecos = (texto: string): string => texto.replace(/[^\s<>]+@[^\s<>]+/g, '…');

export function criarCorreio(smtp: Configuracao['smtp'], { log, nodeEnv, transporte }: Opcoes): Correio {
  const emProducao = nodeEnv === 'production';
  const configurado = Boolean(transporte || smtp.host);
  // Sem remetente nenhum a mensagem sairia como um aviso de devolução, que muitos servidores descartam.
  const remetente = smtp.from || smtp.user || `quorbel@${hostname()}`;
  let cliente = transporte;

  function conectar(): Transporte {
    cliente ??= nodemailer.createTransport({
      host: smtp.host,
      port: smtp.port,
      secure: smtp.secure,
      auth: smtp.user ? { user: smtp.user, pass: smtp.pass } : undefined,
      connectionTimeout: 10_000,
      greetingTimeout: 10_000,
      socketTimeout: 20_000,
    });
    return cliente;
  }

  async function enviar({ para, assunto, texto, html }: Mensagem): Promise<boolean> {
    if (!configurado) {
      if (emProducao) log('warn', 'e-mail não enviado: SMTP não configurado', { assunto });
      else log('info', 'SMTP não configurado — e-mail que seria enviado', { para, assunto, texto });
      return false;
    }
    try {
      await conectar().sendMail({
        from: remetente,
        // Como registro, e não como linha: um endereço com vírgula viraria outros destinatários.
        to: { name: '', address: para },
        subject: assunto,
        text: texto,
        html,
      });
      return true;
    } catch (falha) {
      const err = mensagemDe(falha);
      log('error', 'falha ao enviar e-mail', { assunto, err: emProducao ? semEnderecos(err) : err });
      return false;
    }
  }

  return { configurado, enviar };
}
