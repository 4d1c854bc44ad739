import { useMemo, useState } from "react";
import { SettingsStore } from "../../state/settings-store";
import { useAnswer } from "../../state/use-answer";
import { useNow } from "../../state/use-now";
import { worldTime } from "../../state/when";
import { FavoritesStore } from "../../state/workspace/favorites-store";
import { fetchNearDays } from "../events/event-client";
import { lacksSources } from "../events/event-window";
import { type EventLoad, useEventWindow } from "../events/use-event-window";
import {
  ACTIVE_MS,
  type BannerEvent,
  type CountdownStatus,
  countdownStatus,
  pickBannerEvents,
  toBannerEvents,
} from "./banner-events";
import { readDismissedNewsEvents, writeDismissedNewsEvents } from "./banner-storage";
import { fetchMarketReaction, MARKET_REACTION_POLL_MS, type MarketReaction, reactionSymbols } from "./market-reaction";

const BANNER_RELOAD_MIN_MS = 60_000;
const CLOCK_MS = 5000;

/** The event that the banner shows, with its simultaneous events. */
export interface Countdown {
  focus: BannerEvent;
  /** All simultaneous events. `focus` comes first. */
  events: readonly BannerEvent[];
  status: Exclude<CountdownStatus, "past" | "upcoming">;
  secondsToEvent: number;
  /** The age of the calendar data in ms, while the calendar can't be loaded. Otherwise null. */
  age: number | null;
  reactions: readonly MarketReaction[];
  setFocus(id: string): void;
  /** Hides the countdown until the event's status changes. */
  dismiss(): void;
}

interface Banner {
  load: EventLoad<unknown>;
  now: number;
  countdown: Countdown | null;
  /** True if the user may miss an event, because the calendar can't be loaded or is incomplete. */
  isBlind: boolean;
}

export function useBanner(): Banner {
  const load = useEventWindow({ key: "", ask: fetchNearDays, everyMs: BANNER_RELOAD_MIN_MS });
  const stamp = useNow(CLOCK_MS);
  const now = worldTime(stamp);
  const favourites = FavoritesStore((state) => state.symbols);
  const withLowImpact = SettingsStore((state) => state.newsAuchKleine);
  const [focusId, setFocus] = useState<string | null>(null);
  const [dismissed, setDismissed] = useState(readDismissedNewsEvents);

  const all = useMemo(() => (load.window ? toBannerEvents(load.window) : []), [load.window]);
  const group = pickBannerEvents(all, now, favourites, withLowImpact);
  const found = group ? [group.haupt, ...group.gleichzeitig] : [];
  const focus = found.find(({ id }) => id === focusId) ?? found[0];
  const reactions = useMarketReaction(focus, favourites, now);

  const isBlind = load.failure !== null || (!focus && load.window !== null && lacksSources(load.window));
  const silent = { load, now: stamp, countdown: null, isBlind };
  if (!focus || focus.time === null) return silent;
  const { status, secondsToEvent } = countdownStatus(focus.time, now);
  const key = `${focus.id}:${status}`;
  if (status === "past" || status === "upcoming" || dismissed.has(key)) return silent;
  const dismiss = () => {
    const next = new Set(dismissed).add(key);
    setDismissed(next);
    writeDismissedNewsEvents(next);
  };
  // A known event takes place even if the calendar can't be loaded. So keep the countdown, and show how old its data
  // is.
  const age = load.failure && Math.max(0, stamp - load.receivedAt);
  const events = [focus, ...found.filter((event) => event !== focus)];
  const countdown = { focus, events, status, secondsToEvent, age, reactions, setFocus, dismiss };
  return { load, now: stamp, countdown, isBlind };
}

const NOTHING: readonly MarketReaction[] = [];

/**
 * Polls the markets' reaction for half an hour after an event. After a failed request, the last reaction stays visible.
 */
function useMarketReaction(event: BannerEvent | undefined, favourites: readonly string[], now: number) {
  const time = event?.time ?? null;
  const isOpen = time !== null && now >= time && now - time <= ACTIVE_MS;
  const symbols = event && isOpen ? reactionSymbols(event, favourites).join(",") : "";
  const source = {
    everyMs: MARKET_REACTION_POLL_MS,
    restsHidden: true,
    ask: () => fetchMarketReaction(time ?? 0, symbols.split(",")),
  };
  return useAnswer(`${event?.id} ${time}`, symbols === "" ? null : source, symbols).value ?? NOTHING;
}
