import { marketDigits } from "../../feeds/use-known-accounts";
import type { Lookup } from "../../texts";
import { Badge, Button, type Column, Cut, classes, formatPrice, gainClass } from "../../ui";
import styles from "./AiTraderPositions.module.css";
import { formatSignedUsd, kiUnrealizedPnl } from "./ki-positions";
import type { KiPosition, KiTerminalStand } from "./ki-types";
import { KiWarumStore } from "./ki-warum-store";

/** The columns in the order in which they are hidden in a narrow panel. */
export const HIDDEN_FIRST = ["grund", "tp", "sl", "entry", "current", "menge", "side"];

const REASON_LENGTH = 60;
/** The maximum age of a price that is shown as the current price. */
const CURRENT_SECONDS = 30;

interface ColumnOptions extends Pick<KiTerminalStand, "kurse" | "quellen"> {
  t: Lookup;
  onOpenChart: (symbol: string) => void;
}

function currentPrice(kurse: KiTerminalStand["kurse"], { symbol }: KiPosition): number | null {
  const { kurs, alterSek } = kurse[symbol] ?? {};
  return alterSek != null && alterSek <= CURRENT_SECONDS ? (kurs ?? null) : null;
}

/** Returns null if the profit isn't known, for example because there is no current price. */
export const currentProfit = (kurse: KiTerminalStand["kurse"], position: KiPosition): number | null =>
  kiUnrealizedPnl(position, currentPrice(kurse, position));

export function aiPositionColumns({ t, kurse, quellen, onOpenChart }: ColumnOptions): Column<KiPosition>[] {
  const level = (id: "sl" | "tp", label: string): Column<KiPosition> => ({
    id,
    header: label,
    align: "right",
    width: 156,
    cell: (position) => {
      const result = kiUnrealizedPnl(position, position[id]);
      return (
        <Cut>
          <span data-tooltip={`${label} ${formatSignedUsd(result)}`}>
            {priceText(position, position[id])}
            {result !== null && <span className={styles.result}> ({formatSignedUsd(result)})</span>}
          </span>
        </Cut>
      );
    },
  });
  return [
    {
      id: "symbol",
      header: t("positions.symbol"),
      // Leave room for the beginning of a warning (see `SourceMark`).
      width: Object.keys(quellen).length > 0 ? 230 : 126,
      cell: ({ symbol, datenQuelle }) => (
        <>
          <Button
            size="small"
            variant="ghost"
            className={styles.symbol}
            title={t("watchlist.openChart")}
            onClick={() => onOpenChart(symbol)}
          >
            {symbol}
          </Button>
          {datenQuelle && (
            <Badge title="Unveränderliche Daten- und Fill-Quelle dieser KI-Position">
              {datenQuelle === "terminal" ? "MT" : datenQuelle.toUpperCase()}
            </Badge>
          )}
          <SourceMark t={t} reason={quellen[symbol]?.grund} />
        </>
      ),
    },
    {
      id: "side",
      header: t("positions.side"),
      width: 48,
      cell: ({ richtung }) => (
        <span className={classes(styles.side, gainClass(richtung === "long"))}>
          {richtung === "long" ? "Long" : "Short"}
        </span>
      ),
    },
    {
      id: "menge",
      header: t("positions.volume"),
      align: "right",
      width: 64,
      cell: ({ menge }) => formatPrice(menge, 4),
    },
    {
      id: "entry",
      header: t("positions.entry"),
      align: "right",
      width: 78,
      cell: (position) => priceText(position, position.entryPreis),
    },
    {
      id: "current",
      header: t("positions.current"),
      align: "right",
      width: 78,
      cell: (position) => priceText(position, currentPrice(kurse, position)),
    },
    {
      id: "profit",
      header: t("positions.pl"),
      align: "right",
      width: 96,
      cell: (position) => <AiProfit value={currentProfit(kurse, position)} />,
    },
    level("sl", "SL"),
    level("tp", "TP"),
    {
      id: "grund",
      header: "",
      width: 200,
      cell: ({ begruendung }) => (
        <span className={styles.reason} data-tooltip={begruendung ?? undefined}>
          {shortened(begruendung ?? "")}
        </span>
      ),
    },
    {
      id: "why",
      header: "",
      align: "right",
      width: 78,
      fixed: true,
      cell: ({ id }) => (
        <Button
          size="small"
          className={styles.why}
          title={t("kiWarum.knopfHinweis")}
          onClick={() => KiWarumStore.getState().oeffne(id)}
        >
          {t("kiWarum.knopf")}
        </Button>
      ),
    },
  ];
}

const priceText = ({ symbol }: KiPosition, price: number | null | undefined) =>
  formatPrice(price, marketDigits(symbol, price));

export function AiProfit({ value }: { value: number | null }) {
  const colour = value === null ? styles.unknown : gainClass(value >= 0);
  return <b className={colour}>{formatSignedUsd(value)}</b>;
}

/** Shows a warning if the AI trader can't open new positions in the symbol before this one is closed. */
function SourceMark({ t, reason }: { t: Lookup; reason: string | undefined }) {
  const key =
    reason === "altquelle_offen" ? "kiLegacySource" : reason === "verbindung_abweichend" ? "kiLegacyConnection" : null;
  return (
    key && (
      <Badge tone="warning" title={t(`positions.${key}Hint`)}>
        {t(`positions.${key}`)}
      </Badge>
    )
  );
}

const shortened = (text: string): string => (text.length > REASON_LENGTH ? `${text.slice(0, REASON_LENGTH)}…` : text);
