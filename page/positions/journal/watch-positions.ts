import { followAccounts } from "../../state/accounts/account-news";
import { BrokerStore } from "../../state/accounts/broker-store";
import { accountKey } from "../../state/accounts/identity";
import { exchangeOfConnection } from "../../state/accounts/symbols/crypto-catalogue";
import { endOfAll } from "../../state/end-of-all";
import { subscribeCryptoPositions } from "../../trading/crypto/positions/positions-feed";
import { type HeldPositions, heldOnExchange, heldOnMetaTrader, positionEvents } from "./position-events";
import { ScreenshotQueue } from "./screenshot-queue";

/**
 * Takes a picture of a chart for the journal whenever a position is opened or closed, on any account. Positions in the
 * first list of an account don't count as opened. Returns a function that stops the pictures.
 */
export function watchJournalPositionEvents(log: (line: string) => void = () => {}): () => void {
  const queue = new ScreenshotQueue(log);
  return endOfAll([followMetaTrader(queue), followExchanges(queue), () => queue.end()]);
}

function followMetaTrader(queue: ScreenshotQueue): () => void {
  const known = new Map<string, { receivedAt: number; held: HeldPositions }>();
  return followAccounts(({ positions }) => {
    for (const [kontoId, { rows, receivedAt }] of positions) {
      const account = accountKey(kontoId);
      const last = known.get(account);
      // Use only new lists: when an account is disconnected, its old list becomes empty, but its positions stay open.
      if (receivedAt === undefined || receivedAt === last?.receivedAt) continue;
      const held = heldOnMetaTrader(rows);
      // Store the list even if the platform is still unknown. Otherwise, positions opened later wouldn't be recognised
      // as new.
      known.set(account, { receivedAt, held });
      const quelle = platformOf(kontoId);
      if (last && (quelle === "mt4" || quelle === "mt5"))
        for (const event of positionEvents({ quelle, kontoId }, last.held, held)) queue.add(event, kontoId);
    }
  });
}

const platformOf = (id: string) =>
  BrokerStore.getState()
    .connections.find((connection) => connection.id === id)
    ?.platform.toLowerCase();

function followExchanges(queue: ScreenshotQueue): () => void {
  const followed = new Map<string, () => void>();
  const known = new Map<string, HeldPositions>();
  const follow = (id: string, kontoId: string) =>
    subscribeCryptoPositions((reply) => {
      const held = heldOnExchange(reply);
      if (!held) return;
      const account = accountKey(id);
      const last = known.get(account);
      known.set(account, held);
      const target = { quelle: "bitget-futures", kontoId } as const;
      if (last) for (const event of positionEvents(target, last, held)) queue.add(event, id);
    }, kontoId);
  const look = () => {
    for (const { id, platform, enabled } of BrokerStore.getState().connections) {
      const exchange = platform === "crypto" && enabled !== false ? exchangeOfConnection(id) : null;
      if (exchange && !followed.has(exchange)) followed.set(exchange, follow(id, exchange));
    }
  };
  look();
  const leave = BrokerStore.subscribe(look);
  return () => {
    leave();
    for (const end of followed.values()) end();
  };
}
