import { construir } from '../ferramentas/construir.mjs';

/** Os testes que sobem um servidor de verdade rodam o que está construído em `dist/`. */
export default async function construirAntes() {
  await construir();
}
