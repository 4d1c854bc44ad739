import { Hourglass, Star, Unplug } from "lucide-react";
import { marketDigits } from "../feeds/use-known-accounts";
import { useAccountName } from "../state/accounts/account-name";
import { useToday } from "../state/use-now";
import { clockStampOf } from "../state/when";
import { FavoritesStore } from "../state/workspace/favorites-store";
import type { Lookup } from "../texts";
import { formatClockTime } from "../texts/times";
import { Badge, type Column, Cut, classes, formatPrice, formatProfit, IconButton } from "../ui";
import { AiMark, ScannerMark } from "./AiMarks";
import type { FigureBook } from "./figure-book";
import { dayChange, isLive, type QuoteSource } from "./row-figures";
import styles from "./Watchlist.module.css";
import type { WatchRow } from "./watch-rows";

export interface ColumnOptions {
  t: Lookup;
  book: FigureBook;
  /**
   * True in a narrow list. The text is smaller then, and the rows don't name the account or exchange of their prices.
   */
  isCompact: boolean;
  /** The minimum width of a button, in pixels at normal text size. */
  press: number;
  remove: (symbol: string) => void;
}

export function watchlistColumns({ t, book, isCompact, press, remove }: ColumnOptions): Column<WatchRow>[] {
  const price = (id: "bid" | "ask"): Column<WatchRow> => ({
    id,
    header: t(`watchlist.${id}`),
    align: "right",
    width: isCompact ? 72 : 86,
    fixed: true,
    cell: (row) => <Price t={t} row={row} side={id} book={book} />,
  });
  return [
    {
      id: "symbol",
      header: t("watchlist.symbol"),
      width: isCompact ? 72 : 150,
      sortBy: ({ symbol }) => symbol,
      cell: (row) => <SymbolCell t={t} row={row} book={book} isCompact={isCompact} />,
    },
    price("bid"),
    price("ask"),
    {
      id: "change",
      header: t("watchlist.change"),
      align: "right",
      width: isCompact ? 51 : 62,
      fixed: true,
      sortBy: ({ symbol }) => dayChange(book.of(symbol)),
      cell: ({ symbol }) => <Change symbol={symbol} book={book} />,
    },
    {
      id: "favourite",
      header: "",
      align: "center",
      width: press,
      fixed: true,
      cell: ({ symbol, isAiOnly }) => <FavouriteButton t={t} symbol={symbol} isAiOnly={isAiOnly} remove={remove} />,
    },
  ];
}

/**
 * The cells get `t` from the columns. If each of hundreds of cells subscribed to the language itself, scrolling would
 * be slow.
 */
interface CellProps {
  t: Lookup;
  symbol: string;
  book: FigureBook;
}

interface SymbolCellProps extends Omit<CellProps, "symbol"> {
  row: WatchRow;
  isCompact: boolean;
}

function SymbolCell({ t, row, book, isCompact }: SymbolCellProps) {
  const nameOf = useAccountName();
  const { symbol, account } = row;
  const broker = account && nameOf({ id: account.connectionId, broker: account.broker || "Broker" });
  return (
    <span className={styles.symbol} data-symbol={symbol} data-tooltip={isCompact ? broker : undefined}>
      <b>{symbol}</b>
      <AiMark t={t} row={row} book={book} />
      <ScannerMark t={t} symbol={symbol} />
      <SourceMark t={t} symbol={symbol} book={book} broker={broker} isCompact={isCompact} />
    </span>
  );
}

const MARKET_SOURCE_NAMES: Readonly<Partial<Record<QuoteSource, string>>> = {
  binance: "Binance",
  oanda: "OANDA",
  bitget: "Bitget",
};

interface SourceMarkProps extends CellProps {
  broker: string | null;
  isCompact: boolean;
}

function SourceMark({ t, symbol, book, broker, isCompact }: SourceMarkProps) {
  const { source } = book.useFigures(symbol);
  if (source === "none")
    return isCompact ? (
      <span
        className={styles.source}
        role="img"
        aria-label={t("watchlist.noLiveTag")}
        data-tooltip={t("watchlist.noLiveHint")}
      >
        <Unplug />
      </span>
    ) : (
      <Badge title={t("watchlist.noLiveHint")}>{t("watchlist.noLiveTag")}</Badge>
    );
  if (isCompact) return null;
  const src = MARKET_SOURCE_NAMES[source];
  if (!src) return broker && <Cut className={styles.source}>{broker}</Cut>;
  return (
    <span className={styles.source} data-tooltip={t("watchlist.marketSourceHint", { src })}>
      {src}
    </span>
  );
}

function Price({
  t,
  row: { symbol, account },
  side,
  book,
}: Omit<SymbolCellProps, "isCompact"> & { side: "bid" | "ask" }) {
  const figures = book.useFigures(symbol);
  const today = useToday();
  if (!isLive(figures)) return <span className={styles.none}>—</span>;
  const text = formatPrice(figures[side], marketDigits(symbol, figures.bid, account));
  if (!figures.isOld && !figures.rests) return text;
  const time = formatClockTime(clockStampOf(figures.at), today);
  return (
    <span
      className={styles.old}
      data-tooltip={figures.rests ? t("watchlist.closedHint") : t("watchlist.staleHint", { time })}
    >
      {text}
      {side === "bid" && <Hourglass />}
    </span>
  );
}

function Change({ symbol, book }: Omit<CellProps, "t">) {
  const figures = book.useFigures(symbol);
  const change = dayChange(figures);
  if (change === null) return <span className={styles.none}>—</span>;
  // Choose the colour by the text, because a tiny loss is rounded to "+0.00".
  const text = formatProfit(change);
  const tone = figures.isOld || figures.rests ? styles.old : text.startsWith("+") ? styles.up : styles.down;
  return <span className={tone}>{text}%</span>;
}

interface FavouriteButtonProps {
  t: Lookup;
  symbol: string;
  isAiOnly: boolean;
  remove: (symbol: string) => void;
}

function FavouriteButton({ t, symbol, isAiOnly, remove }: FavouriteButtonProps) {
  return (
    <IconButton
      size="small"
      tabIndex={-1}
      label={t(isAiOnly ? "watchlist.kiMakeFavorite" : "watchlist.removeFavorite")}
      icon={<Star className={classes(!isAiOnly && styles.starred)} />}
      onClick={() => (isAiOnly ? FavoritesStore.getState().add(symbol) : remove(symbol))}
    />
  );
}
