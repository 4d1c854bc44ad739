import { computePriceFreshness, isMetaTrader, type PriceFreshness } from "../../state/price-freshness/price-freshness";
import type { FreshnessClock } from "../../state/price-freshness/price-freshness-clock";
import type { FreshnessState } from "../../state/price-freshness/price-freshness-server";
import { type BridgeDataConnection, idOfBridgeData } from "../../state/server/bridge-routes";
import type { Connection } from "../../state/types";
import type { Tone } from "../../ui";

const STATUS_TONES: Record<string, Tone> = {
  connected: "success",
  waiting: "warning",
  offline: "danger",
  error: "danger",
};

/** Returns the colour for the bridge status that the server reports. Unclear states are grey. */
export const statusTone = (state: string): Tone => STATUS_TONES[state] ?? "neutral";

const NO_PROOF = new Set(["error", "unknown", "logged_out"]);

/**
 * Returns true if the state proves that a user is signed in. The server reports the bridge's state only to signed-in
 * users.
 */
export const isSignedIn = (state: string): boolean => !NO_PROOF.has(state);

/**
 * Returns true if the state proves that a user is signed in, or that no user is. Returns false for an unclear state.
 */
export const isVerdict = (state: string): boolean => isSignedIn(state) || state === "logged_out";

export interface AccountFreshness {
  entry: BridgeDataConnection;
  freshness: PriceFreshness;
}

interface FreshnessSummary {
  zustand: FreshnessState;
  /** "teils_zu" if the prices are fresh but some markets are closed, otherwise empty. */
  grund: string;
  accounts: AccountFreshness[];
}

/**
 * Returns the state of each MetaTrader account's prices, and the worst of these states. Returns null if there are no
 * accounts.
 */
export function summarizeFreshness(clock: FreshnessClock): FreshnessSummary | null {
  const connections = clock.snapshot.data?.connections;
  if (!Array.isArray(connections)) return null;
  const accounts = connections.filter(isMetaTrader).map((entry) => ({
    entry,
    freshness: computePriceFreshness(
      clock.snapshot,
      idOfBridgeData(entry) ?? "",
      undefined,
      clock.jetzt,
      clock.offline,
    ),
  }));
  if (accounts.length === 0) return null;
  const states = new Set(accounts.map(({ freshness }) => freshness.zustand));
  const zustand = (["still", "unbekannt", "frisch"] as const).find((state) => states.has(state)) ?? "markt_zu";
  const isPartly = accounts.some(({ freshness }) => freshness.grund === "teils_zu" || freshness.zustand === "markt_zu");
  return { zustand, grund: zustand === "frisch" && isPartly ? "teils_zu" : "", accounts };
}

/**
 * Returns the text key of the reason why the connection can't be used or sends no data. Returns null if there is no
 * problem.
 */
export function availabilityKey({ state, verfuegbarkeitGrund: reason }: Connection): string | null {
  const isHeard = reason === undefined || reason === "frisch";
  return state === "connected" && isHeard ? null : `status.verbindung.${reason ?? "nicht_verbunden"}`;
}
