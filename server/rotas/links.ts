import type { Request } from 'express';
import type { Configuracao } from '../../shared/config.ts';

/**
 * A base dos links que saem do site, por e-mail ou numa mensagem. Em produção, nunca o `Host`: quem escolhe esse é
 * o cliente.
 */
export const criarBaseDosLinks =
  ({ publicUrl, nodeEnv }: Configuracao) =>
  (req: Request): string | null => {
    if (publicUrl) return publicUrl;
    return nodeEnv === 'production' ? null : `${req.protocol}://${req.get('host')}`;
  };
