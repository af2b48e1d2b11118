/** Há quanto tempo foi, como se diz depois de "Jogou". Arredonda a cada passo: 90 minutos já são 2 horas. */
export function haQuanto(quando: number, agora = Date.now()): string {
  const minutos = Math.max(0, Math.round((agora - quando) / 60_000));
  if (minutos < 2) return 'agora há pouco';
  if (minutos < 60) return `há ${minutos} min`;
  const horas = Math.round(minutos / 60);
  if (horas < 24) return `há ${horas} h`;
  const dias = Math.round(horas / 24);
  return dias === 1 ? 'ontem' : `há ${dias} dias`;
}

export function tempoJogado(minutos: number): string {
  if (minutos < 60) return `${minutos} min`;
  const resto = minutos % 60;
  return `${Math.floor(minutos / 60)} h${resto > 0 ? ` ${resto} min` : ''}`;
}
