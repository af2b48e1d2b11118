const HORA = new Intl.DateTimeFormat('pt-BR', { hour: '2-digit', minute: '2-digit' });
const DIA = new Intl.DateTimeFormat('pt-BR', { day: '2-digit', month: '2-digit' });
const DIA_E_ANO = new Intl.DateTimeFormat('pt-BR', { day: '2-digit', month: '2-digit', year: 'numeric' });
const DIA_MS = 24 * 60 * 60_000;
const CONFERIR_MS = 60_000;

const meiaNoite = (ms: number): number => new Date(ms).setHours(0, 0, 0, 0);

/** A hora de uma mensagem. A que não é de hoje diz também o dia; um relógio atrasado não a põe no futuro. */
export function horaDaMensagem(ms: number, agora = Date.now()): string {
  const hora = HORA.format(ms);
  // Um dia de horário de verão não tem 24 horas.
  const dias = Math.round((meiaNoite(agora) - meiaNoite(ms)) / DIA_MS);
  if (dias < 1) return hora;
  if (dias === 1) return `ontem ${hora}`;
  const esteAno = new Date(ms).getFullYear() === new Date(agora).getFullYear();
  return `${(esteAno ? DIA : DIA_E_ANO).format(ms)} ${hora}`;
}

/** Uma conversa fica aberta por dias: à meia-noite, o que se escreveu até ali passa a ser de ontem. */
export function acompanharODia(chat: HTMLElement, crescer: (fazer: () => void) => void): void {
  let hoje = meiaNoite(Date.now());
  setInterval(() => {
    if (meiaNoite(Date.now()) === hoje) return;
    hoje = meiaNoite(Date.now());
    crescer(() => {
      for (const hora of chat.querySelectorAll('time')) hora.textContent = horaDaMensagem(Date.parse(hora.dateTime));
    });
  }, CONFERIR_MS);
}
