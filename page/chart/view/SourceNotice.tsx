import { ChartNoAxesCombined } from "lucide-react";
import type { ReactNode } from "react";
import { sendEvent } from "../../state/window-events";
import { useT } from "../../texts";
import { Button, EmptyState } from "../../ui";
import type { ChartPanelModel } from "../contract";
import { ChartNotice } from "./ChartNotice";
import styles from "./SourceNotice.module.css";

type Chart = Pick<ChartPanelModel, "hasBroker" | "lacksSource" | "hasRealCandles">;

/** Says over the chart why it shows no prices. */
export function SourceNotice({ chart: { hasBroker, lacksSource, hasRealCandles } }: { chart: Chart }) {
  const t = useT();
  if (!hasBroker)
    return (
      <Cover>
        <EmptyState
          icon={<ChartNoAxesCombined />}
          title={t("chart.noBrokerTitle")}
          hint={t("chart.noBrokerHint")}
          action={
            <Button variant="primary" onClick={() => sendEvent("brantel:open-connect")}>
              {t("chart.noBrokerButton")}
            </Button>
          }
        />
      </Cover>
    );
  if (lacksSource)
    return (
      <Cover>
        <EmptyState title={t("chart.noMatchingSourceTitle")} hint={t("chart.noMatchingSourceHint")} />
      </Cover>
    );
  return hasRealCandles ? null : <ChartNotice tone="warning">⚠ {t("chart.waitingForSource")}</ChartNotice>;
}

const Cover = ({ children }: { children: ReactNode }) => <div className={styles.cover}>{children}</div>;
