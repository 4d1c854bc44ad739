import { useMemo } from "react";
import { showInChart } from "../../chart/open-charts";
import { useT } from "../../texts";
import { Badge, Cut, FittingTable, formatGrouped } from "../../ui";
import styles from "./AiTraderPositions.module.css";
import { AiProfit, aiPositionColumns, SPARED } from "./ai-position-columns";
import { kiUnrealizedPnl } from "./ki-positions";
import { KiTerminalStore } from "./ki-terminal-store";

/** What the server's AI trader holds on its own account. It is only shown: the AI looks after its positions itself. */
export function AiTraderPositions() {
  const t = useT();
  const stand = KiTerminalStore((state) => state.stand);
  const isOld = KiTerminalStore((state) => state.ladeFehler);
  const { aktiv, konto, equity, positionen, kurse, quellen, letzteEntscheidung } = stand;
  const columns = useMemo(() => {
    // After a failed poll every price is older than one that still counts.
    const current = isOld ? {} : kurse;
    return aiPositionColumns({ t, kurse: current, quellen, onOpenChart: showInChart });
  }, [t, kurse, quellen, isOld]);
  if (!aktiv || !konto) return null;
  const total = positionen.reduce(
    (sum, position) => sum + (kiUnrealizedPnl(position, kurse[position.symbol]?.kurs) ?? 0),
    0,
  );
  const title = t("positions.kiTitle", { modus: t(konto.modus === "live" ? "positions.kiLive" : "positions.kiPaper") });
  return (
    <section className={styles.section} aria-label={title}>
      <header className={styles.heading}>
        <Badge tone="accent">{t("positions.kiTag")}</Badge>
        <Cut>{title}</Cut>
        <span className={styles.figures}>
          · {t("positions.kiEquity")} {formatGrouped(equity, 2)}
          {positionen.length > 0 && (
            <>
              {" "}
              · <AiProfit value={total} />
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
          spared={SPARED}
          rows={positionen}
          rowKey={({ id }) => id}
          rowClass={() => (isOld ? styles.old : undefined)}
        />
      )}
    </section>
  );
}
