import { createClock } from "../clock";
import { createMarket } from "../market";
import { createExchanges } from "./index";
import type { ClientConnection, Venue } from "./venue";

/**
 * Simulates the exchanges without a network, so that tests can simulate hours within a moment. Assign `globals` to the
 * global scope, so that the page's requests and sockets go directly to these exchanges.
 */
export class InstantNetwork {
  readonly clock = createClock();
  readonly market = createMarket({ seed: 3, clock: this.clock });
  readonly exchanges = createExchanges({ clock: this.clock, market: this.market });
  isDown = false;
  /** The answer to all REST requests. Null: requests never get an answer. Undefined: the exchange answers. */
  refusal: (() => Response) | null | undefined;
  readonly requests: string[] = [];
  opened = 0;

  get globals() {
    const network = this;
    return {
      window: new EventTarget(),
      fetch: async (url: string, { signal }: { signal: AbortSignal }) => {
        network.requests.push(url);
        if (network.refusal === null)
          return new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
        if (network.isDown) throw new Error("offline");
        if (network.refusal) return network.refusal();
        const { status = 200, headers, body } = network._venueOf(url).read(url);
        return Response.json(body, { status, headers: headers as Record<string, string> });
      },
      WebSocket: class {
        onopen?: () => void;
        onmessage?: (event: { data: string }) => void;
        onclose?: () => void;
        readonly send: (text: string) => void;
        private readonly _end: () => void;
        constructor(address: string) {
          network.opened++;
          const line: ClientConnection = { send: (data) => this.onmessage?.({ data }), close: () => this.close() };
          const take = network.isDown ? undefined : network._venueOf(address).connect(address, line);
          this.send = (text) => take?.(text);
          this._end = () => take?.(undefined);
          setTimeout(() => (take ? this.onopen?.() : this.onclose?.()));
        }
        close() {
          this._end();
          setTimeout(() => this.onclose?.());
        }
      },
    };
  }

  private _venueOf(address: string): Venue {
    const { hostname } = new URL(address);
    const venue = Object.values<Venue>({ ...this.exchanges }).find(({ hosts }) => hosts.includes(hostname));
    if (!venue) throw new Error(`Nobody answers at ${hostname}`);
    return venue;
  }
}
