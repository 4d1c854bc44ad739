import { Check, X } from "lucide-react";
import { useState } from "react";
import type { PriceLine } from "../../chart/price-line";
import { steadyPart } from "../../chart/price-lines/texts";
import { useArmedRemove } from "../../chart/price-lines/use-armed-remove";
import { faultText } from "../../state/number-fault";
import { useT } from "../../texts";
import { ASKS, Button, Covered, IconButton, NumberField, plainNumber, type Typed, typedText } from "../../ui";
import styles from "./WaitingLevels.module.css";

/** Lists orders and stops so that the user can change or delete them. Used where no lines can be drawn on a chart. */
export function WaitingLevels({ levels }: { levels: readonly PriceLine[] }) {
  const { armed, remove } = useArmedRemove((id) => levels.find((level) => level.id === id));
  if (levels.length === 0) return null;
  return (
    <ul className={styles.levels}>
      {levels.map((level) => (
        <Level key={level.id} level={level} isArmed={armed === level.id} onRemove={remove} />
      ))}
    </ul>
  );
}

interface LevelProps {
  level: PriceLine;
  /** True if the next press on the delete button deletes the order or stop. */
  isArmed: boolean;
  onRemove(id: string): void;
}

function Level({ level, isArmed, onRemove }: LevelProps) {
  const t = useT();
  const { id, label = "", price, draggable, onDrag, onDragEnd = onDrag, removeTitle = t("common.delete") } = level;
  const [typed, setTyped] = useState<Typed | null>(null);
  const wanted = typed?.is === "number" ? typed.value : 0;
  const isOther = wanted > 0 && wanted !== price;
  const move = () => {
    if (!isOther) return;
    onDragEnd?.(wanted);
    setTyped(null);
  };
  return (
    <li className={styles.level} data-waiting-level={id}>
      <Covered by={typed?.is === "fault" && faultText(typed.why)} className={styles.label}>
        <span>{label}</span>
      </Covered>
      {draggable && onDragEnd && (
        <>
          <NumberField
            label={t("chartOrder.neuerPreis")}
            hideLabel
            min={0}
            near={price}
            className={styles.price}
            value={typed === null ? plainNumber(price) : typedText(typed)}
            onChange={setTyped}
            onKeyDown={({ key }) => key === "Enter" && move()}
          />
          <IconButton
            size="small"
            icon={<Check />}
            label={t("chartOrder.preisAendern")}
            disabled={!isOther}
            onClick={move}
          />
        </>
      )}
      {level.onRemove && (
        <span className={styles.remove}>
          <Button
            size="small"
            variant={isArmed ? "danger" : "ghost"}
            icon={<X />}
            title={removeTitle}
            aria-label={isArmed ? t("chart.deleteConfirm") : `${removeTitle}: ${steadyPart(label)}`}
            onClick={() => onRemove(id)}
            data-money={id}
            {...(isArmed && ASKS)}
          >
            {isArmed && t("chart.deleteConfirm")}
          </Button>
        </span>
      )}
    </li>
  );
}
