import { useEffect, useMemo } from "react";
import { BrokerStore } from "../state/accounts/broker-store";
import { priceDigits } from "../state/accounts/symbols/price-digits";
import { usePlace } from "../state/workspace/panel-links";
import { BrokerSymbolListsStore, useBrokerSymbolLists } from "./chart-data/broker-symbol-lists-store";
import { type KnownAccounts, type PriceAccount, priceAccountOf } from "./price-account";

/** Of this moment; for a panel those that were chosen there, by `placeOf`. */
export function knownAccounts(place?: string): KnownAccounts {
  const { connections, activeBroker: active, symbolNameSet: activeNames, bindings } = BrokerStore.getState();
  return { connections, active, activeNames, bindings, place, lists: BrokerSymbolListsStore.getState().lists };
}

/** Sees to it that the accounts' lists are read, too. */
export function useKnownAccounts(place?: string): KnownAccounts {
  const connections = BrokerStore((state) => state.connections);
  const active = BrokerStore((state) => state.activeBroker);
  const activeNames = BrokerStore((state) => state.symbolNameSet);
  const bindings = BrokerStore((state) => state.bindings);
  // The exchanges' pairs are known with it.
  const symbolsByConnection = BrokerStore((state) => state.symbolsByConnection);
  const lists = useBrokerSymbolLists();
  useEffect(() => BrokerSymbolListsStore.getState().load(connections), [connections]);
  return useMemo(
    () => knownAccounts(place),
    [place, connections, active, activeNames, bindings, symbolsByConnection, lists],
  );
}

/** Whose price a panel shows, as on the charts. */
export function usePriceAccount(panelId: string, symbol: string): PriceAccount | null {
  const known = useKnownAccounts(usePlace(panelId));
  return useMemo(() => priceAccountOf(symbol, known), [symbol, known]);
}

/** With how many decimals the symbol's prices are written: those of the account that tells them, else of the public price. */
export const marketDigits = (
  symbol: string,
  price?: number | null,
  account: PriceAccount | null = priceAccountOf(symbol, knownAccounts()),
): number => priceDigits(account?.name ?? symbol, account?.connectionId ?? null, price ?? 0);
