import { Check, X } from "lucide-react";
import { useState } from "react";
import type { PriceLine } from "../../chart/price-line";
import { useT } from "../../texts";
import { IconButton, NumberField, numberText } from "../../ui";
import { markSlip } from "../../ui/decimal";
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
  const [typed, setTyped] = useState<string | null>(null);
  const slip = typed && markSlip(typed, price);
  const isOther = Number(typed) > 0 && Number(typed) !== price && !slip;
  const move = () => {
    if (!isOther) return;
    onDragEnd?.(Number(typed));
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
            className={styles.price}
            value={typed ?? price}
            onChange={(next) => setTyped(numberText(next))}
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
      {slip && (
        <span className={styles.fault} role="alert">
          {t(`trade.sltp.${slip}`, { value: typed })}
        </span>
      )}
    </li>
  );
}
