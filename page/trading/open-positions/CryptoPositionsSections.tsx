import type { HiddenConnections } from "../../chart/positions-filter-store";
import { useConnections } from "../../state/accounts/broker-store";
import { exchangeOfConnection } from "../../state/accounts/symbols/crypto-catalogue";
import { useT } from "../../texts";
import { exchangeAccounts } from "../crypto/exchange-accounts";
import { CryptoPositionsSection } from "./CryptoPositionsSection";
import styles from "./Section.module.css";

interface Props {
  panelId: string;
  /** The accounts that the panel's link group hides. */
  versteckt: HiddenConnections;
}

/** Shows the futures positions of every exchange account that isn't hidden. */
export function CryptoPositionsSections({ panelId, versteckt }: Props) {
  const t = useT();
  const { shown, hiddenCount } = exchangeAccounts(useConnections(), versteckt);
  if (shown.length === 0)
    return hiddenCount > 0 && <p className={styles.note}>{t("positions.boersenGefiltert", { n: hiddenCount })}</p>;
  return shown.map((connection) => {
    const exchange = exchangeOfConnection(connection.id);
    return (
      exchange && (
        <CryptoPositionsSection key={connection.id} panelId={panelId} exchange={exchange} connection={connection} />
      )
    );
  });
}
