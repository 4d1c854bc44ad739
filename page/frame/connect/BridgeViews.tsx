import { useEffect, useState } from "react";
import { subscribeBridgeData } from "../../state/accounts/bridge-data";
import { type BridgeData, connectionsOf, idOfBridgeData } from "../../state/server/bridge-routes";
import { useT } from "../../texts";
import { Badge, Button, Marked, Notice, Section } from "../../ui";
import { BridgePanel } from "./BridgePanel";
import { accountStateText, type DerivedBridgeState } from "./bridge-rules";
import styles from "./connect.module.css";
import { AccountName } from "./ManageConnectionsView";
import { Footer } from "./parts";

interface Props {
  onBack(): void;
  onClose(): void;
}

export function DesktopConnectView({ onBack, onClose }: Props) {
  const t = useT();
  const [state, setState] = useState<DerivedBridgeState>("unknown");
  return (
    <div className={styles.view}>
      <BridgePanel onStatusChange={setState} />
      {state === "running_online" && <FoundAccounts />}
      <Footer>
        <Button onClick={onBack}>
          <Marked text={t("connectDialog.back")} />
        </Button>
        <Button variant="primary" onClick={onClose}>
          {t("connectDialog.doneButton")}
        </Button>
      </Footer>
    </div>
  );
}

function FoundAccounts() {
  const t = useT();
  const [data, setData] = useState<BridgeData | null>(null);
  useEffect(() => subscribeBridgeData((snapshot) => snapshot.data && setData(snapshot.data)), []);
  const accounts = data ? connectionsOf(data) : [];
  return (
    <Section title={<Marked text={`🔍 ${t("connectDialog.foundHeading")}`} />}>
      <p className={styles.note}>{t(accounts.length > 0 ? "connectDialog.foundHint" : "connectDialog.foundEmpty")}</p>
      <ul className={styles.rows}>
        {accounts.map((entry, index) => (
          <li key={idOfBridgeData(entry) ?? index}>
            <AccountName entry={entry} />
            {(entry.status ?? "connected") === "connected" ? (
              <Badge tone="success">
                <Marked text={`✓ ${t("connectDialog.cloudConnectedBadge")}`} />
              </Badge>
            ) : (
              <Badge>{t(accountStateText(String(entry.status)))}</Badge>
            )}
          </li>
        ))}
      </ul>
    </Section>
  );
}

export function BridgeStatusView({ onBack, onClose }: Props) {
  const t = useT();
  const [state, setState] = useState<DerivedBridgeState>("unknown");
  return (
    <div className={styles.view}>
      <Section title={t("connectDialog.statusInfoHeading")}>
        <p className={styles.note}>{t("connectDialog.statusInfoBody")}</p>
      </Section>
      <BridgePanel onStatusChange={setState} />
      <Notice>
        <strong>{t("connectDialog.statusServiceHeading")}</strong> {t("connectDialog.statusServiceBody")}
      </Notice>
      <Footer>
        <Button onClick={onBack}>
          <Marked text={t("connectDialog.back")} />
        </Button>
        <Button variant="primary" disabled={state === "unknown"} onClick={onClose}>
          {t("connectDialog.close")}
        </Button>
      </Footer>
    </div>
  );
}
