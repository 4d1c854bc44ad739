import { isRecord } from "../../../../src/page-api/is-record";
import { isCurrent } from "../../../state/accounts/account-figures";
import { accountNewsNow } from "../../../state/accounts/account-news";
import { accountKey } from "../../../state/accounts/identity";
import { COMMAND_SHOWN_MS } from "../../../state/accounts/mt-positions";
import { awakeNow, worldTime } from "../../../state/when";
import { storedCommands } from "../../commands/stored-commands";
import { foundIn, type SentCommand } from "./command-traces";

/** A command whose outcome isn't known yet, because it is on its way or because nobody has told. */
export interface OpenCommand {
  sent: SentCommand;
  /** Names side, size, symbol and account, as the user read it. */
  name: string;
  /** What the account is called. */
  accountName?: string | undefined;
  /** Whose it is, by `accountKey`: of another account's positions none is its trace. */
  of?: string | undefined;
  /** From where it was sent. */
  panelId: string;
  /** When it was sent, by the server's clock. */
  at: number;
  /** How many equal orders were carried out whose positions weren't listed before this one: they are not its own. */
  others: number;
  /** Of a change: the price to which a later one has moved the same level. */
  movedOnTo?: number | undefined;
  /** Under which the server lists what came of it. */
  relayId?: string | undefined;
  /** The bridge program that took it. */
  bridgeRun?: string | undefined;
  /** It was carried out in part, and only the account knows how much. */
  isPartly?: boolean | undefined;
}

interface NewCommand extends Omit<OpenCommand, "sent" | "of" | "at" | "others"> {
  sent: Omit<SentCommand, "before">;
}

const open = storedCommands<OpenCommand>("terminal.user-mark.open-commands", repaired);

export const { store: OpenCommandsStore, get: openCommand, change: changeCommand, forget: forgetCommand } = open;

/** Whether a close of this position may still run. One that was carried out in part is over. */
export const mayBeClosing = (
  { commands }: { commands: Readonly<Record<string, OpenCommand>> },
  account: string,
  ticket: string,
): boolean =>
  Object.values(commands).some(
    ({ sent, isPartly }) => !isPartly && sent.action !== "modify" && sent.account === account && sent.ticket === ticket,
  );

/** What was done a moment ago: the account may not have listed it yet. */
let carriedOut: readonly { command: OpenCommand; at: number }[] = [];

export function noteCommand(id: string, { sent, ...told }: NewCommand): void {
  const { positions, now } = accountNewsNow();
  const known = positions.get(sent.account);
  // An old list says nothing: what was opened elsewhere since would pass for the trace of this command.
  const rows = isCurrent(known?.toldAt, now) ? known?.rows : undefined;
  const before = rows ? Object.fromEntries(rows.map(({ ticket, volume }) => [ticket, volume ?? 0])) : null;
  carriedOut = carriedOut.filter(({ at }) => awakeNow() - at < COMMAND_SHOWN_MS);
  const unlisted = carriedOut.filter(({ command }) => !foundIn(rows ?? [], command));
  open.note(
    id,
    unlisted.reduce<OpenCommand>((noted, { command }) => beside(command, noted), {
      ...told,
      sent: { ...sent, before },
      of: accountKey(sent.account),
      at: worldTime(),
      others: 0,
    }),
  );
}

/** It was carried out. What it did must not pass for the trace of another one whose outcome nobody knows. */
export function noteCarriedOut(id: string): void {
  const done = openCommand(id);
  forgetCommand(id);
  if (!done) return;
  carriedOut = [...carriedOut, { command: done, at: awakeNow() }];
  // With a position, all that was to be done to it is over.
  const isOver = ({ sent }: OpenCommand) => done.sent.action === "close" && isOfOnePosition(done.sent, sent);
  open.replace((all) =>
    Object.fromEntries(
      Object.entries(all).flatMap(([other, each]) => (isOver(each) ? [] : [[other, beside(done, each)]])),
    ),
  );
}

/** As the command is judged once the other one was carried out. */
function beside({ sent: done, at }: OpenCommand, open: OpenCommand): OpenCommand {
  const { sent } = open;
  if (done.account !== sent.account || done.symbol !== sent.symbol) return open;
  if (done.level) {
    const isMovedOn = isOfOnePosition(done, sent) && done.level.kind === sent.level?.kind && at >= open.at;
    return isMovedOn ? { ...open, movedOnTo: done.level.price } : open;
  }
  if (done.action === "order" && sent.action === "order" && done.side === sent.side && done.size === sent.size)
    return { ...open, others: open.others + 1 };
  // What is left of another position may be as large as the order's own.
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
