import { Pencil } from "lucide-react";
import { useState } from "react";
import type { BridgeConnection } from "../../../src/page-api/types";
import { useAccountName } from "../../state/accounts/account-name";
import { BrokerNamesStore, useBrokerNames } from "../../state/accounts/broker-names-store";
import { useT } from "../../texts";
import { Badge, Button, Dot, IconButton, TextField, type Tone } from "../../ui";
import { connectionStateText, isOff } from "./bridge-rules";
import styles from "./connect.module.css";

const TONES: ReadonlyMap<string, Tone> = new Map<string, Tone>([
  ["connected", "success"],
  ["error", "danger"],
  ["login_required", "warning"],
  ["ea_required", "warning"],
  ["reconnecting", "warning"],
]);

interface Props {
  connection: BridgeConnection;
  renaming: boolean;
  disconnecting: boolean;
  removing: boolean;
  onRename(on: boolean): void;
  onDisconnect(): void;
  onRemove(): void;
}

export function BridgeConnectionRow(props: Props) {
  const { connection, renaming, disconnecting, removing, onRename, onDisconnect, onRemove } = props;
  const { id, label, platform, state, ea_update_pending: helperOutdated } = connection;
  const t = useT();
  const names = useBrokerNames();
  const nameOf = useAccountName();
  const dot = <Dot tone={TONES.get(state) ?? "neutral"} />;
  if (renaming) {
    return (
      <li>
        {dot}
        <NameEditor id={id} placeholder={label || id} name={names[id] ?? ""} onDone={() => onRename(false)} />
      </li>
    );
  }
  const busy = disconnecting || removing;
  return (
    <li>
      {dot}
      <span className={styles.grow}>
        {nameOf(connection)} {platform?.toUpperCase()}{" "}
        {helperOutdated && (
          <Badge tone="warning" title={t("connectDialog.eaUpdateHint")}>
            {t("connectDialog.eaUpdateBadge")}
          </Badge>
        )}
        <span className={styles.note}>{t(connectionStateText(state))}</span>
      </span>
      <IconButton
        size="small"
        label={t("connectDialog.bridgeRename")}
        icon={<Pencil />}
        onClick={() => onRename(true)}
      />
      {!isOff(connection) && (
        <Button size="small" busy={disconnecting} disabled={busy} onClick={onDisconnect} data-money={id}>
          {t("connectDialog.bridgeDisconnect")}
        </Button>
      )}
      <Button size="small" busy={removing} disabled={busy} onClick={onRemove} data-money={id}>
        {t("connectDialog.bridgeRemove")}
      </Button>
    </li>
  );
}

interface EditorProps {
  id: string;
  name: string;
  placeholder: string;
  onDone(): void;
}

function NameEditor({ id, name, placeholder, onDone }: EditorProps) {
  const t = useT();
  const [text, setText] = useState(name);
  const save = () => {
    BrokerNamesStore.getState().setName(id, text);
    onDone();
  };
  return (
    <>
      <TextField
        className={styles.grow}
        label={t("connectDialog.bridgeNamePlaceholder")}
        hideLabel
        autoFocus
        placeholder={placeholder}
        value={text}
        onChange={setText}
        onKeyDown={(event) => {
          if (event.key === "Enter") save();
          if (event.key === "Escape") onDone();
        }}
      />
      <Button size="small" onClick={save}>
        {t("connectDialog.bridgeNameSave")}
      </Button>
      <Button size="small" onClick={onDone}>
        {t("connectDialog.bridgeNameCancel")}
      </Button>
    </>
  );
}
