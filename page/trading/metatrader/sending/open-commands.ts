import { isRecord } from "../../../../src/page-api/is-record";
import { isCurrent } from "../../../state/accounts/account-figures";
import { accountNewsNow } from "../../../state/accounts/account-news";
import { accountKey } from "../../../state/accounts/identity";
import type { MtPosition } from "../../../state/accounts/mt-position";
import { COMMAND_SHOWN_MS } from "../../../state/accounts/mt-positions";
import { awakeNow, worldTime } from "../../../state/when";
import { storedCommands } from "../../commands/stored-commands";
import { foundIn, type SentCommand, type Traced } from "./command-traces";

/** A command whose outcome isn't known yet. */
export interface OpenCommand extends Traced {
  /** The text that describes the command in messages, for example "Buy 0.10 EURUSD · Nordwind". */
  name: string;
  /** The name of the account when the command was sent. */
  accountName?: string | undefined;
  /** The account's `accountKey`. If another account signs in, its positions say nothing about this command. */
  of?: string | undefined;
  /** The panel from which the command was sent. */
  panelId: string;
  /** When the command was sent: a UTC time in ms, from `worldTime`. */
  at: number;
  /** The price to which a later command has moved the same stop or target. */
  movedOnTo?: number | undefined;
  /** The id under which the server lists the command's result. Only set if the command was sent through the server. */
  relayId?: string | undefined;
  /** The id of the bridge process that got the command. */
  bridgeRun?: string | undefined;
}

interface NewCommand extends Omit<OpenCommand, "sent" | "of" | "at" | "others"> {
  sent: Omit<SentCommand, "before">;
}

/** How long changes of a command that was already sent may wait until they are written. */
const WRITE_DELAY_MS = 50;

const open = storedCommands<OpenCommand>("terminal.user-mark.open-commands", repaired, "commands", WRITE_DELAY_MS);

export const { store: OpenCommandsStore, get: openCommand, change: changeCommand, forget: forgetCommand } = open;

/**
 * Returns true if a command that closes this position, or a part of it, may still be running. A command that was
 * carried out only in part doesn't count, because it has ended.
 */
export const mayBeClosing = (
  { commands }: { commands: Readonly<Record<string, OpenCommand>> },
  account: string,
  ticket: string,
): boolean =>
  Object.values(commands).some(
    ({ sent, isPartly }) => !isPartly && sent.action !== "modify" && sent.account === account && sent.ticket === ticket,
  );

/** The commands that were carried out in the last seconds. The account may not list their results yet. */
let carriedOut: readonly { command: OpenCommand; at: number }[] = [];

/**
 * A command for a position also stores the tickets of this many other positions, so that `followUp` recognises the
 * account later. These are the last positions in the account's list, because "close all" closes them last.
 */
const OTHERS_STORED = 20;

/** Notes a command. Call `OpenCommandsStore.flush` before the command is sent, so that the command is really stored. */
export function noteCommand(id: string, { sent, ...told }: NewCommand): void {
  const { positions, now } = accountNewsNow();
  const known = positions.get(sent.account);
  // Don't compare with an outdated list of positions: a position that is missing in the list, because it was opened
  // elsewhere a moment ago, would look like this command's result.
  const rows = isCurrent(known?.receivedAt, now) ? known?.rows : undefined;
  const before = rows ? lotsBefore(sent, rows) : null;
  carriedOut = carriedOut.filter(({ at }) => awakeNow() - at < COMMAND_SHOWN_MS);
  const unlisted = carriedOut.filter(({ command }) => !foundIn(rows ?? [], command));
  open.note(
    id,
    unlisted.reduce<OpenCommand>((noted, { command }) => adjustedFor(command, noted), {
      ...told,
      sent: { ...sent, before },
      of: accountKey(sent.account),
      at: worldTime(),
      others: 0,
    }),
  );
}

function lotsBefore({ ticket }: NewCommand["sent"], rows: readonly MtPosition[]): Record<string, number> {
  const others = rows.slice(-OTHERS_STORED);
  const needed = ticket ? [...others, ...rows.filter((row) => row.ticket === ticket)] : rows;
  return Object.fromEntries(needed.map((row) => [row.ticket, row.volume ?? 0]));
}

/** Call after a command was carried out, so that its result isn't taken for the result of a still unclear command. */
export function noteCarriedOut(id: string): void {
  const done = openCommand(id);
  forgetCommand(id);
  if (!done) return;
  carriedOut = [...carriedOut, { command: done, at: awakeNow() }];
  // If this command has closed its position, all other commands for the position are over, too.
  const isOver = ({ sent }: OpenCommand) => done.sent.action === "close" && isOfOnePosition(done.sent, sent);
  open.replace((all) =>
    Object.fromEntries(
      Object.entries(all).flatMap(([other, each]) => (isOver(each) ? [] : [[other, adjustedFor(done, each)]])),
    ),
  );
}

/**
 * The outcome of the command `open` is unknown, and the command `done` was carried out. Returns `open` with a note of
 * what `done` has changed, so that these changes aren't taken for the result of `open`.
 */
function adjustedFor({ sent: done, at }: OpenCommand, open: OpenCommand): OpenCommand {
  const { sent } = open;
  if (done.account !== sent.account || done.symbol !== sent.symbol) return open;
  if (done.level) {
    const isMovedOn = isOfOnePosition(done, sent) && done.level.kind === sent.level?.kind && at >= open.at;
    return isMovedOn ? { ...open, movedOnTo: done.level.price } : open;
  }
  if (done.action === "order" && sent.action === "order" && done.side === sent.side) {
    if (done.size === sent.size) return { ...open, others: open.others + 1 };
    return { ...open, otherLots: (open.otherLots ?? 0) + done.size };
  }
  // If one of the two commands is a partial close, the positions' new sizes don't show which command led to them. So
  // forget the earlier sizes.
  return done.action === "part" || sent.action === "part" ? { ...open, sent: { ...sent, before: null } } : open;
}

const isOfOnePosition = (a: SentCommand, b: SentCommand) =>
  a.ticket !== undefined && a.ticket === b.ticket && a.account === b.account;

function repaired(entry: unknown): OpenCommand | undefined {
  if (!isRecord(entry) || !isRecord(entry.sent)) return undefined;
  const { account, action, symbol, side, size, before } = entry.sent;
  const areTexts = [account, action, symbol, side, entry.name, entry.panelId].every((text) => typeof text === "string");
  const areNumbers = [size, entry.at, entry.others].every((value) => typeof value === "number");
  return areTexts && areNumbers && (before === null || isRecord(before))
    ? (entry as unknown as OpenCommand)
    : undefined;
}
