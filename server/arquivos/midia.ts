import { existsSync } from 'node:fs';
import type { Response } from 'express';
import type { Midia } from '../../shared/midia.ts';
import { recusar } from '../resposta.ts';
import { entregar } from './entregar.ts';

/** Uma imagem guardada. O caminho dela é também a versão: pedida por ela, o navegador a guarda por um ano. */
export const criarEntregaDeMidia =
  (midia: Midia) => (res: Response, caminho: string | null | undefined, versao: string | undefined) => {
    const semImagem = () => recusar(404, 'Sem imagem.');
    if (!caminho) return semImagem();
    let noDisco: string;
    try {
      noDisco = midia.caminhoAbsoluto(caminho);
    } catch {
      return semImagem();
    }
    if (!existsSync(noDisco)) return semImagem();
    const paraSempre = versao === caminho;
    return entregar(res, { raiz: midia.raiz, caminho: noDisco, tipo: midia.tipoDe(caminho), paraSempre });
  };
