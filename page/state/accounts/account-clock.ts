import { createStore } from "../storage/create-store";

/** By connection: how many seconds the times of a MetaTrader account's bars run ahead of UTC. */
export const AccountClockStore = createStore<{ ahead: Readonly<Record<string, number>> }>(() => ({ ahead: {} }));

export function tellAccountClock(connectionId: string, ahead: number): void {
  if (AccountClockStore.getState().ahead[connectionId] === ahead) return;
  AccountClockStore.setState((state) => ({ ahead: { ...state.ahead, [connectionId]: ahead } }));
}
