import { X } from "lucide-react";
import { useT } from "../../../texts";
import { Button, formatPrice, IconButton } from "../../../ui";
import { failureText } from "../maker/run-errors";
import type { MakerRunReport } from "../maker/run-types";
import styles from "./CryptoPanel.module.css";
import type { PanelRun } from "./use-maker-run";

/** Where the maker run that was started here stands. */
export function MakerRunLine({ run, onDismiss }: { run: PanelRun; onDismiss: () => void }) {
  const t = useT();
  const { report, place, pair } = run;
  const isRunning = report.art === "laeuft";
  const word = place === "server" ? "Server" : "Terminal";
  return (
    <div className={styles.box} role="status">
      <span>
        {pair}: {textOf(report, run.digits, t)}
        {"orderOffen" in report && report.orderOffen && ` ${t("maker.stOrderOffen")}`}
      </span>
      <div className={styles.line}>
        <span className={styles.note} data-tooltip={t(`maker.ort${word}Hint`)}>
          {isRunning && place && t(`maker.ort${word}`)}
        </span>
        {isRunning ? (
          <Button size="small" onClick={run.stop}>
            {t("maker.abbrechen")}
          </Button>
        ) : (
          <IconButton size="small" label={t("common.close")} icon={<X />} onClick={onDismiss} />
        )}
      </div>
    </div>
  );
}

function textOf(report: MakerRunReport, digits: number, t: ReturnType<typeof useT>): string {
  switch (report.art) {
    case "laeuft": {
      const { orderPreis, anpassungen: n, seitMs } = report;
      return t("maker.stLaeuft", { preis: formatPrice(orderPreis, digits), n, sek: Math.round(seitMs / 1000) });
    }
    case "gefuellt":
      return t("maker.stGefuellt", { n: report.anpassungen });
    case "teilgefuellt":
      return t("maker.stTeilgefuellt", { gefuellt: report.gefuellt, rest: report.rest });
    case "fehler":
      return failureText(t, report.text);
    case "beendet":
      return t(`maker.stEnde.${report.grund}`);
  }
}
