import type { ChartOverlayProps } from "../../../chart/contract";
import { useToday } from "../../../state/use-now";
import { useT } from "../../../texts";
import { useEinstiege } from "../../crypto/entries/use-einstiege";
import { MakerEntryStore } from "../../crypto/maker-store";
import { TranchenStore } from "../../crypto/tranchen-view-store";
import { type EntryLevel, gapsOf, tranchesOf } from "./tranche-lines";

const NONE = { tranches: [] as EntryLevel[], gaps: [], isMissing: false };

/**
 * Returns each purchase or sale that opened or enlarged the pair's positions, with its own profit or loss. Returns none
 * if the user has hidden them.
 */
export function useTranches(
  { crypto, exchangeRecord, digits }: ChartOverlayProps,
  current: number,
  isVisible: boolean,
) {
  const { exchangeId, pair } = crypto;
  const t = useT();
  const today = useToday();
  const { aktiv, ansicht: view } = TranchenStore();
  const closesAsMaker = MakerEntryStore(({ e }) => e.aktivSchliessen);
  const rule = exchangeRecord((record) => record.rule);
  const isWanted = isVisible && aktiv && exchangeId !== null && pair !== null;
  const stand = useEinstiege(exchangeId, pair, isWanted);
  if (!isWanted) return { ...NONE, view };
  if (stand.art !== "da") return { ...NONE, view, isMissing: stand.art === "nicht_verfuegbar" };
  const feeRate = closesAsMaker ? rule?.makerFeeRate : rule?.takerFeeRate;
  const figures = { current, digits, quantityPrecision: rule?.quantityPrecision, feeRate, view, today, t };
  return { view, tranches: tranchesOf(stand.antwort, figures), gaps: gapsOf(stand.antwort), isMissing: false };
}
