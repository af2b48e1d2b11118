/**
 * Junta os desenhos pedidos até o próximo quadro: presença e atividade chegam em rajadas, e cada uma redesenharia
 * listas inteiras.
 */
export function criarRedesenho() {
  const pendentes = new Set<() => void>();
  return function agendarDesenho(desenhar: () => void): void {
    if (pendentes.size === 0) {
      requestAnimationFrame(() => {
        const deste = [...pendentes];
        // O que for pedido durante estes desenhos fica para o quadro seguinte.
        pendentes.clear();
        for (const pedido of deste) pedido();
      });
    }
    pendentes.add(desenhar);
  };
}
