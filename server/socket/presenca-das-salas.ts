import type { StatusDePresenca } from '../../shared/protocolo/registros.ts';
import { juntarPorChave } from '../juntar.ts';
import type { Base } from './contexto.ts';

/** Como os outros veem uma pessoa. */
export type VerStatus = (usuarioId: string) => StatusDePresenca;

const INTERVALO_MS = 1000;
/** Se mudou uma pessoa em cada tantas, muitos avisos pequenos custariam mais do que a lista. */
const UMA_EM_CADA = 8;

interface Sabida {
  gente: readonly string[];
  /** Como cada um é visto, na mesma ordem. */
  status: readonly StatusDePresenca[];
  /** Quem alguém na sala ainda pode ver como era antes. */
  mudaram: Set<string>;
}

/** Quem abre uma sala recebe a lista de como cada membro é visto; daí em diante, só o que muda. */
export function criarPresencaDasSalas(base: Base, { verAgora }: { verAgora: () => VerStatus }) {
  const { salas, conexoes, log, aoMudarSala, paraSala } = base;
  /** A última lista que alguém recebeu de cada sala, enquanto ela estiver aberta. */
  const sabidas = new WeakMap<object, Sabida>();

  function conferir(salaId: string): Sabida {
    const gente = salas.idsDosMembros(salaId);
    const status = gente.map(verAgora());
    const abertura = conexoes.abertura(salaId);
    const antes = abertura && sabidas.get(abertura);
    // Quem mudou e voltou continua aqui: entre uma coisa e outra, alguém pode ter recebido a lista.
    const mudaram = antes?.mudaram ?? new Set();
    if (antes) {
      const mesmaGente = gente === antes.gente || gente.join() === antes.gente.join();
      // Quem entra ou sai tira os outros do lugar na lista, e não muda como eles são vistos.
      const de = mesmaGente ? null : new Map(antes.gente.map((id, n) => [id, antes.status[n]]));
      for (const [n, id] of gente.entries()) if (status[n] !== (de ? de.get(id) : antes.status[n])) mudaram.add(id);
    }
    const agora = { gente, status, mudaram };
    if (abertura) sabidas.set(abertura, agora);
    return agora;
  }

  /** `online` é para aplicativos antigos. */
  const comoLista = ({ gente, status }: Sabida) => ({
    presencas: Object.fromEntries(gente.map((id, n) => [id, status[n] ?? 'offline'])),
    online: gente.filter((_, n) => status[n] !== 'offline'),
  });

  function contarJa(salaId: string): void {
    const sabida = conferir(salaId);
    const { gente, status, mudaram } = sabida;
    if (mudaram.size * UMA_EM_CADA > gente.length) aoMudarSala(salaId, 'sala:presenca', comoLista(sabida));
    else {
      for (const [n, usuarioId] of gente.entries()) {
        if (!mudaram.has(usuarioId)) continue;
        const dele = status[n] ?? 'offline';
        paraSala(salaId).emit('amigos:presenca', { usuarioId, status: dele, online: dele !== 'offline' });
      }
    }
    mudaram.clear();
  }

  return {
    /** Para quem está abrindo a sala. */
    presencasDaSala: (salaId: string) => comoLista(conferir(salaId)),
    /** A quem está com a sala aberta, se algo mudou para eles. */
    contar: juntarPorChave({ onde: 'presença da sala', log, intervalo: INTERVALO_MS }, contarJa),
  };
}
