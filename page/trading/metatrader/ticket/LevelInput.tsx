import { useT } from "../../../texts";
import {
  classes,
  NumberField,
  type NumberRules,
  type Option,
  SELECTS_NUMBER,
  Select,
  TextField,
  typedText,
} from "../../../ui";
import ticket from "../../Ticket.module.css";
import type { SlTpInputMode } from "../maths/sl-tp-maths";
import styles from "./SlTpEditor.module.css";
import type { LevelInputState } from "./use-level-input";

interface Props {
  /** The short name that is shown before the inputs. `title` is the full name. */
  name: string;
  title: string;
  modeLabel: string;
  modes: readonly Option<SlTpInputMode>[];
  input: LevelInputState;
  rules: NumberRules;
  /** True if the typed value can't be converted into a price. */
  isLost: boolean;
}

/** The inputs for the unit and the value of a stop-loss or take-profit. */
export function LevelInput({ name, title, modeLabel, modes, input, rules, isLost }: Props) {
  const t = useT();
  const { mode, value, change } = input;
  const state = isLost ? { "aria-invalid": true } : {};
  return (
    <div className={classes(ticket.row, styles.level)}>
      <span className={ticket.label} data-tooltip={title}>
        {name}
      </span>
      <Select hideLabel label={modeLabel} value={mode} onChange={(next) => change({ mode: next })} options={modes} />
      {mode === "rr" && (
        <TextField
          {...state}
          {...SELECTS_NUMBER}
          hideLabel
          label={title}
          placeholder={t("trade.sltp.rrPlaceholder")}
          value={value}
          onChange={(next) => change({ value: next })}
        />
      )}
      {mode !== "rr" && mode !== "none" && (
        <NumberField
          {...state}
          {...rules}
          hideLabel
          label={title}
          placeholder={t("trade.sltp.valuePlaceholder")}
          value={value}
          onChange={(typed) => change({ value: typedText(typed) })}
        />
      )}
    </div>
  );
}
