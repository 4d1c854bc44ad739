import { newClientId } from "../../../state/client-id";
import { powerOfTenth } from "../../../state/numbers";
import type { CryptoFuturesOrderRequest, CryptoPosition } from "../../../state/server/crypto-types";
import { makerRunKey, runsAt } from "../maker/maker-runs";
import { isFinal, type MakerFinalReport } from "../maker/run-types";
import { startMakerRun } from "../maker/start-run";
import { MakerEntryStore } from "../maker-store";
import { wakeExchange } from "../pair/account-news";
import { noteTaken } from "../positions/free-coins";
import { followRunPrice } from "../positions/pair-prices";
import { lastCryptoPositions } from "../positions/positions-feed";

export interface OrderRun {
  /**
   * A market order that the caller has checked. The order itself isn't sent. Instead, the run fills the same size with
   * limit orders.
   */
  request: CryptoFuturesOrderRequest & { exchange: string };
  pricePrecision: number | undefined;
  /** When the position was opened, as given by the exchange. Only set if the run closes a position. */
  cTime?: CryptoPosition["cTime"];
}

/**
 * Starts a maker run, which fills the order's size with limit orders that follow the market price. Returns false if
 * another run is active for the same pair and side.
 */
export function startOrderRun({ request, pricePrecision = 2, cTime }: OrderRun): boolean {
  const { exchange, symbol: pair, side, action, size, unverified_acknowledged } = request;
  const key = makerRunKey(exchange, pair, side);
  if (runsAt(key).length > 0) return false;
  const price = followRunPrice({ exchange, pair, market: "futures" });
  // The run's order reserves its coins, so read the position before the run starts. Otherwise, `noteTaken` would
  // subtract these coins a second time.
  const positions = action === "close" ? lastCryptoPositions(exchange)?.futures?.positions : undefined;
  const held = positions?.find((one) => one.symbol === pair && one.holdSide === side);
  startMakerRun(
    {
      exchangeId: exchange,
      exSymbol: pair,
      seite: side,
      aktion: action,
      menge: size,
      tick: powerOfTenth(pricePrecision),
      kurs: price.now,
      einstellungen: MakerEntryStore.getState().e,
      extra: { leverage_acknowledged: true, ...(unverified_acknowledged && { unverified_acknowledged }) },
      idempotenzKey: newClientId,
    },
    {
      pricePrecision,
      leverageAcknowledged: true,
      unverifiedAcknowledged: unverified_acknowledged === true,
    },
    {
      key,
      ueberServer: true,
      cTime,
      melde: (report) => {
        if (!isFinal(report)) return;
        price.end();
        if (held) noteTaken(exchange, held, filledIn(report, size));
        wakeExchange(exchange);
      },
    },
  );
  return true;
}

/** Returns how many coins a maker run has filled. `size` is the number of coins that it was to fill. */
function filledIn(report: MakerFinalReport, size: string): number {
  if (report.art === "gefuellt") return Number(size);
  return report.art === "teilgefuellt" ? Number(report.gefuellt) : 0;
}
