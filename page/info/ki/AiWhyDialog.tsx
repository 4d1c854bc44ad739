import { type ReactNode, useEffect } from "react";
import { useT } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { Badge, classes, Dialog } from "../../ui";
import styles from "./AiWhyDialog.module.css";
import { KiTerminalStore } from "./ki-terminal-store";
import type { KiPosition } from "./ki-types";
import { KiWarumStore } from "./ki-warum-store";
import { aiWhyFigureRows, aiWhyRuleRows, recentDecisionsForSymbol, type WhyRow } from "./why-rows";

/** Shows why the AI trader opened the position whose id is in `KiWarumStore`. */
export function AiWhyDialog() {
  const openId = KiWarumStore((state) => state.offenId);
  const position = KiTerminalStore(({ stand }) => stand.positionen.find(({ id }) => id === openId));
  const isGone = openId !== null && !position;
  useEffect(() => {
    if (isGone) KiWarumStore.getState().schliesse();
  }, [isGone]);
  return position ? <Reasons position={position} /> : null;
}

function Reasons({ position }: { position: KiPosition }) {
  const t = useT();
  const modus = KiTerminalStore(({ stand }) => position.modus ?? stand.konto?.modus);
  const entscheidungen = KiTerminalStore(({ stand }) => stand.entscheidungen);
  const { symbol, richtung, warum, begruendung, eroeffnetIso } = position;
  const decisions = recentDecisionsForSymbol(entscheidungen, symbol);
  const { lage } = warum ?? {};
  const note = warum?.kennzahlen?.marktHinweis;
  return (
    <Dialog
      open
      onClose={KiWarumStore.getState().schliesse}
      dismiss="anywhere"
      closeLabel={t("common.close")}
      icon={<Badge tone="accent">{t("positions.kiTag")}</Badge>}
      title={t("kiWarum.titel", {
        modus: t(modus === "live" ? "positions.kiLive" : "positions.kiPaper"),
        seite: richtung === "long" ? "Long" : "Short",
        symbol,
      })}
      subtitle={t("kiWarum.entschieden", {
        zeit: formatShortDateTime(warum?.zeitIso ?? eroeffnetIso),
        slot: warum?.slot ?? "—",
      })}
    >
      <div className={styles.content}>
        <Part title={t("kiWarum.begruendung")}>
          {warum?.begruendung || begruendung || t("kiWarum.keineBegruendung")}
        </Part>
        {(lage || note) && (
          <Part title={t("kiWarum.lage")}>
            {lage && <div>{lage}</div>}
            {note && <div className={styles.note}>{note}</div>}
          </Part>
        )}
        <div className={styles.tables}>
          <Part title={t("kiWarum.kennzahlen")}>
            <Rows rows={aiWhyFigureRows(t, warum, position)} />
          </Part>
          <Part title={t("kiWarum.regeln")}>
            <Rows rows={aiWhyRuleRows(t, warum)} />
          </Part>
        </div>
        {decisions.length > 0 && (
          <Part title={t("kiWarum.verlauf", { symbol })}>
            <ol className={styles.decisions}>
              {decisions.map(({ zeitIso, aktion, richtung: side, vertrauen, begruendung: reason }, at) => (
                <li key={at}>
                  <time>{formatShortDateTime(zeitIso)}</time>{" "}
                  <b className={classes(aktion === "halten" && styles.held)}>
                    {[aktion, side].filter(Boolean).join(" ")}
                  </b>
                  {vertrauen != null && ` · ${vertrauen} %`}
                  <div>{reason}</div>
                </li>
              ))}
            </ol>
          </Part>
        )}
        <p className={styles.note}>{t("kiWarum.hinweis")}</p>
      </div>
    </Dialog>
  );
}

const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h3 className={styles.title}>{title}</h3>
    {children}
  </section>
);

const Rows = ({ rows }: { rows: readonly WhyRow[] }) => (
  <dl className={styles.rows}>
    {rows.map(([label, value]) => (
      <div key={label}>
        <dt>{label}</dt>
        <dd>{value}</dd>
      </div>
    ))}
  </dl>
);
