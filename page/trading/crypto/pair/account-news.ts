import type { PositionsStreamEvent } from "../../../../src/page-api/types";
import { onOtherAccount } from "../../../state/accounts/identity";
import { exchangeOfConnection } from "../../../state/accounts/symbols/crypto-catalogue";
import { type AccountTopic, exchangeWrites } from "../../../state/server/exchange-writes";
import { SharedSources } from "../../../state/shared-sources";

export type Exchange = string | null | undefined;

export const exchangeKey = (exchange: Exchange): string => exchange?.trim().toLowerCase() ?? "";

type Change = readonly AccountTopic[];

interface AccountNews {
  /** The server tells of every change by itself. */
  isStreaming: boolean;
  /** What the exchange has told of last. */
  event?: Change;
  /** What a command of this terminal may have changed last. */
  written?: Change;
}

export interface AccountListener {
  /** Also at once, when it is so already. */
  setStreaming(isStreaming: boolean): void;
  /** Something on the account is other than it was. */
  changed(): void;
  /** A command from here may have changed it: what was asked for before tells nothing any more. */
  commanded(): void;
}

const accounts = new SharedSources(exchangeKey, openAccount);

const ALL: Change = ["orders", "positions", "terms"];

/** Wakes whoever reads from an exchange account when something has changed of what he reads. */
export function followAccount(exchange: Exchange, listener: AccountListener, reads = ALL): () => void {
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

/** All who read from the account ask anew: it is known by now what became of a command, or of a run. */
export const wakeExchange = (exchange: string): void => exchangeWrites.send({ exchange, about: ALL });

onOtherAccount((connectionId) => {
  const exchange = exchangeOfConnection(connectionId);
  if (exchange !== null) wakeExchange(exchange);
});

/** The stream tells that something has changed, never what it is now. */
const EVENTS: ReadonlyMap<unknown, Change> = new Map([
  ["orders", ["orders"]],
  ["positionen", ["positions"]],
]);

function openAccount(exchange: Exchange, tell: (news: AccountNews) => void) {
  const name = exchange?.trim() || "bitget";
  const isOwn = (other: unknown) => typeof other !== "string" || exchangeKey(other) === exchangeKey(name);
  let news: AccountNews = { isStreaming: false };
  const change = (patch: Partial<AccountNews>) => {
    news = { ...news, ...patch };
    tell(news);
  };
  change({});
  const hear = ({ art, boerse }: PositionsStreamEvent) => {
    if (!isOwn(boerse)) return;
    if (art === "bereit" || art === "verbunden") change({ isStreaming: true });
    else if (art === "getrennt") change({ isStreaming: false });
    const event = EVENTS.get(art);
    if (event) change({ event: [...event] });
  };
  const leaveWrites = exchangeWrites.add(({ exchange: at, about }) => isOwn(at) && change({ written: [...about] }));
  const stream = window.terminal?.cryptoStrom;
  // Without the stream the polls do all the work.
  const leaveStream = stream?.start ? stream.onEreignis?.(hear) : undefined;
  if (leaveStream) {
    // One that a page before this one had opened is still open, and tells only at its beginning that it is.
    void stream?.stop(name);
    void stream?.start(name);
  }
  return {
    end: () => {
      leaveWrites();
      if (!leaveStream) return;
      leaveStream();
      void stream?.stop(name);
    },
  };
}
