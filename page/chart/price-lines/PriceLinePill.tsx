import { X } from "lucide-react";
import { type CSSProperties, memo, type PointerEvent, useCallback } from "react";
import { useT } from "../../texts";
import { classes, MONEY } from "../../ui";
import type { PriceLine } from "../price-line";
import { isPlanned, priceLineColor } from "./look";
import styles from "./PriceLines.module.css";

/** What a pill does. Goes by ids, since a line is made anew whenever a figure in it changes. */
export interface PillHands {
  mount(id: string, element: HTMLElement): () => void;
  press(id: string, event: PointerEvent<HTMLElement>): void;
  move(event: PointerEvent<HTMLElement>): void;
  release(event: PointerEvent<HTMLElement>): void;
  /** The system took the pointer away. */
  lose(event: PointerEvent<HTMLElement>): void;
  remove(id: string): void;
  click(id: string): void;
}

interface Props {
  line: PriceLine;
  text: string;
  /** The next click on its remove button removes. */
  armed: boolean;
  hands: PillHands;
}

export const PriceLinePill = memo(function PriceLinePill({ line, text, armed, hands }: Props) {
  const { id, kind, source, draggable, wert } = line;
  const clickable = Boolean(line.onClick) && !draggable;
  const mount = useCallback(
    (element: HTMLElement | null) => (element ? hands.mount(id, element) : undefined),
    [hands, id],
  );
  const hint = [line.account, line.titleText || (draggable && "Ziehen zum Anpassen")].filter(Boolean).join("\n");
  const Text = clickable ? "button" : "span";
  return (
    <div
      ref={mount}
      className={classes(
        styles.pill,
        draggable && styles.draggable,
        (draggable || hint || line.onRemove || clickable) && styles.reachable,
        source === "position" && styles.position,
        isPlanned(line) && styles.planned,
        line.dim && styles.dim,
        kind === "tranche" && styles.tranche,
        kind === "entry" && line.schildOrt === "rechts" && styles.right,
      )}
      style={{ "--line": priceLineColor(line) } as CSSProperties}
      data-price-line={id}
      data-tooltip={hint || undefined}
      {...((draggable || line.onRemove) && MONEY)}
      {...(draggable && {
        onPointerDown: (event) => hands.press(id, event),
        onPointerMove: hands.move,
        onPointerUp: hands.release,
        onPointerCancel: hands.lose,
        onLostPointerCapture: hands.lose,
      })}
    >
      <Text className={styles.text} {...(clickable && { type: "button", onClick: () => hands.click(id) })}>
        {line.accountTag && (
          <>
            <span className={styles.owner}>{line.accountTag}</span>
            {" · "}
          </>
        )}
        {text}
      </Text>
      {wert && <span className={wert.positiv ? styles.gain : styles.loss}>{wert.text}</span>}
      {line.onRemove && <RemoveButton line={line} armed={armed} onClick={() => hands.remove(id)} />}
    </div>
  );
}, isSamePill);

function RemoveButton({ line, armed, onClick }: { line: PriceLine; armed: boolean; onClick: () => void }) {
  const t = useT();
  const closes = line.confirmRemove && (line.kind === "entry" || line.kind === "tranche");
  const question = [t(closes ? "chart.posCloseConfirm" : "chart.deleteConfirm"), line.account]
    .filter(Boolean)
    .join(" ");
  const title =
    line.removeTitle ?? (line.kind === "alert" ? "Alert löschen" : closes ? t("chart.posCloseTitle") : "Löschen");
  return (
    <button
      type="button"
      className={classes(styles.remove, armed && styles.armed)}
      aria-label={armed ? question : title}
      data-tooltip={title}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={onClick}
    >
      <X />
      {armed && question}
    </button>
  );
}

const COMPARED = [
  "id",
  "kind",
  "source",
  "draggable",
  "titleText",
  "removeTitle",
  "account",
  "accountTag",
  "dim",
  "schildOrt",
  "confirmRemove",
] as const;

/** The price moves the pill without drawing it again. */
function isSamePill(a: Props, b: Props): boolean {
  return (
    a.text === b.text &&
    a.armed === b.armed &&
    a.hands === b.hands &&
    COMPARED.every((field) => a.line[field] === b.line[field]) &&
    a.line.wert?.text === b.line.wert?.text &&
    !a.line.onRemove === !b.line.onRemove &&
    !a.line.onClick === !b.line.onClick
  );
}
