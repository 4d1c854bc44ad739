import { Panel, PanelBody } from "../../ui";
import { CryptoOrders } from "./CryptoOrders";
import { MtOrders } from "./MtOrders";

/** What waits for its price at the brokers and at one exchange. A list that may be old isn't shown. */
export function PendingOrdersPanel() {
  return (
    <Panel>
      <PanelBody>
        <MtOrders />
        <CryptoOrders />
      </PanelBody>
    </Panel>
  );
}
