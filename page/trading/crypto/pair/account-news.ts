import type { PositionsStreamEvent } from "../../../../src/page-api/types";
import { onOtherAccount } from "../../../state/accounts/identity";
import { exchangeOfConnection } from "../../../state/accounts/symbols/crypto-catalogue";
import { type AccountTopic, exchangeWrites } from "../../../state/server/exchange-writes";
import { LIST_LAG_MS } from "../../../state/server/list-lag";
import { SharedSources } from "../../../state/shared-sources";
import { steadyNow } from "../../../state/when";

export type Exchange = string | null | undefined;

export const exchangeKey = (exchange: Exchange): string => exchange?.trim().toLowerCase() ?? "";

type Change = readonly AccountTopic[];

interface AccountNews {
  /** True if the server reports every change by itself. */
  isStreaming: boolean;
  /** What the exchange last reported as changed. */
  event?: Change;
  /** What the last command from this terminal may have changed. */
  written?: Change;
}

export interface AccountListener {
  /**
   * Called when the server starts or stops reporting changes. If the server already reports them when the listener is
   * added, also called immediately.
   */
  setStreaming(isStreaming: boolean): void;
  /** Called when something on the account has changed. */
  changed(): void;
  /** Called when a command may have changed the account, so that answers to earlier requests are outdated. */
  commanded(): void;
}

const accounts = new SharedSources(exchangeKey, openAccount);

/** Calls `listener` when the data in `reads` has changed on an exchange account. Returns a function to unsubscribe. */
export function followAccount(exchange: Exchange, listener: AccountListener, reads: Change): () => void {
  let last: AccountNews | undefined;
  const concerns = (change: Change | undefined) => change?.some((topic) => reads.includes(topic)) ?? false;
  return accounts.subscribe(exchange, (news) => {
    const { isStreaming, event, written } = last ?? { ...news, isStreaming: false };
    last = news;
    if (news.isStreaming !== isStreaming) listener.setStreaming(news.isStreaming);
    if (news.written !== written && concerns(news.written)) listener.commanded();
    if (news.event !== event && concerns(news.event)) listener.changed();
  });
}

/** Makes all views of the account load new data. Call when the outcome of a command or maker run is known. */
export const wakeExchange = (exchange: string): void =>
  exchangeWrites.send({ exchange, about: ["orders", "positions", "terms"] });

onOtherAccount((connectionId) => {
  const exchange = exchangeOfConnection(connectionId);
  if (exchange !== null) wakeExchange(exchange);
});

/** What has changed after each event of the stream. The events don't contain the new data itself. */
const EVENTS: ReadonlyMap<unknown, Change> = new Map([
  ["orders", ["orders"]],
  ["positionen", ["positions"]],
]);

/**
 * After a change, the account's data is read again after each of these times. Most exchanges list the change within the
 * first one, and all within the last one.
 */
const AGAIN_MS = [2000, LIST_LAG_MS];

/** Returns when the last change was made here or reported by the exchange, as a `steadyNow` time. */
export const lastChangeAt = (exchange: string): number =>
  accounts.sourceOf(exchange)?.changedAt() ?? Number.NEGATIVE_INFINITY;

/**
 * Returns how many ms to wait until the exchange's lists certainly contain all changes that were made here or that the
 * exchange has reported. 0 if they do already.
 */
export const unsettledFor = (exchange: string): number =>
  Math.max(0, lastChangeAt(exchange) + LIST_LAG_MS - steadyNow());

function openAccount(exchange: Exchange, tell: (news: AccountNews) => void) {
  const name = exchange?.trim() || "bitget";
  const isOwn = (other: unknown) => typeof other !== "string" || exchangeKey(other) === exchangeKey(name);
  let news: AccountNews = { isStreaming: false };
  let changedAt = Number.NEGATIVE_INFINITY;
  const change = (patch: Partial<AccountNews>) => {
    news = { ...news, ...patch };
    tell(news);
  };
  change({});
  const repeats = new Map<string, ReturnType<typeof setTimeout>[]>();
  /**
   * Reports the change again, so that views don't show the old data until their next poll. Waits until no more changes
   * of the same kind arrive, because each of them already makes the views load new data.
   */
  const repeatLater = (about: Change) => {
    changedAt = steadyNow();
    const kind = about.join();
    repeats.get(kind)?.forEach(clearTimeout);
    const repeat = () => change({ event: [...about] });
    repeats.set(
      kind,
      AGAIN_MS.map((ms) => setTimeout(repeat, ms)),
    );
  };
  const hear = ({ art, boerse }: PositionsStreamEvent) => {
    if (!isOwn(boerse)) return;
    if (art === "bereit" || art === "verbunden") change({ isStreaming: true });
    else if (art === "getrennt") change({ isStreaming: false });
    const event = EVENTS.get(art);
    if (!event) return;
    change({ event: [...event] });
    repeatLater(event);
  };
  const leaveWrites = exchangeWrites.add(({ exchange: at, about }) => {
    if (!isOwn(at)) return;
    change({ written: [...about] });
    repeatLater(about);
  });
  const stream = window.terminal?.cryptoStrom;
  // Without the stream, changes are found only by polling.
  const leaveStream = stream?.start ? stream.onEreignis?.(hear) : undefined;
  if (leaveStream) {
    // The stream may still be open from before the page was reloaded. Close it and open it again, because a stream
    // reports its state only when it opens.
    void stream?.stop(name);
    void stream?.start(name);
  }
  return {
    changedAt: () => changedAt,
    end: () => {
      for (const repeat of [...repeats.values()].flat()) clearTimeout(repeat);
      leaveWrites();
      if (!leaveStream) return;
      leaveStream();
      void stream?.stop(name);
    },
  };
}
