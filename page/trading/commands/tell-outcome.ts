import { toast } from "../../ui";
import type { CommandOutcome } from "./outcome";
import { logProtokoll } from "./protocol-store";

export interface ToldCommand {
  /** Of the command: what is learned of it later takes the place of what was told first. */
  id: string;
  /** Names side, size, symbol and account. */
  name: string;
  /** The panel that it was sent from. */
  panelId: string;
  /**
   * The position that it was for, told from those of other accounts. What is told of one position, or of orders, takes the
   * place of what was said before.
   */
  ticket?: string | undefined;
  /** A failure must not be overlooked, as of a close: the trader would believe that he is out. */
  isVital?: boolean;
}

const SHOWN_MS = 5000;
/** It says more, and whoever pressed looked elsewhere by then. */
const FAULT_SHOWN_MS = 12_000;

/** The one place that tells what became of a command: at the panel that sent it while that is seen, else over the page. */
export function tellOutcome(
  { id, name, panelId, ticket, isVital }: ToldCommand,
  { result, message }: CommandOutcome,
  done: { title?: string; text: string },
): void {
  const last = lastOf(panelId, ticket);
  dropFault(panelId);
  if (result === "done") {
    toast.show({ ...done, id: last, place: panelId, tone: "success", duration: SHOWN_MS });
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
  /** It was carried out, or lies in the market. */
  isThere: boolean;
  /** Account and symbol, for the log. */
  where: string;
}

/** By panel: the good news that wait to be read. More of them would push the ticket itself out of sight. */
const goodNews = new Map<string, string[]>();
const GOOD_NEWS_SHOWN = 2;

/** What became of a command that was unclear. It stays until it is read, and the log keeps it. */
export function tellLearned({ id, panelId, text, isThere, where }: LearnedCommand): void {
  logProtokoll(isThere ? "order" : "meldung", where, text);
  toast.show({ id, text, place: panelId, tone: isThere ? "success" : "warning", duration: null });
  if (!isThere) return;
  const ids = [...(goodNews.get(panelId) ?? []), id];
  goodNews.set(panelId, ids.slice(-GOOD_NEWS_SHOWN));
  for (const old of ids.slice(0, -GOOD_NEWS_SHOWN)) toast.dismiss(old);
}

/**
 * A failure that stays until it is read may be overtaken by then: `follow` is given what to say in its place, and answers
 * how to end it. It ends with the message.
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

/** Why nothing was sent, at the panel where it was wanted. Without a duration it stays until it was read. */
export function tellFault(panelId: string, text: string, duration: number | null = FAULT_SHOWN_MS): void {
  toast.dismiss(lastOf(panelId));
  toast.show({ id: faultOf(panelId), text, place: panelId, tone: "error", duration });
}

/** What it was about has changed. */
export const dropFault = (panelId: string): void => toast.dismiss(faultOf(panelId));

const lastOf = (panelId: string, ticket = "") => `told:${panelId}:${ticket}`;
const faultOf = (panelId: string) => `fault:${panelId}`;
