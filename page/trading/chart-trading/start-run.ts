import { newClientId } from "../../state/client-id";
import { powerOfTenth } from "../../state/numbers";
import type { CryptoFuturesOrderRequest, CryptoSymbolRule } from "../../state/server/crypto-types";
import { MakerEntryStore } from "../crypto/maker-store";
import { refreshCryptoPositions } from "../crypto/positions/positions-feed";
import { MakerRunStore, makerMode, makerRunKey } from "../maker/maker-runs";
import { isFinal } from "../maker/run-types";
import { startMakerRun } from "../maker/start-run";

export interface RunOrder {
  exchange: string;
  /** A checked market order: the run fills its size. */
  body: CryptoFuturesOrderRequest;
  rule: CryptoSymbolRule;
  flag: { unverified_acknowledged?: true };
  /** The newest price of the pair; none once the chart shows something else. */
  kurs: () => number | null;
  onEnd?: () => void;
}

/** Has an order follow the price as a maker, unless one does so for that side already. Answers whether it has begun. */
export function startChartRun({ exchange, body, rule, flag, kurs, onEnd }: RunOrder): boolean {
  const { symbol, side, action, size } = body;
  const key = makerRunKey(exchange, symbol, side);
  const { laeuft, reservieren } = MakerRunStore.getState();
  if (makerMode({ aktiv: true, istMarkt: true, laeuft: laeuft(key) }) !== "maker" || !reservieren(key)) return false;
  const pricePrecision = rule.pricePrecision ?? 2;
  startMakerRun(
    {
      exchangeId: exchange,
      exSymbol: symbol,
      seite: side,
      aktion: action,
      menge: size,
      tick: powerOfTenth(pricePrecision),
      kurs,
      einstellungen: MakerEntryStore.getState().e,
      extra: { leverage_acknowledged: true, ...flag },
      idempotenzKey: newClientId,
    },
    {
      pricePrecision,
      leverageAcknowledged: true,
      ...(flag.unverified_acknowledged && { unverifiedAcknowledged: true }),
    },
    {
      key,
      ueberServer: true,
      melde: (report) => {
        if (!isFinal(report)) return;
        onEnd?.();
        refreshCryptoPositions(exchange);
      },
    },
  );
  return true;
}
