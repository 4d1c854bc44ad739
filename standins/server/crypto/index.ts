import type { PriceProcess } from "../../market";
import type { Clock } from "../../types";
import type { EventStream, EventStreams } from "../events";
import type { Routes } from "../routes";
import type { User, Users } from "../users";
import { type AccountNews, ExchangeAccount } from "./account";
import { connectionRoutes } from "./connection-routes";
import { TradeFaultList } from "./faults";
import { tradeSamples } from "./sample-account";
import { tradeRoutes } from "./trade-routes";

export interface CryptoParts {
  market: PriceProcess;
  clock: Clock;
  users: Users;
  streams: EventStreams;
  /** True if new accounts contain only money, without positions and orders. */
  empty: boolean;
}

/** Simulates the users' accounts at the exchanges, and the server's routes to them. */
export interface Crypto {
  readonly routes: Routes;
  readonly faults: TradeFaultList;
  /** Returns the account of a user at an exchange, as it is now. Default: the demo user. */
  account(exchange: string, user?: User): ExchangeAccount;
  /** Sends an event about this exchange to all connected terminals, as the server does after a fill. */
  announce(exchange: string, art: AccountNews | "verbunden" | "getrennt"): void;
  /** Closes the streams that tell terminals about changed positions and orders. The terminals then open new ones. */
  dropStreams(): void;
}

const SETTLE_MS = 100;

export function createCrypto({ market, clock, users, streams, empty }: CryptoParts): Crypto {
  const faults = new TradeFaultList();
  const accounts = new Map<string, ExchangeAccount>();
  const listeners = new Set<{ exchange: string; user: User; stream: EventStream }>();
  /** The pairs whose stops and targets are enlarged together with the position. Each entry is "userId symbol". */
  const growing = new Set<string>();

  const tell = (exchange: string, art: string, user?: User) => {
    for (const listener of listeners)
      if (listener.exchange === exchange && (!user || listener.user === user)) listener.stream.send({ art });
  };

  function account(exchange: string, user: User = users.demo): ExchangeAccount {
    const key = `${user.id} ${exchange}`;
    let found = accounts.get(key);
    if (!found) {
      found = new ExchangeAccount({
        market,
        clock,
        faults,
        followsSize: (symbol) => growing.has(`${user.id} ${symbol}`),
        tell: (news) => tell(exchange, news, user),
      });
      if (!empty) tradeSamples(found, market, clock.now());
      if (accounts.size === 0) clock.every(SETTLE_MS, settleAll);
      accounts.set(key, found);
    }
    found.settle();
    return found;
  }
  const settleAll = () => {
    for (const one of accounts.values()) one.settle();
  };

  function listen(exchange: string, user: User, stream: EventStream): void {
    const listener = { exchange, user, stream };
    listeners.add(listener);
    stream.onEnd(() => listeners.delete(listener));
    for (const art of ["bereit", "verbunden"]) stream.send({ art });
  }

  return {
    faults,
    account,
    announce: (exchange, art) => tell(exchange, art),
    dropStreams() {
      for (const { stream } of listeners) stream.end();
    },
    routes: {
      ...connectionRoutes({ clock, users, account }),
      ...tradeRoutes({ market, faults, streams, growing, account, listen }),
    },
  };
}
