import type { StatusDePresenca } from '../../shared/client/protocolo/registros.ts';
import type { Base } from './contexto.ts';
import { juntarPorChave } from './juntar.ts';

const INTERVALO_MS = 1000;
/** Se mudou uma pessoa em cada tantas, muitos avisos pequenos custariam mais do que a lista. */
const UMA_EM_CADA = 8;

type Presencas = Record<string, StatusDePresenca>;

interface Sabida {
  gente: readonly string[];
  presencas: Presencas;
  /** Quem alguém na sala ainda pode ver como era antes. */
  mudaram: Set<string>;
}

/** Quem abre uma sala recebe a lista de como cada membro é visto; daí em diante, só o que muda. */
export function criarPresencaDasSalas(
  base: Base,
  { statusVisiveis }: { statusVisiveis: (ids: readonly string[]) => Presencas },
) {
  const { salas, conexoes, tentar, aoMudarSala, paraSala } = base;
  /** A última lista que alguém recebeu de cada sala, enquanto ela estiver aberta. */
  const sabidas = new WeakMap<object, Sabida>();

  function conferir(salaId: string): Sabida {
    const gente = salas.idsDosMembros(salaId);
    const presencas = statusVisiveis(gente);
    const abertura = conexoes.abertura(salaId);
    const antes = abertura && sabidas.get(abertura);
    // Quem mudou e voltou continua aqui: entre uma coisa e outra, alguém pode ter recebido a lista.
    const mudaram = antes?.mudaram ?? new Set();
    if (antes) {
      const outraGente = gente.join() !== antes.gente.join();
      for (const id of gente) if (outraGente || presencas[id] !== antes.presencas[id]) mudaram.add(id);
    }
    const agora = { gente, presencas, mudaram };
    if (abertura) sabidas.set(abertura, agora);
    return agora;
  }

  /** `online` é para aplicativos antigos. */
  const comoLista = ({ gente, presencas }: Sabida) => ({
    presencas,
    online: gente.filter((id) => presencas[id] !== 'offline'),
  });

  function contarJa(salaId: string): void {
    const sabida = conferir(salaId);
    const { gente, presencas, mudaram } = sabida;
    if (mudaram.size * UMA_EM_CADA > gente.length) aoMudarSala(salaId, 'sala:presenca', comoLista(sabida));
    else {
      for (const usuarioId of mudaram) {
        const status = presencas[usuarioId] ?? 'offline';
        paraSala(salaId).emit('amigos:presenca', { usuarioId, status, online: status !== 'offline' });
      }
    }
    mudaram.clear();
  }

  return {
    /** Para quem está abrindo a sala. */
    presencasDaSala: (salaId: string) => comoLista(conferir(salaId)),
    /** A quem está com a sala aberta, se algo mudou para eles. */
    contar: juntarPorChave(INTERVALO_MS, (salaId) => tentar('presença da sala', () => contarJa(salaId))),
  };
}
