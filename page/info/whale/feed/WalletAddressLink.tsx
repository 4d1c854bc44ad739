import { EXPLORER_HOST } from "../../../../src/page-api/hosts";
import styles from "./WhaleLiveFeed.module.css";

const HEX_ADDRESS = /^0x[0-9a-fA-F]{40}$/;

/** Shows a wallet address. If a block explorer can show the address, a click opens this explorer. */
export function WalletAddressLink({ address }: { address: string }) {
  const short = address.length > 12 ? `${address.slice(0, 8)}…${address.slice(-4)}` : address;
  if (!HEX_ADDRESS.test(address)) return <span className={styles.address}>{short}</span>;
  const open = () =>
    void window.terminal?.app.openExternal(`https://${EXPLORER_HOST}/address/${address}`).catch(() => {});
  return (
    <button type="button" className={styles.address} data-tooltip={address} onClick={open}>
      {short}
    </button>
  );
}
