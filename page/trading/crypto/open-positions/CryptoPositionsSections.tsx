import type { PositionSectionProps } from "../../../positions/open/sections";
import { useConnections } from "../../../state/accounts/broker-store";
import { exchangeOfConnection } from "../../../state/accounts/symbols/crypto-catalogue";
import { useT } from "../../../texts";
import { CryptoPositionsSection } from "./CryptoPositionsSection";
import { exchangeAccounts } from "./exchange-accounts";
import styles from "./Section.module.css";

/** The futures positions of every exchange account that the panel shows. */
export function CryptoPositionsSections({ panelId, versteckt }: PositionSectionProps) {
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
