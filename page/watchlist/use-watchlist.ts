import { useEffect, useMemo, useState } from "react";
import { isExchange, priceAccountOf } from "../feeds/price-account";
import { followQuotes } from "../feeds/rest/follow-quotes";
import { useKnownAccounts } from "../feeds/use-known-accounts";
import { useKiSymbols } from "../info/ki/ki-terminal-store";
import { useAccountsKnown } from "../state/accounts/accounts-known";
import { BrokerStore } from "../state/accounts/broker-store";
import { steadyNow } from "../state/when";
import { FavoritesStore } from "../state/workspace/favorites-store";
import { usePlace } from "../state/workspace/panel-links";
import { usePlaceInSight } from "../ui";
import { followAccountQuotes } from "./account-quotes";
import { followDayOpens } from "./day-opens";
import { FigureBook } from "./figure-book";
import { type WatchRow, watchRows } from "./watch-rows";

const LOOK_AT_AGES_MS = 5000;
const EXCHANGE_PRICES_MS = 2500;

export interface Watchlist {
  rows: readonly WatchRow[];
  book: FigureBook;
  /** True if no account is connected, and none is expected to connect soon. */
  lacksAccount: boolean;
}

/** Returns the rows of a watchlist, and keeps their prices current while the component is mounted. */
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
    return followQuotes(symbols, { everyMs: EXCHANGE_PRICES_MS, restsHidden: true }, (quotes) =>
      book.take(quotes.map((quote) => ({ ...quote, at: steadyNow() }))),
    );
  }, [rows, book]);
  useEffect(() => {
    // While accounts are still connecting, a symbol without an account may get one soon, so don't clear its price yet.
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
  // Most changes to the accounts don't change the rows. Then keep the list, so that price subscriptions continue.
  const content = JSON.stringify(rows);
  return useMemo(() => rows, [content]);
}
