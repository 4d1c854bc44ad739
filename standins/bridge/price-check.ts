interface CheckedSymbol {
  symbol: string;
  isHeld: boolean;
  isOpen: boolean;
}

/** The server's word on whether an account's prices move. Here they always do while their market is open. */
export function priceCheck(symbols: CheckedSymbol[], now: number): Record<string, unknown> {
  const at = new Date(now).toISOString();
  const moves = symbols.some(({ isOpen }) => isOpen);
  return {
    version: 1,
    quelle: "bridge:frische",
    zustand: moves ? "frisch" : "markt_zu",
    alterS: moves ? 0 : null,
    berechnetAt: at,
    rosterAt: at,
    grund: null,
    symbole: symbols.map(({ symbol, isHeld, isOpen }) => ({
      symbol,
      klasse: isHeld ? "position" : "terminal",
      zustand: isOpen ? "frisch" : "markt_zu",
      markt: isOpen ? "offen" : "geschlossen",
      alterS: isOpen ? 0 : null,
    })),
  };
}
