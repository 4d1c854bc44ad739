import { X } from "lucide-react";
import { type CSSProperties, memo, type PointerEvent, useCallback } from "react";
import { useT } from "../../texts";
import { ASKS, classes, MONEY } from "../../ui";
import type { PriceLine } from "../price-line";
import { isPlanned, priceLineColor } from "./look";
import styles from "./PriceLines.module.css";
import { steadyPart } from "./texts";

/** The actions of all pills. They take ids, because a line's object is replaced whenever one of its values changes. */
export interface PillActions {
  mount(id: string, element: HTMLElement): () => void;
  press(id: string, event: PointerEvent<HTMLElement>): void;
  move(event: PointerEvent<HTMLElement>): void;
  release(event: PointerEvent<HTMLElement>): void;
  /** Called when the system cancels the pointer, or when the pill loses the pointer capture. */
  lose(event: PointerEvent<HTMLElement>): void;
  remove(id: string): void;
  click(id: string): void;
}

interface Props {
  line: PriceLine;
  text: string;
  /** True if the next click on the remove button removes the line. */
  armed: boolean;
  hands: PillActions;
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
      {line.onRemove && <RemoveButton line={line} text={text} armed={armed} onClick={() => hands.remove(id)} />}
    </div>
  );
}, isSamePill);

interface RemoveButtonProps extends Pick<Props, "line" | "text" | "armed"> {
  onClick: () => void;
}

function RemoveButton({ line, text, armed, onClick }: RemoveButtonProps) {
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
      aria-label={armed ? question : `${title}: ${[steadyPart(text), line.account].filter(Boolean).join(" · ")}`}
      data-tooltip={title}
      {...(armed && ASKS)}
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

/** Returns true if the pill needn't be rendered again. The price doesn't matter, because it only moves the pill. */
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
