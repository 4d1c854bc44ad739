import type { Lookup } from "../../texts";
import { formatDateTime } from "../../texts/times";
import { type Column, Cut, classes, formatLots, gainClass, profitWidth } from "../../ui";
import { formatProfit } from "../../ui/format";
import { formatOrderPrice } from "../pending/pending-formats";
import { type BookedDeal, netOf } from "./deals";
import styles from "./HistoryPanel.module.css";

/** The columns that a narrow panel leaves out, in this order. */
export const HIDDEN_FIRST = ["price", "volume", "side"];

const ENTRY_KEYS: Readonly<Record<number, string>> = { 0: "history.entryIn", 1: "history.entryOut" };

export const dealColumns = (
  t: Lookup,
  connectionId: string | null,
  deals: readonly BookedDeal[],
): Column<BookedDeal>[] => [
  {
    id: "time",
    header: t("history.time"),
    width: 104,
    cell: ({ time }) => (time ? formatDateTime(time * 1000) : "—"),
    sortBy: ({ time }) => time,
  },
  {
    id: "symbol",
    header: t("positions.symbol"),
    width: 70,
    cell: ({ symbol }) => (
      <Cut>
        <b>{symbol}</b>
      </Cut>
    ),
    sortBy: ({ symbol }) => symbol,
  },
  { id: "side", header: t("positions.side"), width: 112, cell: (deal) => <Side t={t} deal={deal} /> },
  { id: "volume", header: "Vol", align: "right", width: 50, cell: ({ volume }) => formatLots(volume) },
  {
    id: "price",
    header: t("history.price"),
    align: "right",
    width: 84,
    cell: ({ symbol, price }) => formatOrderPrice(symbol, connectionId, price || null),
  },
  {
    id: "net",
    header: t("positions.pl"),
    align: "right",
    width: Math.max(80, profitWidth(deals.map(netOf))),
    cell: (deal) => <Net deal={deal} />,
    sortBy: netOf,
  },
];

function Side({ t, deal: { type, entry } }: { t: Lookup; deal: BookedDeal }) {
  const entryKey = ENTRY_KEYS[entry];
  return (
    <>
      <span className={gainClass(type === 0)}>{t(type === 0 ? "trade.sideBuy" : "trade.sideSell")}</span>
      {entryKey && <Cut className={styles.entry}>{t(entryKey)}</Cut>}
    </>
  );
}

/** Shows the profit after costs. Opening deals are greyed out, so that the results of closed positions stand out. */
function Net({ deal }: { deal: BookedDeal }) {
  const net = netOf(deal);
  return <b className={classes(gainClass(net >= 0), deal.entry === 0 && styles.opening)}>{formatProfit(net)}</b>;
}
