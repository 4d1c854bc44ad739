import { isRecord } from "../../../../src/page-api/is-record";
import { COMMAND_SHOWN_MS } from "../../../state/accounts/mt-positions";
import { storedCommands } from "../../commands/stored-commands";
import { isEqualOrder, isListed, meetsOther, type SentCommand, withFewerLots } from "./command-traces";

/** A command whose outcome isn't known yet, because it is on its way or because nobody has told. */
export interface OpenCommand {
  sent: SentCommand;
  /** Names side, size, symbol and account, as the user read it. */
  name: string;
  /** What the account is called. */
  accountName?: string | undefined;
  /** From where it was sent. */
  panelId: string;
  /** When it was sent, by the computer's clock. */
  at: number;
  /** How many equal orders were carried out whose positions weren't listed before this one: they are not its own. */
  others: number;
  /** Another command has changed the lots of its symbol. */
  isMixed?: boolean | undefined;
  /** Of a change: the price to which a later one has moved the same level. */
  movedOnTo?: number | undefined;
  /** Under which the server lists what came of it. */
  relayId?: string | undefined;
  /** The bridge program that took it. */
  bridgeRun?: string | undefined;
  /** It was carried out in part, and only the account knows how much. */
  isPartly?: boolean | undefined;
}

const open = storedCommands<OpenCommand>("open-commands", repaired);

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

/** Whether the lots of the symbol may be another command's work, be it done, on its way or unclear. */
export const isBesideOthers = ({ sent, isMixed = false }: OpenCommand): boolean =>
  isMixed || Object.values(OpenCommandsStore.getState().commands).some((other) => meetsOther(sent, other.sent));

const carriedOut: { command: OpenCommand; at: number }[] = [];

export function noteCommand(id: string, command: Omit<OpenCommand, "at" | "others">): void {
  const unlisted = carriedOut.filter(({ at }) => performance.now() - at < COMMAND_SHOWN_MS);
  open.note(
    id,
    unlisted.reduce<OpenCommand>((noted, done) => beside(done.command, noted), {
      ...command,
      at: Date.now(),
      others: 0,
    }),
  );
}

/** It was carried out. What it did must not pass for the trace of another one whose outcome nobody knows. */
export function noteCarriedOut(id: string): void {
  const done = openCommand(id);
  forgetCommand(id);
  if (!done) return;
  carriedOut.push({ command: done, at: performance.now() });
  if (carriedOut.length > 20) carriedOut.shift();
  // With a position, all that was to be done to it is over.
  const isOver = ({ sent }: OpenCommand) => done.sent.action === "close" && isOfOnePosition(done.sent, sent);
  open.replace((all) =>
    Object.fromEntries(
      Object.entries(all).flatMap(([other, each]) => (isOver(each) ? [] : [[other, beside(done, each)]])),
    ),
  );
}

/** As the command is judged once the other one was carried out, of which the list before it may have known. */
function beside({ sent: done, at, others }: OpenCommand, open: OpenCommand): OpenCommand {
  const { sent } = open;
  if (sent.before && isListed(done, sent.before, others)) return open;
  if (isEqualOrder(done, sent)) return { ...open, others: open.others + 1 };
  if (meetsOther(sent, done)) return { ...open, isMixed: true };
  if (!isOfOnePosition(done, sent)) return open;
  const { level, action, size } = done;
  if (level && level.kind === sent.level?.kind && at >= open.at) return { ...open, movedOnTo: level.price };
  return action === "part" ? { ...open, sent: withFewerLots(sent, size) } : open;
}

const isOfOnePosition = (a: SentCommand, b: SentCommand) =>
  a.ticket !== undefined && a.ticket === b.ticket && a.account === b.account;

function repaired(entry: unknown): OpenCommand | undefined {
  if (!isRecord(entry) || !isRecord(entry.sent)) return undefined;
  const { account, action, symbol, side, size, before } = entry.sent;
  const areTexts = [account, action, symbol, side, entry.name, entry.panelId].every((text) => typeof text === "string");
  const areNumbers = [size, entry.at, entry.others].every((value) => typeof value === "number");
  return areTexts && areNumbers && (before === null || Array.isArray(before))
    ? (entry as unknown as OpenCommand)
    : undefined;
}
