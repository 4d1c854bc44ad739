import { X } from "lucide-react";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { useNow } from "../../../state/use-now";
import { type Lookup, useT } from "../../../texts";
import { Button, IconButton } from "../../../ui";
import { formatCryptoPrice } from "../figures";
import { ConfirmedButton } from "./ConfirmedButton";
import { dismissEnd, isUnknownEnd, leaveAtOnce, makerRunKey, RunsStore, stopRun } from "./maker-runs";
import styles from "./RunLines.module.css";
import { failureText } from "./run-errors";
import type { MakerRunOutcome, MakerRunProgress } from "./run-types";

/** The maker runs that close the position, wherever they were started, and then what became of them. */
export function RunLines({ exchange, position }: { exchange: string; position: CryptoPosition }) {
  const t = useT();
  const { runs } = RunsStore();
  const key = makerRunKey(exchange, position.symbol, position.holdSide);
  return Object.entries(runs).map(([id, run]) => {
    const { progress, outcome, isRead } = run;
    if (run.key !== key || (progress ?? outcome)?.aktion !== "close") return null;
    if (progress) return <Running key={id} id={id} runKey={key} progress={progress} />;
    if (!outcome || isRead || !isAbout(outcome, position)) return null;
    return (
      <div key={id} className={styles.line}>
        <span>
          {outcomeText(t, outcome)} {outcome.orderOffen && !isUnknownEnd(outcome) && t("maker.stOrderOffen")}
        </span>
        <IconButton size="small" label={t("makerLauf.quittieren")} icon={<X />} onClick={() => dismissEnd(id)} />
      </div>
    );
  });
}

/** An earlier position of the same side may be the one whose close has ended so. */
const isAbout = ({ cTime }: MakerRunOutcome, position: CryptoPosition): boolean =>
  cTime == null || String(cTime) === String(position.cTime);

function Running({ id, runKey, progress }: { id: string; runKey: string; progress: MakerRunProgress }) {
  const t = useT();
  const { orderPreis, schritte: n, startMs, restMenge: menge } = progress;
  const sek = Math.max(0, Math.round((useNow() - startMs) / 1000));
  return (
    <div className={styles.line}>
      <span>{t("maker.stLaeuft", { preis: formatCryptoPrice(orderPreis), n, sek })}</span>
      <ConfirmedButton
        label={t("makerLauf.sofortWaehrend")}
        hint={t("makerLauf.sofortWaehrendHint")}
        question={t("makerLauf.sofortWaehrendFrage", { menge })}
        onConfirm={() => leaveAtOnce(runKey)}
      />
      <Button size="small" onClick={() => stopRun(id)}>
        {t("maker.abbrechen")}
      </Button>
    </div>
  );
}

function outcomeText(t: Lookup, { art, grund, schritte, gefuellt, rest, text }: MakerRunOutcome): string {
  if (art === "gefuellt") return t("maker.stGefuellt", { n: schritte });
  if (art === "teilgefuellt") return t("maker.stTeilgefuellt", { gefuellt, rest });
  return art === "fehler" && text ? failureText(t, text) : t(`maker.stEnde.${grund}`);
}
