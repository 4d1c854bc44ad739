import { Check, X } from "lucide-react";
import { useEffect, useState } from "react";
import type { PriceLine } from "../../chart/price-line";
import { steadyPart } from "../../chart/price-lines/texts";
import { useArmedRemove } from "../../chart/price-lines/use-armed-remove";
import { faultText } from "../../state/number-fault";
import { useT } from "../../texts";
import { ASKS, Button, Covered, IconButton, NumberField, plainNumber, type Typed, typedText } from "../../ui";
import { isFarStop } from "../far-stop";
import styles from "./WaitingLevels.module.css";

interface WaitingLevelsProps {
  levels: readonly PriceLine[];
  /** The market price. Undefined or 0 if it is unknown. */
  market?: number | undefined;
  /** Called with true when the user has typed another price and not yet sent it, and with false otherwise. */
  onTyping?: (isTyping: boolean) => void;
}

/** Lists orders and stops so that the user can change or delete them. Used where no lines can be drawn on a chart. */
export function WaitingLevels({ levels, market, onTyping }: WaitingLevelsProps) {
  /** The typed prices that aren't sent yet, by the `keyOf` their order or stop. */
  const [typed, setTyped] = useState<Readonly<Record<string, Typed | null>>>({});
  const isTyping = levels.some((level) => level.draggable && isUnsent(typed[keyOf(level)], level.price));
  useEffect(() => {
    onTyping?.(isTyping);
    return () => onTyping?.(false);
  }, [isTyping, onTyping]);
  const { armed, remove } = useArmedRemove((id) => levels.find((level) => level.id === id));
  if (levels.length === 0) return null;
  return (
    <ul className={styles.levels}>
      {levels.map((level) => (
        <Level
          key={level.id}
          level={level}
          market={market}
          typed={typed[keyOf(level)] ?? null}
          onType={(next) => setTyped((last) => ({ ...last, [keyOf(level)]: next }))}
          isArmed={armed === level.id}
          onRemove={remove}
        />
      ))}
    </ul>
  );
}

/** All orders that the user prepares have the same id. Only the price tells a new one from the one before. */
const keyOf = ({ id, price }: PriceLine): string => `${id} ${price}`;

/** Returns the typed price if it is valid and differs from the current price. */
const newPrice = (typed: Typed | null | undefined, price: number): number | null =>
  typed?.is === "number" && typed.value > 0 && typed.value !== price ? typed.value : null;

/** Returns true if the user has typed another price, or a text that isn't a price, and not yet sent it. */
const isUnsent = (typed: Typed | null | undefined, price: number): boolean =>
  typed?.is === "fault" || newPrice(typed, price) !== null;

/** Returns true for a stop, and for an order that closes a position when the price reaches its trigger. */
export const isStop = ({ kind, source }: PriceLine): boolean =>
  kind === "sl" || (kind === "close" && source === "plan");

interface LevelProps extends Pick<WaitingLevelsProps, "market"> {
  level: PriceLine;
  typed: Typed | null;
  onType(typed: Typed | null): void;
  /** True if the next press on the delete button deletes the order or stop. */
  isArmed: boolean;
  onRemove(id: string): void;
}

function Level({ level, market, typed, onType, isArmed, onRemove }: LevelProps) {
  const t = useT();
  const { id, label = "", price, draggable, onDrag, onDragEnd = onDrag, removeTitle = t("common.delete") } = level;
  const isFar = isStop(level) && typed?.is === "number" && isFarStop(typed.value, market);
  const why = typed?.is === "fault" ? faultText(typed.why) : isFar ? t("trade.feedbackSlTooFar") : undefined;
  const wanted = isFar ? null : newPrice(typed, price);
  // While the user has typed a price that isn't sent yet, the delete button only removes that price. The button that
  // sends the price is next to it, so a user who misses that button and presses again would delete the stop.
  const undoes = !isArmed && draggable && isUnsent(typed, price);
  const move = () => {
    if (wanted === null) return;
    onDragEnd?.(wanted);
    onType(null);
  };
  return (
    <li className={styles.level} data-waiting-level={id}>
      <Covered by={why} className={styles.label}>
        <span>{label}</span>
      </Covered>
      {draggable && onDragEnd && (
        <>
          <NumberField
            label={t("chartOrder.neuerPreis")}
            hideLabel
            min={0}
            near={market || price}
            error={why}
            className={styles.price}
            value={typed === null ? plainNumber(price) : typedText(typed)}
            onChange={onType}
            onKeyDown={({ key }) => key === "Enter" && move()}
          />
          <IconButton
            size="small"
            icon={<Check />}
            label={t("chartOrder.preisAendern")}
            disabled={wanted === null}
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
            title={undoes ? t("menu.editUndo") : removeTitle}
            aria-label={
              isArmed ? t("chart.deleteConfirm") : `${undoes ? t("menu.editUndo") : removeTitle}: ${steadyPart(label)}`
            }
            onClick={() => (undoes ? onType(null) : onRemove(id))}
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
