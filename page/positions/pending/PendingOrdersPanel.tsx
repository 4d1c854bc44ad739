import { Panel, PanelBody } from "../../ui";
import { CryptoOrders } from "./CryptoOrders";
import { MtOrders } from "./MtOrders";

/** What waits for its price at the brokers and at one exchange. A list that may be old isn't shown. */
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
