import { useMemo } from "react";
import { showInChart } from "../../chart/open-charts";
import { Missing } from "../../controls/Missing";
import { sumOf } from "../../state/partial-list";
import { useT } from "../../texts";
import { Badge, Cut, FittingTable, formatMoney } from "../../ui";
import styles from "./AiTraderPositions.module.css";
import { AiProfit, aiPositionColumns, currentProfit, HIDDEN_FIRST } from "./ai-position-columns";
import { KiTerminalStore } from "./ki-terminal-store";
import type { KiPosition } from "./ki-types";

const NO_PRICES = {};
const nameOf = ({ symbol }: KiPosition) => symbol;

/** Shows the positions of the server's AI trader, which has its own account. The user can't change these positions. */
export function AiTraderPositions() {
  const t = useT();
  const stand = KiTerminalStore((state) => state.stand);
  const isOld = KiTerminalStore((state) => state.ladeFehler);
  const { aktiv, konto, equity, positionen, kurse, quellen, letzteEntscheidung } = stand;
  // If the last refresh failed, use no prices, because they may be outdated.
  const current = isOld ? NO_PRICES : kurse;
  const columns = useMemo(
    () => aiPositionColumns({ t, kurse: current, quellen, onOpenChart: showInChart }),
    [t, current, quellen],
  );
  if (!aktiv || !konto) return null;
  const told = { rows: positionen, missing: [] };
  const { sum, missing } = sumOf(told, (position) => currentProfit(current, position), nameOf);
  const title = t("positions.kiTitle", { modus: t(konto.modus === "live" ? "positions.kiLive" : "positions.kiPaper") });
  return (
    <section className={styles.section} aria-label={title}>
      <header className={styles.heading}>
        <Badge tone="accent">{t("positions.kiTag")}</Badge>
        <Cut>{title}</Cut>
        <span className={styles.figures}>
          · {t("positions.kiEquity")} {formatMoney(equity)}
          {positionen.length > 0 && (
            <>
              {" "}
              · <AiProfit value={sum} />
              {sum !== null && <Missing names={missing} />}
            </>
          )}
        </span>
        {isOld && <span className={styles.stale}>{t("positions.kiStale")}</span>}
        <span className={styles.readOnly} data-tooltip={t("positions.kiReadOnlyHint")}>
          {t("positions.kiReadOnly")}
        </span>
      </header>
      {positionen.length === 0 ? (
        <p className={styles.empty}>
          {t("positions.kiEmpty")}
          {letzteEntscheidung?.lage && ` — ${letzteEntscheidung.lage}`}
        </p>
      ) : (
        <FittingTable
          isInFlow
          label={title}
          className={styles.table}
          columns={columns}
          hiddenFirst={HIDDEN_FIRST}
          rows={positionen}
          rowKey={({ id }) => id}
          rowClass={() => (isOld ? styles.old : undefined)}
        />
      )}
    </section>
  );
}
