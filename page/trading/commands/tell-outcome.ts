import { t } from "../../texts";
import { toast } from "../../ui";
import type { CommandOutcome } from "./outcome";
import { logProtokoll } from "./protocol-store";

export interface ToldCommand {
  /** The command's id. A new message about the same command replaces the old message. */
  id: string;
  /** Contains side, size, symbol and account. */
  name: string;
  /** The panel that sent the command. */
  panelId: string;
  /**
   * The key of the position that the command was for, unique across all accounts. Undefined for an order. A new message
   * replaces the panel's last message with the same `ticket`. Exception: a message about an unclear or partly done
   * command isn't replaced in this way.
   */
  ticket?: string | undefined;
  /** True if a failure message must stay until the user closes it, for example when a position could not be closed. */
  isVital?: boolean;
}

const SHOWN_MS = 5000;
/** Errors are shown longer than successes, because their texts are longer. */
const FAULT_SHOWN_MS = 12_000;

/** Shows a command's outcome in the panel that sent the command, or over the page if that panel is hidden. */
export function tellOutcome(
  { id, name, panelId, ticket, isVital }: ToldCommand,
  { result, message }: CommandOutcome,
  done: { title?: string; text: string },
): void {
  const last = lastOf(panelId, ticket);
  dropFault(panelId);
  if (result === "done") {
    // After an ignored press, a success doesn't replace the success before it. Otherwise, the user wouldn't see whether
    // another press has sent the same order after all.
    const told = toast.list();
    const isAfterIgnored = told.some((other) => other.id.startsWith(ignoredOf(panelId)));
    const isNext = isAfterIgnored && told.some((other) => other.id === last && other.tone === "success");
    toast.show({ ...done, id: isNext ? id : last, place: panelId, tone: "success", duration: SHOWN_MS });
    return;
  }
  const text = `${name}: ${message}`;
  const isOpen = result === "unclear" || result === "partly";
  if (isOpen) toast.dismiss(last);
  const duration = isOpen || isVital ? null : FAULT_SHOWN_MS;
  toast.show({ id: isOpen ? id : last, text, place: panelId, tone: "error", duration });
}

interface LearnedCommand extends Pick<ToldCommand, "id" | "panelId"> {
  text: string;
  /** True if the command was carried out, or if its order is waiting in the market. */
  isThere: boolean;
  /** The account and symbol, for the log. */
  where: string;
}

/**
 * The ids of the latest success messages of `tellLearned`, by panel id. Older messages are removed, so that they don't
 * cover the order ticket.
 */
const goodNews = new Map<string, string[]>();
const GOOD_NEWS_SHOWN = 2;

/**
 * Shows and logs the outcome of a command whose outcome was unclear at first. The message stays until the user closes
 * it, but of the success messages, only the latest stay (see `GOOD_NEWS_SHOWN`).
 */
export function tellLearned({ id, panelId, text, isThere, where }: LearnedCommand): void {
  logProtokoll(isThere ? "order" : "meldung", where, text);
  toast.show({ id, text, place: panelId, tone: isThere ? "success" : "warning", duration: null });
  if (!isThere) return;
  const ids = [...(goodNews.get(panelId) ?? []), id];
  goodNews.set(panelId, ids.slice(-GOOD_NEWS_SHOWN));
  for (const old of ids.slice(0, -GOOD_NEWS_SHOWN)) toast.dismiss(old);
}

/**
 * Corrects a failure message if it turns out to be wrong, for example because the position was closed after all.
 * `follow` must watch the position, call `say` with the corrected text, and return a function that stops watching.
 */
export function correctLater(
  panelId: string,
  ticket: string,
  follow: (say: (text: string) => void) => () => void,
): void {
  const id = lastOf(panelId, ticket);
  const isTold = () => toast.list().some((told) => told.id === id && told.tone === "error");
  if (!isTold()) return;
  const leave = follow((text) => {
    if (isTold()) toast.show({ id, text, place: panelId, tone: "success", duration: SHOWN_MS });
  });
  const end = toast.subscribe(() => {
    if (isTold()) return;
    end();
    leave();
  });
}

/**
 * Tells the user in the panel why nothing was sent. With `duration` null, the message stays until it is closed. If the
 * order before was carried out, its message stays, too. Otherwise, the user would think that nothing was sent at all.
 */
export function tellFault(panelId: string, text: string, duration: number | null = FAULT_SHOWN_MS): void {
  const last = lastOf(panelId);
  if (toast.list().some(({ id, tone }) => id === last && tone === "error")) toast.dismiss(last);
  toast.show({ id: faultOf(panelId), text, place: panelId, tone: "error", duration });
}

/** Removes the panel's `tellFault` message. Call when the situation that the message describes has changed. */
export const dropFault = (panelId: string): void => toast.dismiss(faultOf(panelId));

/**
 * Tells the user that a press sent no order because it came too soon after another order. Unlike a `tellFault` message,
 * this one stays when another order is carried out. Otherwise, who quickly buys twice and then sells would never learn
 * that only one purchase was sent. `isBehindOther` is true if the other order is for the other side. The message then
 * says "not sent" instead of "not every order was sent", even after further presses, because none for this side was.
 */
export const tellIgnoredPress = (panelId: string, order: string, isBehindOther: boolean): void => {
  const id = ignoredOf(panelId, order);
  const told = toast.list().find((other) => other.id === id)?.text;
  const text = isBehindOther
    ? t("trade.pressedBehindOther", { order })
    : (told ?? t("trade.pressedTooSoon", { order }));
  toast.show({ id, text, place: panelId, tone: "error", duration: FAULT_SHOWN_MS });
};

/**
 * Call when the same order was sent after all. If a message says "not sent" because a press was ignored, it then says
 * "not every order was sent". Otherwise, the user might believe the old message, and send the order again.
 */
export const correctIgnoredPress = (panelId: string, order: string): void => {
  const id = ignoredOf(panelId, order);
  const text = t("trade.pressedTooSoon", { order });
  if (toast.list().some((told) => told.id === id && told.text !== text))
    toast.show({ id, text, place: panelId, tone: "error", duration: FAULT_SHOWN_MS });
};

const ignoredOf = (panelId: string, order = "") => `ignored:${panelId}:${order}`;
const lastOf = (panelId: string, ticket = "") => `told:${panelId}:${ticket}`;
const faultOf = (panelId: string) => `fault:${panelId}`;
