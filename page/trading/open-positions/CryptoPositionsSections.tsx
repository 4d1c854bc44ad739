import type { HiddenConnections } from "../../chart/positions-filter-store";
import { useAccountName } from "../../state/accounts/account-name";
import { useConnections } from "../../state/accounts/broker-store";
import { exchangeOfConnection } from "../../state/accounts/symbols/crypto-catalogue";
import { useT } from "../../texts";
import { classes } from "../../ui";
import { exchangeAccounts } from "../crypto/exchange-accounts";
import { CryptoPositionsSection } from "./CryptoPositionsSection";
import styles from "./Section.module.css";

interface Props {
  panelId: string;
  /** The accounts that the panel's link group hides. */
  versteckt: HiddenConnections;
}

/** The futures positions of every exchange account that the panel shows, and which accounts can't tell theirs. */
export function CryptoPositionsSections({ panelId, versteckt }: Props) {
  const t = useT();
  const nameOf = useAccountName();
  const { shown, hiddenCount, away } = exchangeAccounts(useConnections(), versteckt);
  return (
    <>
      {shown.map((connection) => {
        const exchange = exchangeOfConnection(connection.id);
        return (
          exchange && (
            <CryptoPositionsSection key={connection.id} panelId={panelId} exchange={exchange} connection={connection} />
          )
        );
      })}
      {away.map((connection) => (
        <p key={connection.id} role="status" className={classes(styles.note, styles.away)}>
          {t("positionStatus.unavailable", { exchange: nameOf(connection) })}
        </p>
      ))}
      {shown.length === 0 && hiddenCount > 0 && (
        <p className={styles.note}>{t("positions.boersenGefiltert", { n: hiddenCount })}</p>
      )}
    </>
  );
}
