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

/** What the server says of the bridge, as a colour; grey for all that is no verdict. */
export const statusTone = (state: string): Tone => STATUS_TONES[state] ?? "neutral";

const NO_PROOF = new Set(["error", "unknown", "logged_out"]);

/** The server speaks of a bridge to signed-in users only. */
export const isSignedIn = (state: string): boolean => !NO_PROOF.has(state);

/** Whether the server has said if somebody is signed in. */
export const isVerdict = (state: string): boolean => isSignedIn(state) || state === "logged_out";

export interface AccountFreshness {
  entry: BridgeDataConnection;
  freshness: PriceFreshness;
}

interface FreshnessSummary {
  zustand: FreshnessState;
  /** "teils_zu" when the prices are fresh, and some markets rest. */
  grund: string;
  accounts: AccountFreshness[];
}

/** Each MetaTrader account's prices, and the worst word that must stand for all of them; null without accounts. */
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

/** The key of the text that says why the connection can't be used, or isn't heard of; none while all is well. */
export function availabilityKey({ state, verfuegbarkeitGrund: reason }: Connection): string | null {
  const isHeard = reason === undefined || reason === "frisch";
  return state === "connected" && isHeard ? null : `status.verbindung.${reason ?? "nicht_verbunden"}`;
}
