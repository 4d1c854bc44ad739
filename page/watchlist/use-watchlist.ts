import { useEffect, useMemo, useState } from "react";
import { isExchange, priceAccountOf } from "../feeds/price-account";
import { useKnownAccounts } from "../feeds/use-known-accounts";
import { useKiSymbols } from "../info/ki/ki-terminal-store";
import { useAccountsKnown } from "../state/accounts/accounts-known";
import { BrokerStore } from "../state/accounts/broker-store";
import { FavoritesStore } from "../state/workspace/favorites-store";
import { usePlace } from "../state/workspace/panel-links";
import { usePlaceInSight } from "../ui";
import { followAccountQuotes } from "./account-quotes";
import { followDayOpens } from "./day-opens";
import { followExchangeQuotes } from "./exchange-quotes";
import { FigureBook } from "./figure-book";
import { type WatchRow, watchRows } from "./watch-rows";

const LOOK_AT_AGES_MS = 5000;

export interface Watchlist {
  rows: readonly WatchRow[];
  book: FigureBook;
  /** No account is there that could price them, and none is on its way. */
  lacksAccount: boolean;
}

/** The rows of a watchlist, and their prices for as long as it is mounted. */
export function useWatchlist(panelId: string): Watchlist {
  const rows = useRows(usePlace(panelId));
  const isPending = useAccountsKnown() === "coming";
  const isConnected = BrokerStore(({ connections }) => connections.some(({ state }) => state === "connected"));
  const [book] = useState(() => new FigureBook());

  useEffect(() => {
    book.keepOnly(new Set(rows.map(({ symbol }) => symbol)));
    return followDayOpens(rows, book);
  }, [rows, book]);
  useEffect(() => followAccountQuotes(panelId, rows.filter(hasMtAccount), book.take), [panelId, rows, book]);
  useEffect(() => {
    const symbols = rows.filter(({ account }) => account && isExchange(account)).map(({ symbol }) => symbol);
    return followExchangeQuotes(symbols, book.take);
  }, [rows, book]);
  useEffect(() => {
    // While an account is on its way, nobody can say that a symbol has no price.
    if (!isPending) book.clear(rows.filter(({ account }) => !account).map(({ symbol }) => symbol));
  }, [rows, book, isPending]);

  useEffect(() => {
    const timer = setInterval(() => book.lookAtAges(), LOOK_AT_AGES_MS);
    return () => clearInterval(timer);
  }, [book]);
  const isInSight = usePlaceInSight(panelId);
  useEffect(() => book.rest(!isInSight), [book, isInSight]);

  return { rows, book, lacksAccount: !isPending && !isConnected };
}

const hasMtAccount = ({ account }: WatchRow) => account !== null && !isExchange(account);

function useRows(place: string): readonly WatchRow[] {
  const favourites = FavoritesStore((state) => state.symbols);
  const aiSymbols = useKiSymbols();
  const accounts = useKnownAccounts(place);
  const rows = useMemo(
    () => watchRows(favourites, aiSymbols, (symbol) => priceAccountOf(symbol, accounts)),
    [favourites, aiSymbols, accounts],
  );
  // Most changes of the accounts leave the rows as they are: their prices go on undisturbed.
  const content = JSON.stringify(rows);
  return useMemo(() => rows, [content]);
}
