import { Panel, PanelBody } from "../../ui";
import { CryptoOrders } from "./CryptoOrders";
import { MtOrders } from "./MtOrders";

/** Lists the pending orders of all MetaTrader accounts, and of one exchange at a time. */
export function PendingOrdersPanel({ panelId }: { panelId: string }) {
  return (
    <Panel>
      <PanelBody>
        <MtOrders />
        <CryptoOrders panelId={panelId} />
      </PanelBody>
    </Panel>
  );
}
