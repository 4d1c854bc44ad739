import { isRecord } from "../../../src/page-api/is-record";
import { isPositive } from "../../state/numbers";
import { worldTime } from "../../state/when";
import { channelData, LINE_OVERLAP_MS, okxWire, SocketStream } from "../lines/socket-stream";
import { numberOf } from "../numbers";
import { okxContractValue } from "../streams/okx-contracts";

/** A position that was closed by force, or a part of it. */
export interface LiquidationEvent {
  /** "BTC-USDT-SWAP" */
  instId: string;
  /** "BTC-USDT" */
  instFamily: string;
  /** The side of the position. */
  side: "long" | "short";
  /** At which the position was bankrupt. */
  price: number;
  contracts: number;
  /** Coins; null while a contract's value is not known. */
  qty: number | null;
  notionalUsdt: number | null;
  /** ms */
  ts: number;
}

const CHANNEL = "liquidation-orders";

/** The liquidations of all USDT swaps. They can be rare: whether the line lives is told by the exchange's pongs. */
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

  /** Nothing else tells of a broken line: silence is what a calm market sounds like. */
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
        // Any of them may end the subscription.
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

/** An account in net mode names no side of the position, only that of the order that closed it. */
function positionSideOf({ posSide, side }: Record<string, unknown>): LiquidationEvent["side"] | null {
  if (posSide === "long" || posSide === "short") return posSide;
  if (posSide !== "net") return null;
  return side === "sell" ? "long" : side === "buy" ? "short" : null;
}
