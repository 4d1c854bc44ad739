import { BrokerStore } from "../../../state/accounts/broker-store";
import type { Connection } from "../../../state/types";
import type { MtCommandTarget } from "./mt-commands";

/** Returns null for an exchange, because orders for exchanges are sent by `sendExchangeCommand`. */
export const targetOf = ({ id, local, platform }: Connection): MtCommandTarget | null =>
  platform === "crypto" ? null : { connectionId: id, local: local === true, platform };

/** Returns null if the account isn't in the list, because only the list says whether the account is local. */
export function targetById(connectionId: string): MtCommandTarget | null {
  const connection = BrokerStore.getState().connections.find(({ id }) => id === connectionId);
  return connection ? targetOf(connection) : null;
}
