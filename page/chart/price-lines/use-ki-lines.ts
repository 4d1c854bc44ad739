import { useSyncExternalStore } from "react";
import { kiUnrealizedPnl, symbolsMatch } from "../../info/ki/ki-positions";
import { KiTerminalStore } from "../../info/ki/ki-terminal-store";
import type { KiPosition } from "../../info/ki/ki-types";
import { KiWarumStore } from "../../info/ki/ki-warum-store";
import { useT } from "../../texts";
import type { PriceLine } from "../contract";
import type { PriceLineChart, PriceLineSource } from "./line-source-types";
import { moneySuffix } from "./texts";

/** What the AI trader holds of the chart's symbol; a click on an entry tells why. */
export function useKiLines({ symbol, digits, barsRef }: PriceLineChart): PriceLineSource {
  const t = useT();
  const { positionen, konto } = KiTerminalStore((state) => state.stand);
  const held = positionen.filter((position) => symbolsMatch(position.symbol, symbol));
  const price = useSyncExternalStore(held.length > 0 ? eachSecond : never, () => barsRef.current.at(-1)?.close ?? 0);
  const name = konto?.modus === "live" ? "KI Live" : "KI Papier";
  return {
    lines: { ki: held.flatMap((position) => kiLines(position, name, price, digits, t("kiWarum.knopfHinweis"))) },
  };
}

const never = () => () => {};

/** All lines are made anew with the result: as often as brokers tell theirs is enough. */
function eachSecond(tell: () => void): () => void {
  const timer = setInterval(tell, 1000);
  return () => clearInterval(timer);
}

function kiLines(position: KiPosition, name: string, current: number, digits: number, hint: string): PriceLine[] {
  const { id, richtung, entryPreis, sl, tp, begruendung } = position;
  if (!entryPreis || !(entryPreis > 0)) return [];
  const title = `${name} ${richtung === "long" ? "Long" : "Short"}`;
  const titleText = begruendung ? `${title} — ${begruendung}` : title;
  const line = (kind: "entry" | "sl" | "tp", price: number, text: string, at = price): PriceLine => ({
    id: `ki-${kind}-${id}`,
    price,
    kind,
    source: "ki",
    draggable: false,
    label: `${text} ${price.toFixed(digits)}${moneySuffix(kiUnrealizedPnl(position, at), "USD")}`,
    exactLabel: true,
    titleText,
  });
  const entry = line("entry", entryPreis, title, current);
  return [
    {
      ...entry,
      label: `${entry.label} · ?`,
      titleText: `${titleText} — ${hint}`,
      onClick: () => KiWarumStore.getState().oeffne(id),
    },
    ...(sl && sl > 0 ? [line("sl", sl, "KI SL")] : []),
    ...(tp && tp > 0 ? [line("tp", tp, "KI TP")] : []),
  ];
}
