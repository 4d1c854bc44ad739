import { isCurrent } from "../../state/accounts/account-figures";
import { nameOfAccount } from "../../state/accounts/account-name";
import { followAccounts } from "../../state/accounts/account-news";
import { ticketKey } from "../../state/accounts/mt-position";
import { steadyNow } from "../../state/when";
import { t } from "../../texts";
import { isTooLate, pressedOnceFree } from "../../trading/commands/press";
import { type CommandPlace, CommandsStore, runningAt, whileFree } from "../../trading/commands/running-commands";
import type { Learned } from "../../trading/metatrader/sending/command-traces";
import { mtResultText } from "../../trading/metatrader/sending/mt-command-texts";
import { unheardOutcome } from "../../trading/metatrader/sending/mt-commands";
import type { OpenCommand } from "../../trading/metatrader/sending/open-commands";
import { closeAmongOthers, hasGone } from "../../trading/metatrader/sending/position-commands";
import type { CloseAllPosition, ClosedPosition } from "./close-all-rules";

export const CLOSE_ALL = "close-all";

type Tell = (closed: readonly ClosedPosition[]) => void;
type Note = (outcome: ClosedPosition) => void;

/**
 * What came of each position the last time that all were closed. What is learned late of an earlier time joins it: told
 * alone, it would take the place of what is still open.
 */
const outcomes = new Map<string, ClosedPosition & { round: number }>();
let isClosing = false;
let rounds = 0;
let leaveAccounts = () => {};

/**
 * Closes them all at once, each by its own ticket, also those of which an earlier close may still run: only what is being
 * closed at this moment is left alone. `tell` is called when every answer is there, and again whenever something more has
 * become known.
 */
export async function closePositionsBulk(positions: readonly CloseAllPosition[], tell: Tell): Promise<void> {
  const note = noteFor(tell);
  leaveAccounts();
  outcomes.clear();
  isClosing = true;
  await Promise.all(positions.map((position) => closeOne(position, note)));
  findGone(note);
  isClosing = false;
  tell([...outcomes.values()]);
}

/** Takes up one that was being closed when the page ended; answers who hears what is learned of it. */
export function resumeClosing({ sent, accountName = sent.account }: OpenCommand, tell: Tell): (found: Learned) => void {
  const { account, ticket = "", symbol, action } = sent;
  const one = {
    position: { connectionId: account, ticket, symbol, profit: null, currency: null },
    account: accountName,
  };
  const note = noteFor(tell);
  note({ ...one, result: "unclear", message: unheardOutcome(action).message, isRelayed: false });
  return (found) => note({ ...one, ...learned(found) });
}

function noteFor(tell: Tell): Note {
  const round = ++rounds;
  return (outcome) => {
    const key = ticketKey(outcome.position.connectionId, outcome.position.ticket);
    const known = outcomes.get(key);
    // What a later command has closed is no news any more.
    if (known?.result === "done") return;
    // That an earlier close failed says nothing of the later one.
    if (known && known.round > round && outcome.result !== "done") return;
    outcomes.set(key, { ...outcome, round });
    if (!isClosing) tell([...outcomes.values()]);
  };
}

async function closeOne(position: CloseAllPosition, note: Note): Promise<void> {
  const { connectionId: account, ticket } = position;
  const one = { position, account: nameOfAccount(account, account) };
  const told = (result: ClosedPosition["result"], message: string, isRelayed = false) =>
    note({ ...one, result, message, isRelayed });
  const close = async () => {
    if (hasGone(position)) return told("gone", "");
    const outcome = await closeAmongOthers(position, CLOSE_ALL, (found) => note({ ...one, ...learned(found) }));
    told(outcome.result, outcome.message, outcome.via === "server");
  };
  const place = { account, ticket };
  const pressedAt = steadyNow();
  try {
    await partClosed(place);
    if (isTooLate(pressedOnceFree(pressedAt))) return told("unsent", t("trade.tooLate"));
    if (!(await whileFree(place, { action: "close" }, close))) told("unsent", t("chart.posBusy"));
  } catch (error) {
    // It may have been sent by then.
    told("unclear", error instanceof Error ? error.message : String(error));
  }
}

/** What is left once the part is closed must be closed, too. */
const partClosed = (place: CommandPlace): Promise<void> =>
  new Promise((resolve) => {
    const isOver = (state: Parameters<typeof runningAt>[0]) => runningAt(state, place)?.action !== "part";
    if (isOver(CommandsStore.getState())) return resolve();
    const leave = CommandsStore.subscribe((state) => {
      if (!isOver(state)) return;
      leave();
      resolve();
    });
  });

function learned(found: Learned): Pick<ClosedPosition, "result" | "message" | "isRelayed"> {
  if (found && "filled" in found) {
    return { result: "partly", message: mtResultText({ error: "retcode_10010" }, ""), isRelayed: false };
  }
  return { result: found ? (found.ran ? "done" : "refused") : "gone", message: "", isRelayed: false };
}

/** By then every source has left out what is closed. */
const LISTED_MS = 10_000;

/** A broker refuses to close what was closed elsewhere meanwhile: the account's next lists tell the two apart. */
function findGone(note: Note): void {
  if (![...outcomes.values()].some(({ result }) => result === "refused")) return;
  const leave = followAccounts(({ positions, now }) => {
    for (const outcome of outcomes.values()) {
      const { connectionId, ticket } = outcome.position;
      const account = positions.get(connectionId);
      if (outcome.result !== "refused" || !account || !isCurrent(account.toldAt, now)) continue;
      if (!account.rows.some((row) => row.ticket === ticket)) note({ ...outcome, result: "gone", message: "" });
    }
  });
  const timer = setTimeout(() => leaveAccounts(), LISTED_MS);
  leaveAccounts = () => {
    clearTimeout(timer);
    leave();
    leaveAccounts = () => {};
  };
}
