import { isCurrent } from "../../state/accounts/account-figures";
import { nameOfAccount } from "../../state/accounts/account-name";
import { followAccounts } from "../../state/accounts/account-news";
import { type MtPosition, ticketKey } from "../../state/accounts/mt-position";
import { steadyNow } from "../../state/when";
import { t } from "../../texts";
import { isTooLate, pressedOnceFree } from "../../trading/commands/press";
import { type CommandPlace, CommandsStore, runningAt, whileFree } from "../../trading/commands/running-commands";
import type { Learned } from "../../trading/metatrader/sending/command-traces";
import { mtResultText } from "../../trading/metatrader/sending/mt-command-texts";
import { unheardOutcome } from "../../trading/metatrader/sending/mt-commands";
import type { OpenCommand } from "../../trading/metatrader/sending/open-commands";
import { closeAmongOthers, hasGone, restOnMt4 } from "../../trading/metatrader/sending/position-commands";
import type { CloseAllPosition, ClosedPosition } from "./close-all-rules";

export const CLOSE_ALL = "close-all";

type Tell = (closed: readonly ClosedPosition[]) => void;
type Note = (outcome: ClosedPosition) => void;

/**
 * The latest outcome of each position. The message to the user is always made from all outcomes. If a late outcome were
 * shown alone, the user would no longer see which positions are still open.
 */
const outcomes = new Map<string, ClosedPosition & { round: number }>();
let isClosing = false;
let rounds = 0;
let leaveAccounts = () => {};

/**
 * Closes all these positions at the same time, each by its ticket. Skips a position while an earlier command to close
 * it waits for its answer. If the outcome of an earlier command is unclear, sends a new command: the dialog has warned
 * the user that such a position is closed once more. `tell` is called when all answers have arrived, and again whenever
 * a later outcome becomes known.
 */
export async function closePositionsBulk(positions: readonly CloseAllPosition[], tell: Tell): Promise<void> {
  const note = noteFor(tell);
  leaveAccounts();
  outcomes.clear();
  isClosing = true;
  const known: MtPosition[] = [...positions];
  await Promise.all(positions.map((position) => closeOne(position, known, note)));
  findGone(known, note);
  isClosing = false;
  tell([...outcomes.values()]);
}

/**
 * Reports that it is unclear whether a position was closed, because the page was reloaded before the answer arrived.
 * Call the returned function once the outcome is known.
 */
export function resumeClosing({ sent, accountName = sent.account }: OpenCommand, tell: Tell): (found: Learned) => void {
  const { account, ticket = "", symbol, action } = sent;
  const one = {
    position: { connectionId: account, ticket, symbol },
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
    // Once a position is closed, ignore all other outcomes: they are outdated.
    if (known?.result === "done") return;
    // An older command's outcome doesn't replace a newer one's, unless the older command has closed the position.
    if (known && known.round > round && outcome.result !== "done") return;
    outcomes.set(key, { ...outcome, round });
    if (!isClosing) tell([...outcomes.values()]);
  };
}

/** `known` contains all positions that the question has shown, and the rests of those that were partly closed since. */
async function closeOne(asked: CloseAllPosition, known: MtPosition[], note: Note): Promise<void> {
  const account = asked.connectionId;
  const pressedAt = steadyNow();
  await partClosed({ account, ticket: asked.ticket });
  // If MetaTrader 4 has closed a part of the position, the rest has a new ticket.
  const rest = restOnMt4(asked, known);
  if (rest) known.push(rest);
  const ticket = rest?.ticket ?? asked.ticket;
  const position = { ...asked, ticket };
  const one = { position, account: nameOfAccount(account, account) };
  const noteResult = (result: ClosedPosition["result"], message: string, isRelayed = false) =>
    note({ ...one, result, message, isRelayed });
  const close = async () => {
    if (hasGone(position)) return noteResult("gone", "");
    const outcome = await closeAmongOthers(position, CLOSE_ALL, (found) => note({ ...one, ...learned(found) }));
    noteResult(outcome.result, outcome.message, outcome.via === "server");
  };
  const place = { account, ticket };
  try {
    if (isTooLate(pressedOnceFree(pressedAt))) return noteResult("unsent", t("trade.tooLate"));
    if (!(await whileFree(place, { action: "close" }, close))) noteResult("unsent", t("chart.posBusy"));
  } catch (error) {
    // The command may have been sent before the error.
    noteResult("unclear", error instanceof Error ? error.message : String(error));
  }
}

/** Resolves when no partial close of the position is running any more, so that the rest can be closed. */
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

/** How long `findGone` watches the accounts, because an account can still list a position that was just closed. */
const LISTED_MS = 10_000;

/**
 * Changes a position's outcome from "refused" to "gone" if the position is missing in the account's next lists. A
 * broker also refuses a close if the position was already closed elsewhere. But if MetaTrader 4 has closed only a part of
 * the position, the rest is still open under a new ticket. For `known`, see `closeOne`.
 */
function findGone(known: readonly MtPosition[], note: Note): void {
  if (![...outcomes.values()].some(({ result }) => result === "refused")) return;
  const leave = followAccounts(({ positions, now }) => {
    for (const outcome of outcomes.values()) {
      const { connectionId, ticket } = outcome.position;
      const account = positions.get(connectionId);
      if (outcome.result !== "refused" || !account || !isCurrent(account.receivedAt, now)) continue;
      const asked = known.find((position) => position.connectionId === connectionId && position.ticket === ticket);
      const isOpen = account.rows.some((row) => row.ticket === ticket) || (asked && restOnMt4(asked, known));
      if (!isOpen) note({ ...outcome, result: "gone", message: "" });
    }
  });
  const timer = setTimeout(() => leaveAccounts(), LISTED_MS);
  leaveAccounts = () => {
    clearTimeout(timer);
    leave();
    leaveAccounts = () => {};
  };
}
