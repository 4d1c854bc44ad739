const LONGEST = 15;

/**
 * The coin of a symbol in any written form, to compare panels whose symbols are written differently. It cuts too much
 * from some names (XRPUSD gives XR), though always the same: what is asked of a server takes `requestCoinOf`.
 */
export function baseCoinOf(symbol: string): string {
  const name = lettersAndDigits(symbol);
  return /^(.{2,15}?)(?:USDT|USDC|USD|PERP|SWAP|P)+$/.exec(name)?.[1] ?? name.slice(0, LONGEST);
}

/** The coin as exchanges and the server know it: XRPUSD gives XRP, BTCUSDT.P gives BTC. */
export function requestCoinOf(symbol: string): string {
  const name = lettersAndDigits(symbol);
  const tail = /^(.{2,15}?)(?:(?:USDT|USDC|USD)(?:PERP|SWAP|P)?|PERP|SWAP)$/;
  return tail.exec(name)?.[1] ?? name.slice(0, LONGEST);
}

const lettersAndDigits = (symbol: string) => symbol.toUpperCase().replace(/[^A-Z0-9]/g, "");
