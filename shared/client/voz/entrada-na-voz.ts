import type { LinhaDeCanal } from '../../protocolo/registros.ts';
import type { Nucleo } from '../nucleo/nucleo.ts';
import type { Voz } from './cliente.ts';

export type CanalDeVoz = Pick<LinhaDeCanal, 'id' | 'nome'>;

/** Entrar num canal de voz, com o que se diz à pessoa, e o nome da chamada em que ela está. */
export function criarEntradaNaVoz({ pagina, aviso }: Nucleo, voz: Voz) {
  const { estado } = pagina;
  /** Canal → o nome da chamada nele. */
  const nomes = new Map<string, string>();
  /** O nome de agora; nada quando a sala dele não é a da tela, como a de quem um moderador moveu. */
  function nomeNaTela(canalId: string): string | undefined {
    const { detalhe } = estado;
    const canal = detalhe?.canais.find(({ id }) => id === canalId);
    return canal && (detalhe?.dm ? `@${detalhe.dm.outro.usuario}` : canal.nome);
  }
  const canaisDeVoz = () => estado.detalhe?.canais.filter(({ tipo }) => tipo === 'voz') ?? [];

  /** A entrada que ainda espera pelo microfone ou pelo servidor. */
  let emCurso: Promise<boolean> = Promise.resolve(false);

  async function comecar({ id, nome: nomeDoCanal }: CanalDeVoz): Promise<boolean> {
    const naTela = nomeNaTela(id);
    const dm = naTela !== undefined && pagina.modo() === 'dm';
    nomes.set(id, naTela ?? nomeDoCanal);
    const resposta = await voz.entrar(id);
    if (!resposta.ok) {
      if (resposta.erro !== undefined) aviso(resposta.erro || 'Não consegui entrar na voz.', true);
      return false;
    }
    const onde = dm ? '' : ` em ${nomeDoCanal}`;
    if (resposta.semMicrofone) {
      const motivo = resposta.semMicrofone.replace(/\.$/, '');
      aviso(
        `Você entrou${onde} sem microfone (${motivo}): está mutado, só ouvindo. Clique no microfone para tentar ligar.`,
        true,
      );
    } else if (!dm) aviso(`Você entrou${onde}`);
    return true;
  }

  const entrada = {
    /** A chamada continua quando outra sala se abre: o nome dela é o último que se viu. */
    nome(canalId = estado.chamada.canalId ?? estado.chamada.entrandoEm ?? ''): string {
      const agora = nomeNaTela(canalId);
      if (agora) nomes.set(canalId, agora);
      return nomes.get(canalId) ?? '';
    },
    /** Verdadeiro quando a pessoa está no canal, de agora ou de antes. */
    async entrar(canal: CanalDeVoz): Promise<boolean> {
      const { canalId, entrandoEm } = estado.chamada;
      if (canal.id === canalId) return true;
      // Outro clique no mesmo canal espera com o primeiro, em vez de começar de novo.
      if (canal.id !== entrandoEm) emCurso = comecar(canal);
      return emCurso;
    },
    /** Só quem está no canal de uma transmissão a assiste. */
    async garantirNoCanal(canalId: string): Promise<boolean> {
      if (canalId === estado.chamada.canalId) return true;
      const canal = canaisDeVoz().find(({ id }) => id === canalId);
      if (canal) return entrada.entrar(canal);
      aviso('Não encontrei o canal de voz dessa transmissão.', true);
      return false;
    },
    /** Uma transmissão é sempre de um canal de voz da sala aberta. */
    async garantirParaTransmitir(): Promise<boolean> {
      const canais = canaisDeVoz();
      const { canalId, entrandoEm } = estado.chamada;
      if (canais.some(({ id }) => id === canalId)) return true;
      const canal = canais.find(({ id }) => id === entrandoEm) ?? canais[0];
      if (canal) return entrada.entrar(canal);
      aviso('Crie um canal de voz nesta sala para poder transmitir.', true);
      return false;
    },
  };
  return entrada;
}
