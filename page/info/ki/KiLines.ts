import type { ChartOverlayProps } from "../../chart/contract";
import type { PriceLine } from "../../chart/price-line";
import { moneySuffix } from "../../chart/price-lines/texts";
import { useShownLines } from "../../chart/use-shown-lines";
import { isSameMarket } from "../../state/accounts/symbols/instrument";
import { useT } from "../../texts";
import { formatPrice } from "../../ui/format";
import { kiUnrealizedPnl } from "./ki-positions";
import { KiTerminalStore } from "./ki-terminal-store";
import type { KiPosition } from "./ki-types";
import { KiWarumStore } from "./ki-warum-store";

/**
 * Draws the AI trader's positions in the chart's symbol. A click on an entry line shows the reasons for the position.
 */
export function KiLines({ symbol, digits, exchangeRecord }: ChartOverlayProps): null {
  const t = useT();
  const { positionen, konto } = KiTerminalStore((state) => state.stand);
  const isOld = KiTerminalStore((state) => state.ladeFehler);
  const held = positionen.filter((position) => isSameMarket(position.symbol, symbol));
  const ki = held.flatMap((position) => {
    const name = (position.modus ?? konto?.modus) === "live" ? "KI Live" : "KI Papier";
    return kiLines(position, name, digits, t("kiWarum.knopfHinweis"), isOld ? t("positions.kiStale") : null);
  });
  useShownLines(exchangeRecord, "ki", { lines: { ki } });
  return null;
}

function kiLines(position: KiPosition, name: string, digits: number, hint: string, old: string | null): PriceLine[] {
  const { id, richtung, entryPreis, sl, tp, begruendung } = position;
  if (!entryPreis || !(entryPreis > 0)) return [];
  const title = `${name} ${richtung === "long" ? "Long" : "Short"}`;
  const titleText = begruendung ? `${title} — ${begruendung}` : title;
  const resultAt = (price: number) => moneySuffix(kiUnrealizedPnl(position, price), "USD");
  const line = (kind: "entry" | "sl" | "tp", price: number, text: string): PriceLine => ({
    id: `ki-${kind}-${id}`,
    price,
    kind,
    source: "ki",
    draggable: false,
    label: `${text} ${formatPrice(price, digits)}${resultAt(price)}`,
    exactLabel: true,
    titleText,
  });
  return [
    {
      ...line("entry", entryPreis, title),
      // If the last refresh failed, the position may already be closed, so show no profit.
      labelAt: (current) => `${title} ${formatPrice(entryPreis, digits)}${old ? ` ${old}` : resultAt(current)} · ?`,
      titleText: `${titleText} — ${hint}`,
      onClick: () => KiWarumStore.getState().oeffne(id),
    },
    ...(sl && sl > 0 ? [line("sl", sl, "KI SL")] : []),
    ...(tp && tp > 0 ? [line("tp", tp, "KI TP")] : []),
  ];
}
