import type { Answer } from "../../http";
import type { Clock } from "../../types";
import { type Call, DONE, isoTime, type Route, type Routes, refuse, text } from "../routes";
import type { ExchangeLink, User, Users } from "../users";
import type { ExchangeAccount } from "./account";
import { cents, withStrings } from "./amounts";
import { COMMUNITY, EXCHANGES, isCommunity, nameOf } from "./exchanges";

interface ConnectionParts {
  clock: Clock;
  users: Users;
  account(exchange: string, user: User): ExchangeAccount;
}

export function connectionRoutes({ clock, users, account }: ConnectionParts): Routes {
  function connect({ user, body }: Call): Answer {
    const [exchange, apiKey, apiSecret, passphrase] = ["exchange", "apiKey", "apiSecret", "passphrase"].map((name) =>
      text(body[name]),
    ) as [string, string, string, string];
    users.secrets.push(...[apiKey, apiSecret, passphrase].filter((secret) => secret.length >= 8));
    const known = EXCHANGES[exchange];
    if (!known && !COMMUNITY.includes(exchange)) return refuse(400, "exchange_not_supported");
    if (known?.needsPassphrase && !passphrase) return refuse(400, "passphrase_required");
    // The beginning of the key chooses what is simulated: "bad" is invalid, "noright" lacks a permission.
    if (apiKey.length < 8 || !apiSecret || apiKey.startsWith("bad")) return refuse(400, "invalid_credentials");
    if (apiKey.startsWith("noright")) return refuse(400, "invalid_credentials", { fehlendesRecht: true });
    const readOnly = apiKey.startsWith("readonly");
    user.exchanges = user.exchanges.filter((link) => link.exchange !== exchange);
    user.exchanges.push({ exchange, label: null, readOnly });
    users.save();
    return { body: readOnly ? { nurLesen: true } : {} };
  }

  /**
   * Removes the link to an exchange. Positions and orders stay at the exchange. Exception: orders that the server moves
   * with the price are cancelled, because the server loses the key that it needs for this.
   */
  function disconnect({ user, query }: Call): Answer {
    const wanted = query.get("exchange") ?? user.exchanges[0]?.exchange;
    if (wanted && user.exchanges.some(({ exchange }) => exchange === wanted)) account(wanted, user).runs.stop();
    user.exchanges = user.exchanges.filter(({ exchange }) => exchange !== wanted);
    users.save();
    return DONE;
  }

  function connections({ user }: Call): Answer {
    return {
      body: {
        ok: true,
        connections: user.exchanges.map(({ exchange, label }) => ({
          exchange,
          exchangeName: nameOf(exchange),
          status: "connected",
          label,
          lastSeenAt: isoTime(clock.now()),
          tier: isCommunity(exchange) ? "community" : "verified",
        })),
      },
    };
  }

  function balances({ user }: Call, { exchange }: ExchangeLink): Answer {
    const linked = account(exchange, user);
    const spot = cents(linked.assets().reduce((sum, asset) => sum + asset.valueUsdt, 0));
    const futures = linked.figures().equityUsdt;
    const buckets = [
      { type: "spot", usdtValue: spot },
      { type: "futures", usdtValue: futures },
      { type: "funding", usdtValue: 0 },
    ];
    return { body: withStrings({ ok: true, buckets, totalUsdt: cents(spot + futures), totalComplete: true }) };
  }

  return {
    "GET /api/crypto/exchanges": () => ({
      body: {
        exchanges: Object.entries(EXCHANGES).map(([type, { needsPassphrase = false }]) => ({
          type,
          implemented: true,
          requiresPassphrase: needsPassphrase,
        })),
        all: [...Object.keys(EXCHANGES), ...COMMUNITY],
      },
    }),
    "GET /api/crypto/connections": connections,
    "POST /api/crypto/connect": connect,
    "DELETE /api/crypto/connect": disconnect,
    "GET /api/crypto/account": linked((_call, { exchange, label }) => ({
      body: { exchange, exchangeName: nameOf(exchange), connection: { label } },
    })),
    "GET /api/crypto/account/balances": linked(balances),
  };
}

/**
 * Creates a route that needs a linked exchange. Uses the exchange in the request, or the user's first one if none is
 * named.
 */
export function linked(route: (call: Call, link: ExchangeLink) => Answer | undefined): Route {
  return (call) => {
    const wanted = text(call.query.get("exchange") ?? call.body.exchange).toLowerCase();
    const link = call.user.exchanges.find(({ exchange }) => !wanted || exchange === wanted);
    return link ? route(call, link) : refuse(409, "not_connected");
  };
}
