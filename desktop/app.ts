import { ligarPagina } from '../shared/client/pagina.ts';
import { criarPlataforma } from './plataforma.ts';
import { esquecerConta, token } from './sessao.ts';

const ponte = window.desktopStream ?? {};

function abrir(): void {
  const pagina = ligarPagina({
    ...criarPlataforma(ponte),
    aoPerderSessao: sair,
    aoSair: sair,
  });
  function sair(): void {
    pagina.encerrar();
    esquecerConta();
  }
}

if (token()) abrir();
else esquecerConta();
