import { ColorField, IconButton } from "../../ui";
import type { IndicatorSlot } from "../catalogue";
import styles from "./IndicatorSettings.module.css";

const LINE_WIDTH_OPTIONS = [1, 2, 3, 4] as const;

interface Props {
  slot: IndicatorSlot;
  color: string | undefined;
  width: number | undefined;
  onColor: (color: string) => void;
  onWidth: (width: number) => void;
}

/** Lets the user choose the colour and width of one line. */
export function SlotStyle({ slot, color = slot.defaultColor, width = slot.defaultWidth, onColor, onWidth }: Props) {
  return (
    <fieldset className={styles.row} aria-label={slot.label}>
      <span>{slot.label}</span>
      <ColorField
        hideLabel
        className={styles.colour}
        label={slot.label}
        value={withoutAlpha(color)}
        fallback={withoutAlpha(slot.defaultColor)}
        onChange={onColor}
      />
      {LINE_WIDTH_OPTIONS.map((option) => (
        <IconButton
          key={option}
          label={`${option}px`}
          pressed={option === width}
          icon={<span className={styles.line} style={{ height: option, background: color }} />}
          onClick={() => onWidth(option)}
        />
      ))}
    </fieldset>
  );
}

/** Converts an rgba colour to hex. The colour field supports no transparency, and would show such a colour as black. */
function withoutAlpha(color: string): string {
  const parts = /^rgba?\((\d+),\s*(\d+),\s*(\d+)/.exec(color)?.slice(1);
  return parts ? `#${parts.map((part) => Number(part).toString(16).padStart(2, "0")).join("")}` : color;
}
