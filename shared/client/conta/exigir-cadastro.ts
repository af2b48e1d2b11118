import type { ContaPropria } from '../../protocolo/registros.ts';
import { textoDaFalha } from '../api.ts';
import { botao } from '../botoes.ts';
import { el } from '../dom.ts';
import type { Notificacoes } from '../notificacoes/index.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import { criarVez, modal } from '../ui/index.ts';
import { camposDoCadastro } from './cadastro.ts';
import { pedirExclusao } from './excluir.ts';

/**
 * Uma conta de antes destes dados existirem: até tê-los, o servidor recusa todo o resto, e a página não tem o que
 * mostrar. Só se sai daqui com eles salvos, pelo login ou sem a conta.
 */
export function exigirCadastro(
  nucleo: Nucleo,
  { notificacoes }: { notificacoes: Pick<Notificacoes, 'sair'> },
  eu: ContaPropria,
): void {
  const { api, pedir, plataforma } = nucleo;
  const { elemento, erro, conferidos } = camposDoCadastro(plataforma, eu, { comAceite: true });
  const conteudo = el(
    'div',
    {},
    elemento,
    el(
      'p',
      {},
      botao('Prefiro excluir minha conta', () => pedirExclusao(nucleo), { class: 'btn-link perigo' }),
    ),
  );
  const naVez = criarVez(conteudo);
  const salvar = () =>
    naVez(async () => {
      const dados = conferidos();
      if (!dados) return;
      try {
        await pedir('POST', '/conta/cadastro', dados);
      } catch (falha) {
        erro.dizer(textoDaFalha(falha));
        return;
      }
      // Tudo o que a página pediu ao abrir foi recusado: começar de novo é mais certo do que remendar.
      location.reload();
    });
  const sair = () =>
    naVez(async () => {
      await notificacoes.sair();
      // Sem rede também se sai: a página do login conclui a saída.
      await api.sair().catch(() => {});
      plataforma.aoPerderSessao();
    });
  modal({
    titulo: 'Atualize seus dados cadastrais',
    sub: 'Pela LGPD, precisamos do seu nome completo e da sua data de nascimento (o Quorbel é para maiores de 18 anos). Leva menos de um minuto.',
    fixo: true,
    conteudo,
    acoes: [
      { texto: 'Sair', aoClicar: sair },
      { texto: 'Salvar e continuar', classe: 'btn-primario', aoClicar: salvar },
    ],
  });
}
