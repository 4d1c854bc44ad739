import { isRecord } from "../../../src/page-api/is-record";
import { isPositive } from "../../state/numbers";
import { worldTime } from "../../state/when";
import { channelData, LINE_OVERLAP_MS, okxWire, SocketStream } from "../lines/socket-stream";
import { numberOf } from "../numbers";
import { okxContractValue } from "../streams/okx-contracts";

/** A position that the exchange has closed by force, completely or in part. */
export interface LiquidationEvent {
  /** For example "BTC-USDT-SWAP". */
  instId: string;
  /** For example "BTC-USDT". */
  instFamily: string;
  /** The side of the closed position. */
  side: "long" | "short";
  /** The price at which the loss had used up the position's margin. */
  price: number;
  contracts: number;
  /** The size in coins. Null while the contract size isn't known. */
  qty: number | null;
  notionalUsdt: number | null;
  /** The time in ms. */
  ts: number;
}

const CHANNEL = "liquidation-orders";

/**
 * Streams the liquidations of all USDT swaps at OKX. Liquidations can be rare, so an answer to a ping is also accepted
 * as proof that the connection works.
 */
export class OkxLiquidationStream extends SocketStream<LiquidationEvent> {
  protected override readonly overlapMs = LINE_OVERLAP_MS;

  constructor() {
    super("", okxWire({ channel: CHANNEL, instType: "SWAP" }));
  }

  onLiquidation(callback: (event: LiquidationEvent) => void): this {
    this.callback = callback;
    return this;
  }

  protected override ponged(): void {
    this.heard();
  }

  /** Reports a lost connection at once. Missing data wouldn't show it, because a calm market has no liquidations. */
  protected override closed(): void {
    this.reportClose();
  }

  protected override handleMessage(message: unknown): void {
    const push = channelData(message, CHANNEL);
    if (push) this.heard();
    for (const entry of push?.data ?? []) {
      if (!isRecord(entry) || typeof entry.instId !== "string" || !entry.instId.endsWith("-USDT-SWAP")) continue;
      const { instId, instFamily, details } = entry;
      const family = typeof instFamily === "string" && instFamily ? instFamily : instId.slice(0, -"-SWAP".length);
      for (const detail of Array.isArray(details) ? details : []) {
        const event = isRecord(detail) ? eventOf(instId, family, detail) : null;
        // Check `closedByUser` for each liquidation, because the callback may end the subscription.
        if (event && !this.closedByUser) this.callback?.(event);
      }
    }
  }
}

function eventOf(instId: string, instFamily: string, detail: Record<string, unknown>): LiquidationEvent | null {
  const side = positionSideOf(detail);
  const [price, contracts, ts] = [numberOf(detail.bkPx), numberOf(detail.sz), numberOf(detail.ts)];
  if (!side || !isPositive(price) || !isPositive(contracts)) return null;
  const unit = okxContractValue(instId);
  const qty = unit === null ? null : contracts * unit;
  return {
    instId,
    instFamily,
    side,
    price,
    contracts,
    qty,
    notionalUsdt: qty === null ? null : qty * price,
    ts: isPositive(ts) ? ts : worldTime(),
  };
}

/** Returns the side of the closed position. In net mode, OKX names only the side of the closing order instead. */
function positionSideOf({ posSide, side }: Record<string, unknown>): LiquidationEvent["side"] | null {
  if (posSide === "long" || posSide === "short") return posSide;
  if (posSide !== "net") return null;
  return side === "sell" ? "long" : side === "buy" ? "short" : null;
}
