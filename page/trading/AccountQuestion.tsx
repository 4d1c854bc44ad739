import { nameOfAccount } from "../state/accounts/account-name";
import { BrokerStore } from "../state/accounts/broker-store";
import { listedNames } from "../state/trade-route/tradability";
import type { TradeConnectionChoice, TradeConnectionEntry } from "../state/trade-route/which-account";
import type { SymbolBinding } from "../state/types";
import { useT } from "../texts";
import { Badge, Button, Notice, Panel } from "../ui";
import styles from "./AccountQuestion.module.css";

interface AccountQuestionProps {
  symbol: string;
  choice: Extract<TradeConnectionChoice, { art: "frage" }>;
  onAnswer: (connectionId: string) => void;
  /** Called if the user wants to use this account for the symbol from now on, in the whole link group. */
  onAlways: (account: SymbolBinding) => void;
}

/** Asks the user which of several accounts should trade the symbol, so that no order goes to the wrong account. */
export function AccountQuestion({ symbol, choice: { auswahl, ungeprueft }, onAnswer, onAlways }: AccountQuestionProps) {
  const t = useT();
  const { connections, symbolsByConnection } = BrokerStore();
  // Warn only about accounts that are disconnected or haven't sent their symbol list. An incomplete list is no reason
  // to warn.
  const answers = (id: string) =>
    connections.some((one) => one.id === id && one.state === "connected") &&
    listedNames(symbolsByConnection, id) !== undefined;
  const silent = ungeprueft.filter(({ connectionId }) => !answers(connectionId));
  const [first] = auswahl;
  const nameOf = ({ connectionId, label }: Pick<TradeConnectionEntry, "connectionId" | "label">) =>
    nameOfAccount(connectionId, label);
  const alwaysFirst = () => {
    if (!first) return;
    const { connectionId, label: broker, platform } = first;
    onAlways({ connectionId, broker, platform });
    onAnswer(connectionId);
  };
  return (
    <Panel className={styles.question}>
      <h2 className={styles.title}>{t("trade.whichConnection", { symbol })}</h2>
      {auswahl.length > 1 && <p className={styles.hint}>{t("trade.whichConnectionHint")}</p>}
      {silent.length > 0 && (
        <Notice tone="warning">{t("trade.connectionsUnchecked", { brokers: silent.map(nameOf).join(", ") })}</Notice>
      )}
      {auswahl.map(({ connectionId, label, platform }) => (
        <Button
          key={connectionId}
          size="large"
          fill
          className={styles.account}
          onClick={() => onAnswer(connectionId)}
          data-money={connectionId}
        >
          {nameOf({ connectionId, label })} <Badge>{platform.toUpperCase()}</Badge>
        </Button>
      ))}
      {first && (
        <button type="button" className={styles.always} onClick={alwaysFirst} data-money={first.connectionId}>
          {t("trade.alwaysUseFirst", { broker: nameOf(first) })}
        </button>
      )}
    </Panel>
  );
}
