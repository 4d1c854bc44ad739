import { BrokerStore } from "../../../state/accounts/broker-store";
import type { Connection } from "../../../state/types";
import type { MtCommandTarget } from "./mt-commands";

/** Null for an exchange: its orders take another road. */
export const targetOf = ({ id, local, platform }: Connection): MtCommandTarget | null =>
  platform === "crypto" ? null : { connectionId: id, local: local === true, platform };

/** Null for an account that isn't in the list: nobody knows on which road it would be reached, or what it is. */
export function targetById(connectionId: string): MtCommandTarget | null {
  const connection = BrokerStore.getState().connections.find(({ id }) => id === connectionId);
  return connection ? targetOf(connection) : null;
}
