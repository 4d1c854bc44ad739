import { HOSTS } from "../../page-api/hosts";
import { steadyNow } from "../../page-api/steady-clock";
import { exchange } from "../server/http-exchange";

/**
 * The two addresses of the server that the bridge connects to. There are two because some networks block one of them.
 * The bridge never gets any other address.
 */
export const BRIDGE_SERVER_URLS: readonly string[] = [HOSTS.productDomain, HOSTS.makerDomain].map(
  (domain) => `wss://bridge.${domain}/ws`,
);
export const PROBE_TIMEOUT_MS = 5_000;
export const MERK_MS = 10 * 60_000;

export interface BridgeServerChoice {
  url: string;
  /** True if `url` isn't the preferred address. */
  ausweich: boolean;
  /** The addresses that were probed for this choice. */
  geprueft: string[];
  quelle: "merker" | "probe" | "notbehelf" | "fehler";
}

export interface BridgeServerWahl {
  waehleBridgeServerUrl(suggestion?: string | null): Promise<BridgeServerChoice>;
  vergissBridgeServerWahl(): void;
}

export function createBridgeServerWahl(
  isReachable: (url: string) => Promise<boolean> = pruefeErreichbar,
): BridgeServerWahl {
  let merker: { url: string; ausweich: boolean; bis: number } | null = null;

  return {
    async waehleBridgeServerUrl(suggestion) {
      const candidates = kandidatenFuer(suggestion);
      if (merker && merker.bis > steadyNow() && candidates.includes(merker.url)) {
        return { url: merker.url, ausweich: merker.ausweich, geprueft: [], quelle: "merker" };
      }
      const geprueft: string[] = [];
      for (const url of candidates) {
        geprueft.push(url);
        if (!(await isReachable(url).catch(() => false))) continue;
        const ausweich = url !== candidates[0];
        merker = { url, ausweich, bis: steadyNow() + MERK_MS };
        return { url, ausweich, geprueft, quelle: "probe" };
      }
      // No address can be reached, so return the preferred one. The bridge keeps trying to connect, and the addresses
      // are tested again when the bridge next gets its key.
      return { url: candidates[0] as string, ausweich: false, geprueft, quelle: "notbehelf" };
    },
    vergissBridgeServerWahl() {
      merker = null;
    },
  };
}

/** Returns the allowed addresses, the preferred one first. A suggestion can only change their order. */
export function kandidatenFuer(suggestion?: string | null): string[] {
  const first = normalisiere(suggestion);
  return first ? [first, ...BRIDGE_SERVER_URLS.filter((url) => url !== first)] : [...BRIDGE_SERVER_URLS];
}

/** Returns the allowed address that equals `address`. An allowed host with another port, path or query is rejected. */
function normalisiere(address: unknown): string | undefined {
  const url = typeof address === "string" ? URL.parse(address) : null;
  return BRIDGE_SERVER_URLS.find((known) => known === url?.href);
}

/** Returns true for any HTTP response. Without a key the server refuses the request, but the server can be reached. */
export const pruefeErreichbar = async (address: string): Promise<boolean> => (await probe(address)) > 0;

/** Returns true if the service itself responds. A status of 500 or more comes from a gateway whose service is down. */
export async function isBridgeServerUp(ask: (url: string) => Promise<number> = probe): Promise<boolean> {
  const answers = await Promise.all(BRIDGE_SERVER_URLS.map((url) => ask(url)));
  return answers.some((status) => status > 0 && status < 500);
}

/** Returns the HTTP status of the response, or 0 if there was no response. */
async function probe(address: string): Promise<number> {
  const url = `https://${new URL(address).hostname}/`;
  const headers = { "User-Agent": "BrantelTerminal-Probe" };
  const limits = { timeoutMs: PROBE_TIMEOUT_MS, maxBytes: 0 };
  return (await exchange({ url, headers, cache: "no-store", redirects: "report", only200: true, ...limits })).status;
}
