import { refusalOf } from "../../../src/page-api/refusal";
import { useAccountName } from "../../state/accounts/account-name";
import { textOrNull } from "../../state/numbers";
import type { ApiError } from "../../state/server/api-client";
import { type BridgeDataConnection, bridgeApi, connectionsOf, idOfBridgeData } from "../../state/server/bridge-routes";
import { useAnswer } from "../../state/use-answer";
import { useT } from "../../texts";
import { Button, Dot, EmptyState, formatMoney, formatProfit, gainClass, Marked, Notice, Spinner } from "../../ui";
import styles from "./connect.module.css";
import { type CloudState, initialsOf } from "./exchanges";
import { ExchangeRows, Footer, Tile, UnreadExchanges } from "./parts";

const ASK_AGAIN_MS = 3000;

interface Props {
  cloud: CloudState;
  onCloudChanged(): void;
  onBack(): void;
  onClose(): void;
}

export function ManageConnectionsView({ cloud, onCloudChanged, onBack, onClose }: Props) {
  const t = useT();
  const { data, error, loading } = useBridgeAnswers();
  const online = data?.connected === true || data?.state === "connected";
  const isKnown = data !== null && error === null;
  return (
    <div className={styles.view}>
      <div className={styles.head}>
        <Dot tone={isKnown ? (online ? "success" : "warning") : "neutral"} />
        <div>
          <strong>
            {t(isKnown ? `connectDialog.manageBridge${online ? "Online" : "Offline"}` : "status.unknown")}
          </strong>
          {isKnown && (
            <p className={styles.note}>{t(`connectDialog.manageBridge${online ? "Online" : "Offline"}Hint`)}</p>
          )}
        </div>
      </div>
      {loading || !cloud.loaded ? (
        <p className={styles.head}>
          <Spinner /> {t("connectDialog.manageLoading")}
        </p>
      ) : error ? (
        <Notice tone="warning">
          {error === "session_missing"
            ? t("connectDialog.manageSessionMissing")
            : t("connectDialog.manageError", { reason: error })}
        </Notice>
      ) : (
        <Connections bridge={data ? connectionsOf(data) : []} cloud={cloud} onCloudChanged={onCloudChanged} />
      )}
      <Footer>
        <Button onClick={onBack}>
          <Marked text={t("connectDialog.back")} />
        </Button>
        <Button variant="primary" onClick={onClose}>
          {t("connectDialog.close")}
        </Button>
      </Footer>
    </div>
  );
}

function useBridgeAnswers() {
  const { value, fault } = useAnswer("", { everyMs: ASK_AGAIN_MS, restsHidden: true, ask: bridgeApi.data });
  const status = refusalOf(fault)?.status;
  const isSignedOut = status === 401 || status === 403;
  const reason = isSignedOut ? "session_missing" : (fault as ApiError | null)?.message || "unknown";
  return { data: value, error: fault === null ? null : reason, loading: value === null && fault === null };
}

interface ConnectionsProps {
  bridge: readonly BridgeDataConnection[];
  cloud: CloudState;
  onCloudChanged(): void;
}

function Connections({ bridge, cloud, onCloudChanged }: ConnectionsProps) {
  const t = useT();
  const count = bridge.length + cloud.connections.length;
  const unread = <UnreadExchanges cloud={cloud} onRetry={onCloudChanged} />;
  if (count === 0 && cloud.error !== null) return unread;
  if (count === 0)
    return <EmptyState title={t("connectDialog.manageEmpty")} hint={t("connectDialog.manageEmptyHint")} />;
  const both = bridge.length > 0 && cloud.connections.length > 0;
  return (
    <>
      {unread}
      <h3>{t("connectDialog.manageActiveHeading", { count })}</h3>
      {both && <h4 className={styles.caption}>{t("connectDialog.manageGroupCrypto", "Börsen (API)")}</h4>}
      {cloud.connections.length > 0 && (
        <ExchangeRows detailed connections={cloud.connections} onChanged={onCloudChanged} />
      )}
      {both && <h4 className={styles.caption}>{t("connectDialog.manageGroupBridge", "Desktop (MetaTrader)")}</h4>}
      {bridge.length > 0 && (
        <>
          <ul className={styles.rows}>
            {bridge.map((entry, index) => (
              <li key={idOfBridgeData(entry) ?? index}>
                <AccountName entry={entry} />
                <Figures entry={entry} />
              </li>
            ))}
          </ul>
          <p className={styles.note}>{t("connectDialog.manageDisconnectHint")}</p>
        </>
      )}
    </>
  );
}

export function AccountName({ entry }: { entry: BridgeDataConnection }) {
  const id = idOfBridgeData(entry);
  const name = useAccountName()({ id: id ?? "", broker: entry.broker, label: entry.accountLabel });
  return (
    <>
      <Tile initials={initialsOf(entry.platform)} />
      <div className={styles.grow}>
        {[name, entry.platform?.toUpperCase()].filter(Boolean).join(" · ")}
        <div className={styles.id}>{id}</div>
      </div>
    </>
  );
}

function Figures({ entry }: { entry: BridgeDataConnection }) {
  const { account } = entry;
  if (typeof account?.balance !== "number") return null;
  const { balance, equity, profit } = account;
  return (
    <div className={styles.figures}>
      {[formatMoney(balance), textOrNull(account.currency ?? entry.currency)].filter(Boolean).join(" ")}
      {typeof equity === "number" && <div className={styles.note}>Equity: {formatMoney(equity)}</div>}
      {typeof profit === "number" && <div className={gainClass(profit >= 0)}>{formatProfit(profit)}</div>}
    </div>
  );
}
