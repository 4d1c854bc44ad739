import { wholeSumOf } from "../../state/partial-list";
import type { CryptoPosition, CryptoPositionsReply } from "../../state/server/crypto-types";
import { useT } from "../../texts";
import { formatMoney, formatProfit } from "../../ui/format";
import { netRealizedPnl } from "../crypto/figures";
import { marginModeOf } from "../crypto/liquidation/planned-liquidation";
import styles from "./Section.module.css";

const MODES = { crossed: "Cross", isolated: "Isolated" } as const;

interface Props {
  konto: NonNullable<CryptoPositionsReply["konto"]>;
  /** Undefined if some of the positions are unknown. */
  positions: readonly CryptoPosition[] | undefined;
}

/** Shows the money in the futures account, and the profits and costs of its open positions so far. */
export function AccountLine({ konto, positions }: Props) {
  const t = useT();
  const { guthabenUsdt, equityUsdt, unrealizedPL, maxOpenUsdt } = konto;
  const mode = marginModeOf(konto.marginMode);
  // Without open positions, "net +0.00" would look like the day's result, just after a loss was closed.
  const sum = (pick: (position: CryptoPosition) => unknown) =>
    positions?.length ? wholeSumOf({ rows: positions, missing: [] }, pick) : null;
  const figures: [name: string, value: string, hasHint?: boolean][] = [
    ["Guthaben", formatMoney(guthabenUsdt), true],
    ["Eigenkapital", formatMoney(equityUsdt)],
    ["Unrealisiert", formatProfit(unrealizedPL)],
    ["Verfuegbar", formatMoney(maxOpenUsdt)],
    ["Realisiert", formatProfit(sum(({ achievedProfits }) => achievedProfits)), true],
    ["Gebuehren", formatMoney(sum(({ deductedFee }) => deductedFee)), true],
    ["Funding", formatProfit(sum(({ totalFee }) => totalFee)), true],
    ["Netto", formatProfit(sum(netRealizedPnl)), true],
  ];
  return (
    <dl className={styles.figures}>
      {figures.map(([name, value, hasHint]) => (
        <div key={name} data-tooltip={hasHint && t(`positions.konto${name}Hint`)}>
          <dt>{t(`positions.konto${name}`)}</dt>
          <dd>{value}</dd>
        </div>
      ))}
      <div>{["USDT", mode && MODES[mode]].filter(Boolean).join(" · ")}</div>
    </dl>
  );
}
