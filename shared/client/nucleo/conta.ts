import { BASE, quorbelApi } from '../api.ts';
import { atualizarAvataresDe } from '../avatares.ts';
import { bolinha, rotulo } from '../presenca.ts';
import type { PessoaPublica, StatusEscolhido } from '../protocolo/registros.ts';
import { type Aviso, confirmar } from '../ui/index.ts';
import { avatar } from './avatar.ts';
import type { EstadoDaPagina } from './estado.ts';
import type { Pagina } from './pagina.ts';
import type { Tela } from './tela.ts';

export interface PecasDaConta {
  elementos: Pagina;
  pagina: EstadoDaPagina;
  tela: Tela;
  aviso: Aviso;
}

/** A própria conta no pé da lateral, e o que muda em qualquer pessoa da tela. */
export function criarConta({ elementos, pagina: { estado }, tela, aviso }: PecasDaConta) {
  function desenhar(): void {
    const { eu } = estado;
    if (!eu) return;
    // Invisível aparece como os outros veem; a dica diz o modo.
    const ponto = bolinha(eu.status === 'invisivel' ? 'offline' : eu.status);
    ponto.title = rotulo(eu.status);
    const foto = avatar(eu, 'avatar avatar-p');
    foto.append(ponto);
    elementos.euAvatar.replaceChildren(foto);
    elementos.euNome.textContent = eu.usuario;
    elementos.euCodigo.textContent = `#${eu.codigo ?? ''}`;
  }

  async function copiarMeuCodigo(): Promise<void> {
    if (!estado.eu) return;
    const etiqueta = `${estado.eu.usuario}#${estado.eu.codigo}`;
    try {
      await navigator.clipboard.writeText(etiqueta);
      aviso(`Copiado: ${etiqueta}. Passe para quem quiser te adicionar.`);
    } catch {
      aviso(`Seu código: ${etiqueta}`);
    }
  }

  async function sair(): Promise<void> {
    if (!(await confirmar({ titulo: 'Sair da sua conta?', botao: 'Sair', perigo: true }))) return;
    // Sem rede também se sai daqui.
    await quorbelApi.sair().catch(() => {});
    location.replace(`${BASE}/`);
  }
  elementos.euCodigo.addEventListener('click', copiarMeuCodigo);
  elementos.botaoSair.addEventListener('click', sair);

  return {
    desenhar,
    mudouStatus(status: StatusEscolhido): void {
      if (estado.eu) estado.eu.status = status;
      desenhar();
    },
    /** Espalha pela tela o que mudou numa pessoa; sem isto, o próximo desenho traria de volta a foto antiga. */
    aoUsuarioAtualizado(pessoa: PessoaPublica): void {
      const { eu, detalhe } = estado;
      if (eu?.id === pessoa.id) {
        Object.assign(eu, pessoa);
        desenhar();
      }
      const membro = detalhe?.membros.find(({ id }) => id === pessoa.id);
      // O apelido é da sala, e continua.
      if (membro) {
        Object.assign(membro, pessoa, { usuario: membro.apelido || pessoa.usuario, nome_conta: pessoa.usuario });
      }
      if (detalhe?.dm?.outro.id === pessoa.id) Object.assign(detalhe.dm.outro, pessoa);
      atualizarAvataresDe(pessoa, quorbelApi.avatarUrl);
      tela.desenharPessoas();
    },
  };
}
