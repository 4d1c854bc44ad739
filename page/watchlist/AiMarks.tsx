import type { KiCandidate, KiScanner } from "../info/ki/ki-scanner";
import { KiTerminalStore } from "../info/ki/ki-terminal-store";
import type { Lookup } from "../texts";
import { Badge, type Tone } from "../ui";
import { type AiTrades, aiTradesOf, aiTradesText } from "./ai-trades";
import type { FigureBook } from "./figure-book";
import type { WatchRow } from "./watch-rows";

const TRADES: Readonly<Record<Exclude<AiTrades["kind"], "none">, { key: string; tone: Tone }>> = {
  long: { key: "watchlist.kiLong", tone: "up" },
  short: { key: "watchlist.kiShort", tone: "down" },
  mixed: { key: "watchlist.kiMixed", tone: "warning" },
  limit: { key: "watchlist.kiLimit", tone: "accent" },
};

interface AiMarkProps {
  t: Lookup;
  row: WatchRow;
  book: FigureBook;
}

/** Shows the AI trader's positions and limit orders for the row's symbol, or that the AI trader watches the symbol. */
export function AiMark({ t, row: { symbol, isWatchedByAi }, book }: AiMarkProps) {
  const stand = KiTerminalStore((state) => state.stand);
  const trades = aiTradesOf(symbol, stand);
  if (trades.kind !== "none")
    return <TradesMark t={t} symbol={symbol} kind={trades.kind} trades={trades} book={book} />;
  if (!isWatchedByAi) return null;
  return (
    <Badge tone="accent" title={t("watchlist.kiHint")}>
      {t("watchlist.kiTag")}
    </Badge>
  );
}

interface TradesMarkProps {
  t: Lookup;
  symbol: string;
  kind: keyof typeof TRADES;
  trades: AiTrades;
  book: FigureBook;
}

function TradesMark({ t, symbol, kind, trades, book }: TradesMarkProps) {
  const { key, tone } = TRADES[kind];
  const isOld = KiTerminalStore((state) => state.ladeFehler);
  const text = aiTradesText(t, symbol, trades, book.useFigures(symbol));
  const count =
    (kind === "long" || kind === "short") && trades.positions.length > 1 ? ` ${trades.positions.length}` : "";
  return (
    <Badge tone={tone} title={isOld ? `${text}\n${t("positions.kiStale")}` : text}>
      {t(key) + count}
    </Badge>
  );
}

/** Shows how the AI trader's search for candidates (the scanner) has rated the symbol. */
export function ScannerMark({ t, symbol }: { t: Lookup; symbol: string }) {
  const scanner = KiTerminalStore((state) => state.stand.scanner);
  const hasFailed = KiTerminalStore((state) => state.ladeFehler);
  const candidate = scanner?.kandidaten.find((entry) => entry.symbol === symbol.toUpperCase());
  if (!scanner?.slot || scanner.modus === "aus" || !candidate) return null;
  const text = scannerText(t, scanner, candidate, hasFailed);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: with the focus, the tooltip can be read without a mouse
    <span tabIndex={0} role="note" aria-label={text} data-tooltip={text}>
      <Badge tone={hasFailed ? "warning" : "info"}>{hasFailed ? "Scan !" : "Scan"}</Badge>
    </span>
  );
}

const scannerText = (
  t: Lookup,
  { slot, modus }: KiScanner,
  { paar, score, klasse, handelbar }: KiCandidate,
  failed: boolean,
) =>
  [
    t("watchlist.scanHint", { pair: paar ?? "—", score, slot }),
    t(`watchlist.scanClass.${klasse}`),
    t(`watchlist.scanMode.${modus}`),
    !handelbar && t("watchlist.scanBlocked"),
    failed && t("watchlist.scanStale"),
  ]
    .filter(Boolean)
    .join("\n");
