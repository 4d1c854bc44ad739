import { Checkbox, formatSize } from "../../../ui";
import type { StyledDrawing } from "../drawing";
import { type Drawing, FIB_LEVELS_DEFAULT, FIB_LEVELS_SELECTABLE } from "../drawing";
import styles from "./DrawingToolbar.module.css";

interface Props {
  drawing: StyledDrawing;
  onChange: (patch: Partial<Drawing>) => void;
}

export function FibLevels({ drawing, onChange }: Props) {
  const levels = drawing.fibLevels ?? FIB_LEVELS_DEFAULT;
  const toggle = (level: number) => {
    const next = levels.includes(level) ? levels.filter((one) => one !== level) : [...levels, level];
    onChange({ fibLevels: next.toSorted((a, b) => a - b) });
  };
  return (
    <>
      <div className={styles.levels}>
        {FIB_LEVELS_SELECTABLE.map((level) => (
          <Checkbox
            key={level}
            label={`${formatSize(level * 100, 1)} %`}
            checked={levels.includes(level)}
            onChange={() => toggle(level)}
          />
        ))}
      </div>
      <Checkbox
        label="Hintergrundfüllung zwischen Levels"
        checked={drawing.fibFill ?? false}
        onChange={(fibFill) => onChange({ fibFill })}
      />
      <Checkbox
        label="Nach rechts verlängern"
        checked={drawing.fibExtendRight ?? false}
        onChange={(fibExtendRight) => onChange({ fibExtendRight })}
      />
    </>
  );
}
