import { useState } from "react";
import { priceDigits } from "../../../state/accounts/symbols/price-digits";
import { useNow } from "../../../state/use-now";
import { steadyNow, worldTime } from "../../../state/when";
import { useT } from "../../../texts";
import { Badge, Button, formatAge, formatPrice } from "../../../ui";
import { ConfirmedButton } from "./ConfirmedButton";
import styles from "./MakerToastStack.module.css";
import { heardOfRun, leaveAtOnce, stopRun } from "./maker-runs";
import type { MakerRunProgress } from "./run-types";
import { useRunNames } from "./use-run-names";

/** An active run reports every few seconds. After this time without a report, its figures count as old. */
const OLD_AFTER_MS = 10_000;

interface RunningToastProps {
  id: string;
  runKey: string;
  progress: MakerRunProgress;
}

export function RunningToast({ id, runKey, progress }: RunningToastProps) {
  const t = useT();
  const now = worldTime(useNow());
  const [isStopping, setStopping] = useState(false);
  const names = useRunNames(runKey);
  const silentMs = steadyNow() - (heardOfRun.get(id) ?? steadyNow());
  const { aktion, ort, orderPreis, schritte, restMenge, startMs } = progress;
  const stop = () => {
    setStopping(true);
    stopRun(id);
  };
  return (
    <section className={styles.toast} data-tone="info" role="status" aria-live="off">
      <div className={styles.head}>
        <span className={styles.title}>
          {t(aktion === "close" ? "makerLauf.titelSchliessen" : "makerLauf.titelOeffnen", names)}
        </span>
        <Badge title={t(ort === "server" ? "makerLauf.ortServerHint" : "makerLauf.ortTerminalHint")}>
          {t(ort === "server" ? "makerLauf.ortServer" : "makerLauf.ortTerminal")}
        </Badge>
      </div>
      <div className={styles.facts}>
        <span>{names.account}</span>
        <span>
          {orderPreis === null
            ? t("makerLauf.orderNochNicht")
            : t("makerLauf.orderLiegt", {
                preis: formatPrice(orderPreis, priceDigits(names.symbol, null, orderPreis)),
              })}
        </span>
        <span>
          {t("makerLauf.schrittUndZeit", { n: schritte, sek: Math.max(0, Math.round((now - startMs) / 1000)) })}
          {" · "}
          {t("makerLauf.rest", { menge: restMenge })}
        </span>
      </div>
      {silentMs > OLD_AFTER_MS && (
        <div className={styles.warning}>{t("positions.lastSeen", { age: formatAge(silentMs) })}</div>
      )}
      <div className={styles.buttons}>
        {aktion === "close" && (
          <ConfirmedButton
            label={t("makerLauf.sofortWaehrend")}
            hint={t("makerLauf.sofortWaehrendHint")}
            question={t("makerLauf.sofortWaehrendFrage", { menge: restMenge })}
            disabled={isStopping}
            onConfirm={() => {
              setStopping(true);
              leaveAtOnce(runKey);
            }}
          />
        )}
        <Button size="small" busy={isStopping} onClick={stop} data-money={id}>
          {t("makerLauf.abbrechen")}
        </Button>
      </div>
    </section>
  );
}
