interface CheckedSymbol {
  symbol: string;
  isHeld: boolean;
  isOpen: boolean;
}

/**
 * Returns the server's report on whether an account's prices are current. Here, they always are while the market is
 * open.
 */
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
