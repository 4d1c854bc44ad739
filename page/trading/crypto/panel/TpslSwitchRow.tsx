import { useT } from "../../../texts";
import { Button } from "../../../ui";
import ticket from "../../Ticket.module.css";
import { Warning } from "../../Warning";
import styles from "./CryptoPanel.module.css";
import { useTpslSwitch } from "./use-tpsl-switch";

/**
 * Lets the user choose whether the server raises the amounts of stops and targets when the position grows. When the
 * position shrinks, the server always lowers these amounts.
 */
export function TpslSwitchRow({ pair }: { pair: string }) {
  const t = useT();
  const { isOn, isBusy, isUnread, hasFailed, toggle } = useTpslSwitch(pair);
  const state = isOn === null ? (isUnread ? t("cryptoTrade.tpslSyncUnbekannt") : "…") : null;
  const word = isOn ? "An" : "Aus";
  return (
    <div className={ticket.fields}>
      <div className={styles.line}>
        <span className={ticket.label}>{t("cryptoTrade.tpslSyncLabel")}</span>
        <Button size="small" pressed={isOn === true} disabled={isBusy || state === "…"} onClick={toggle}>
          {state ?? t(`cryptoTrade.tpslSync${word}`)}
        </Button>
      </div>
      {isOn !== null && <p className={styles.note}>{t(`cryptoTrade.tpslSyncErklaerung${word}`)}</p>}
      {isOn && <p className={styles.note}>{t("cryptoTrade.tpslSyncLeiterHinweis")}</p>}
      {hasFailed && <Warning text={t("cryptoTrade.tpslSyncFehler")} />}
    </div>
  );
}
