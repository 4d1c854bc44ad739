import { BrokerStore } from "../../state/accounts/broker-store";
import type { Connection } from "../../state/types";
import type { MtCommandTarget } from "./mt-commands";

export const targetOf = ({ id, local, platform }: Connection): MtCommandTarget => ({
  connectionId: id,
  local: local === true,
  platform,
});

/** An account that is not in the list counts as one that the server reaches. */
export function targetById(connectionId: string): MtCommandTarget {
  const connection = BrokerStore.getState().connections.find(({ id }) => id === connectionId);
  return connection ? targetOf(connection) : { connectionId, local: false, platform: "mt5" };
}
