import { Check, X } from "lucide-react";
import { useState } from "react";
import type { PriceLine } from "../../chart/price-line";
import { faultText } from "../../state/number-fault";
import { useT } from "../../texts";
import { IconButton, NumberField, type Typed, typedText } from "../../ui";
import styles from "./WaitingLevels.module.css";

/** Levels in words, for where there are no prices to draw them at: they are moved by a typed price, and taken away. */
export function WaitingLevels({ levels }: { levels: readonly PriceLine[] }) {
  if (levels.length === 0) return null;
  return (
    <ul className={styles.levels}>
      {levels.map((level) => (
        <Level key={level.id} level={level} />
      ))}
    </ul>
  );
}

function Level({ level }: { level: PriceLine }) {
  const t = useT();
  const { label, price, draggable, onDrag, onDragEnd = onDrag, onRemove, removeTitle } = level;
  const [typed, setTyped] = useState<Typed | null>(null);
  const wanted = typed?.is === "number" ? typed.value : 0;
  const isOther = wanted > 0 && wanted !== price;
  const move = () => {
    if (!isOther) return;
    onDragEnd?.(wanted);
    setTyped(null);
  };
  return (
    <li className={styles.level} data-waiting-level={level.id}>
      <span className={styles.label}>{label}</span>
      {draggable && onDragEnd && (
        <>
          <NumberField
            label={t("chartOrder.neuerPreis")}
            hideLabel
            min={0}
            near={price}
            className={styles.price}
            value={typed === null ? price : typedText(typed)}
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
      {onRemove && (
        <IconButton size="small" icon={<X />} label={removeTitle ?? t("common.delete")} onClick={onRemove} />
      )}
      {typed?.is === "fault" && (
        <span className={styles.fault} role="alert">
          {faultText(typed.why)}
        </span>
      )}
    </li>
  );
}
