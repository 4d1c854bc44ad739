/*
 * Renders one terminal from the search as a list row. The row itself keeps only the label that the
 * user types. Whether the terminal is linked or being connected comes from the parent, which also
 * does the linking in `onConnect`.
 */
import { useState } from "react";
import { useT } from "../../texts";
import { Button, TextField } from "../../ui";
import { type ScannedTerminal, scanStateText } from "./bridge-rules";
import styles from "./connect.module.css";

interface Props {
  terminal: ScannedTerminal;
  linked: boolean;
  connecting: boolean;
  onConnect(label: string): void;
}

export function ScannedTerminalRow({ terminal, linked, connecting, onConnect }: Props) {
  const t = useT();
  // Null means that the user hasn't typed yet, so the field shows the terminal's name. An emptied
  // field holds "" and stays empty, because `??` replaces only null. On a click, `||` replaces a
  // blank label too: "  " sends the terminal's name, and " Demo " sends "Demo".
  const [name, setName] = useState<string | null>(null);
  // `linked` comes first, so a terminal that is already linked shows as connected even while its
  // task is still ending.
  const button = linked ? "bridgeScanStateConnected" : connecting ? "bridgeConnecting" : "bridgeConnect";
  return (
    <li>
      <div className={styles.grow}>
        {terminal.name}
        {/* The list of accounts shows the current state of a linked terminal. The state from the search is older. */}
        {!linked && (
          <>
            {" · "}
            <span className={styles.state}>{t(scanStateText(terminal.state))}</span>
            <TextField
              label={t("connectDialog.bridgeNamePlaceholder")}
              hideLabel
              title={t("connectDialog.bridgeNameHint")}
              placeholder={terminal.name}
              value={name ?? terminal.name}
              onChange={setName}
            />
          </>
        )}
      </div>
      <Button
        className={styles.last}
        variant="primary"
        disabled={linked || connecting}
        onClick={() => onConnect(name?.trim() || terminal.name)}
      >
        {t(`connectDialog.${button}`)}
      </Button>
    </li>
  );
}
