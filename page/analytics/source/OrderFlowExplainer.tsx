import { ChevronDown, Info } from "lucide-react";
import { useState } from "react";
import { useT } from "../../texts";
import { Dot, IconButton, type Tone } from "../../ui";
import styles from "./OrderFlow.module.css";

/** A statement that a fixed rule derives from the live data, for example that the buyers are stronger. */
export interface OrderFlowInsight {
  tone: "buyers" | "sellers" | "info" | "neutral";
  text: string;
}

const TONES: Readonly<Record<OrderFlowInsight["tone"], Tone>> = {
  buyers: "up",
  sellers: "down",
  info: "accent",
  neutral: "neutral",
};

interface Props {
  panelKind: "dom" | "footprint" | "liquidityHeatmap" | "liquidation";
  insights?: readonly OrderFlowInsight[];
}

/**
 * Explains what a panel shows. While closed, it is a button in the panel's lower right corner. While open, it is a
 * section at the bottom of the panel. The parent element must be a positioned flex column.
 */
export function OrderFlowExplainer({ panelKind, insights = [] }: Props) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  const title = t("ofexplain.title");
  const hasReading = insights.length > 0;
  if (!isOpen)
    return (
      <div className={styles.corner}>
        {hasReading && <Dot tone="accent" label={t("ofexplain.liveReading")} />}
        <IconButton
          variant="default"
          label={title}
          icon={<Info />}
          aria-expanded={false}
          onClick={() => setOpen(true)}
        />
      </div>
    );
  return (
    <section className={styles.explainer}>
      <button type="button" className={styles.fold} aria-expanded onClick={() => setOpen(false)}>
        <Info />
        {title}
        <ChevronDown />
      </button>
      <p>{t(`ofexplain.${panelKind}.what`)}</p>
      {hasReading && (
        <>
          <h3>{t("ofexplain.liveReading")}</h3>
          <ul>
            {insights.map(({ tone, text }) => (
              <li key={text}>
                <Dot tone={TONES[tone]} />
                {text}
              </li>
            ))}
          </ul>
        </>
      )}
      <p className={styles.footer}>{t("ofexplain.footer")}</p>
    </section>
  );
}
