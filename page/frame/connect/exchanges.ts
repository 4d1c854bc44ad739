import { refusalOf } from "../../../src/page-api/refusal";
import { textOrNull } from "../../state/numbers";
import type { ApiError } from "../../state/server/api-client";
import { type CryptoConnectionInfo, cryptoConnectionsApi } from "../../state/server/crypto-routes";
import { forgetAccount } from "../../state/trade-route/forget-account";
import { t } from "../../texts";
import { accountOf } from "../../trading/crypto/sending/exchange-commands";

/** An exchange that the user can link with a key. */
export interface ExchangeTarget {
  id: string;
  name: string;
  color: string;
  initials: string;
  /**
   * False for an exchange that the user has chosen under "Other exchange". The user is then warned that trading at this
   * exchange wasn't tested individually.
   */
  featured: boolean;
}

const featured = (id: string, color: string, initials: string, name: string): ExchangeTarget => ({
  id,
  color,
  initials,
  name,
  featured: true,
});

export const FEATURED_EXCHANGES: readonly ExchangeTarget[] = [
  featured("bitget", "#3ecbb5", "Bi", "Bitget"),
  featured("bitget-demo", "#8a6de9", "BD", "Bitget Demo"),
  featured("binance", "#f3ba2f", "Bn", "Binance"),
  featured("bybit", "#f7a600", "By", "Bybit"),
  featured("okx", "#000000", "OK", "OKX"),
  featured("kraken", "#5741d9", "Kr", "Kraken"),
  featured("coinbase", "#0052ff", "Cb", "Coinbase"),
  featured("kucoin", "#24ae8f", "Ku", "KuCoin"),
];

export const otherExchangeTarget = (id: string): ExchangeTarget => ({
  id,
  name: id.charAt(0).toUpperCase() + id.slice(1),
  color: "#64748b",
  initials: initialsOf(id),
  featured: false,
});

export const initialsOf = (text: string | undefined): string => text?.slice(0, 2).toUpperCase() || "?";

/** A provider that can't be linked yet. */
export interface PlannedProvider {
  id: string;
  color: string;
  initials: string;
  /** The text keys of the name and the kind, without the prefix "connectDialog.". */
  i18nName: string;
  i18nKind: string;
}

export const PLANNED_PROVIDERS: readonly PlannedProvider[] = [
  { id: "ctrader", color: "#8e24aa", initials: "cT", i18nName: "providerCtrader", i18nKind: "providerKindBroker" },
  { id: "tradovate", color: "#0097a7", initials: "TV", i18nName: "providerTradovate", i18nKind: "providerKindFutures" },
];

/** The dialog's data about exchanges. */
export interface CloudState {
  /** True once a load has finished, even if it failed. */
  loaded: boolean;
  /** Why the last load failed. The lists then still contain the data of the previous load. */
  error: string | null;
  implemented: ReadonlySet<string>;
  requiresPassphrase: ReadonlySet<string>;
  connections: readonly CryptoConnectionInfo[];
  connectedExchanges: ReadonlySet<string>;
  allExchanges: readonly string[];
}

export const INITIAL_CLOUD_STATE: CloudState = {
  loaded: false,
  error: null,
  implemented: new Set(),
  requiresPassphrase: new Set(),
  connections: [],
  connectedExchanges: new Set(),
  allExchanges: [],
};

/**
 * Loads the exchanges and the user's links to them. If one of the two requests fails, returns only the error, so that
 * the old lists stay.
 */
export async function loadCloudState(): Promise<Partial<CloudState>> {
  try {
    const [known, linked] = await Promise.all([cryptoConnectionsApi.exchanges(), cryptoConnectionsApi.connections()]);
    const idsOf = (test: (exchange: (typeof known.exchanges)[number]) => boolean) =>
      new Set(known.exchanges.filter(test).map((exchange) => exchange.type));
    const connections = (linked.connections ?? []).map(readable);
    return {
      loaded: true,
      error: null,
      implemented: idsOf((exchange) => exchange.implemented),
      requiresPassphrase: idsOf((exchange) => exchange.requiresPassphrase),
      connections,
      connectedExchanges: new Set(connections.map((connection) => connection.exchange)),
      allExchanges: (known.all ?? []).filter((id) => typeof id === "string"),
    };
  } catch (failure) {
    return { loaded: true, error: failureWords(failure as ApiError) };
  }
}

/**
 * Throws if a connection has no exchange id, because such a connection can't be shown or unlinked. If it were left out,
 * the list would look complete.
 */
function readable(connection: CryptoConnectionInfo): CryptoConnectionInfo {
  const { exchange, exchangeName, label } = connection;
  if (typeof exchange !== "string") throw new Error("exchange");
  return { ...connection, exchangeName: textOrNull(exchangeName) ?? "", label: textOrNull(label) };
}

export async function unlinkExchange(exchange: string): Promise<void> {
  await cryptoConnectionsApi.disconnect(exchange);
  forgetAccount(accountOf(exchange));
}

const MAX_OTHERS = 40;

export function otherExchanges(all: readonly string[], connected: ReadonlySet<string>, search: string): string[] {
  const wanted = search.trim().toLowerCase();
  const shown = new Set(FEATURED_EXCHANGES.map((exchange) => exchange.id));
  return all
    .filter((id) => !shown.has(id) && !connected.has(id) && id.toLowerCase().includes(wanted))
    .slice(0, MAX_OTHERS);
}

/** Returns the text key of the error message, and the values that the text needs. */
export function connectErrorText(error: ApiError): [key: string, values?: { msg: string }] {
  const { status, code } = refusalOf(error) ?? {};
  if (code === "invalid_credentials")
    return [
      error.data?.fehlendesRecht === true
        ? "connectDialog.errorMissingPermission"
        : "connectDialog.errorInvalidCredentials",
    ];
  if (code === "passphrase_required") return ["connectDialog.errorValidation"];
  if (code === "exchange_not_supported") return ["connectDialog.errorNotImplemented"];
  if (status === 401) return ["connectDialog.errorNotLoggedIn"];
  return ["connectDialog.errorConnectFailed", { msg: failureWords(error) }];
}

/** Returns a text for errors that the user can do something about. For other errors, returns their code. */
export function failureWords(error: ApiError): string {
  const { status, code } = refusalOf(error) ?? {};
  if (status === 429) return t("cryptoTrade.err.rateLimit");
  if (code === "exchange_unreachable") return t("cryptoTrade.err.exchangeUnreachable");
  return code || error.message || "?";
}
