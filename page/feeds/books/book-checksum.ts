import { numberOf } from "../numbers";

/** How many levels of each side the checksum covers. */
const LEVELS = 25;
/** After so many wrong checksums in a row, assume that our calculation is wrong, and show the book anyway. */
const MOST_DISAGREEMENTS = 3;

type Levels = readonly { price: number }[];

/**
 * Finds out by Bitget's checksum whether a book lacks a change. The checksum is calculated from the prices and sizes
 * exactly as Bitget has written them, so this class stores those strings.
 */
export class BookChecksum {
  private readonly _bids = new Map<number, string>();
  private readonly _asks = new Map<number, string>();
  private _disagreements = 0;

  /**
   * Forgets the prices and quantities that are stored to calculate the checksum. Call before `disagrees` if the push
   * contains the whole book instead of changes.
   */
  begin(): void {
    this._bids.clear();
    this._asks.clear();
  }

  /**
   * Returns true if the checksum shows that the book is wrong. Call once for every push, with the book's best levels
   * after the push.
   */
  disagrees(push: Record<string, unknown>, bids: Levels, asks: Levels): boolean {
    keepTexts(this._bids, push.bids);
    keepTexts(this._asks, push.asks);
    const checksum = numberOf(push.checksum);
    // Some pushes have no checksum.
    if (!Number.isFinite(checksum) || checksum === 0) return false;
    const texts: string[] = [];
    for (let at = 0; at < LEVELS; at++) {
      const [bid, ask] = [bids[at], asks[at]];
      if (bid) texts.push(this._bids.get(bid.price) ?? "");
      if (ask) texts.push(this._asks.get(ask.price) ?? "");
    }
    if (crc32(texts.join(":")) === checksum) {
      this._disagreements = 0;
      return false;
    }
    this._disagreements += 1;
    return this._disagreements <= MOST_DISAGREEMENTS;
  }
}

function keepTexts(texts: Map<number, string>, levels: unknown): void {
  if (!Array.isArray(levels)) return;
  for (const level of levels) {
    if (!Array.isArray(level)) continue;
    const [price, size] = level;
    if (numberOf(size) > 0) texts.set(numberOf(price), `${price}:${size}`);
    else texts.delete(numberOf(price));
  }
}

const CRC_TABLE = Int32Array.from({ length: 256 }, (_, byte) => {
  let crc = byte;
  for (let bit = 0; bit < 8; bit++) crc = crc & 1 ? (crc >>> 1) ^ 0xedb88320 : crc >>> 1;
  return crc;
});

/** Returns the CRC-32 of an ASCII string. The result is a signed number, like Bitget's checksum. */
function crc32(text: string): number {
  let crc = -1;
  for (let at = 0; at < text.length; at++)
    crc = (crc >>> 8) ^ (CRC_TABLE[(crc ^ text.charCodeAt(at)) & 0xff] as number);
  return ~crc;
}
