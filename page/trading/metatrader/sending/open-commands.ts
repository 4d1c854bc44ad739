import { isRecord } from "../../../../src/page-api/is-record";
import { storedCommands } from "../../commands/stored-commands";
import { isEqualOrder, isOrderListed, type SentCommand, withFewerLots } from "./command-traces";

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

/** What an order is judged by: a position that is being closed isn't lost to the order against it. */
export const besideCloses = (sent: SentCommand): SentCommand => ({
  ...sent,
  before:
    sent.before?.map((held) => {
      const isOpposite = held.side !== sent.side;
      return isOpposite && mayBeClosing(OpenCommandsStore.getState(), sent.account, held.ticket)
        ? { ...held, lots: 0 }
        : held;
    }) ?? null,
});

/** An account may take so long to list a position that its command has opened. */
const LISTED_WITHIN_MS = 5000;

const carriedOut: { command: OpenCommand; at: number }[] = [];

export function noteCommand(id: string, command: Omit<OpenCommand, "at" | "others">): void {
  const others = carriedOut.filter(
    (done) => performance.now() - done.at < LISTED_WITHIN_MS && isOtherOrder(done.command, command.sent),
  ).length;
  open.note(id, { ...command, at: Date.now(), others });
}

/** It was carried out. What it did must not pass for the trace of another one whose outcome nobody knows. */
export function noteCarriedOut(id: string): void {
  const command = openCommand(id);
  forgetCommand(id);
  if (!command) return;
  carriedOut.push({ command, at: performance.now() });
  if (carriedOut.length > 20) carriedOut.shift();
  open.replace((all) =>
    Object.fromEntries(
      Object.entries(all).flatMap(([other, each]) => {
        const left = leftBeside(command, each);
        return left ? [[other, left]] : [];
      }),
    ),
  );
}

/** Whether its position may turn up beside that of an equal order. One that stood there before is known. */
const isOtherOrder = ({ sent, others }: OpenCommand, order: SentCommand): boolean =>
  isEqualOrder(sent, order) && !isOrderListed(sent, order.before ?? [], others);

/** Nothing for what has lost its object: with a position, all that was to be done to it is over. */
function leftBeside(done: OpenCommand, open: OpenCommand): OpenCommand | undefined {
  const { action, account, ticket, level, size } = done.sent;
  const { sent } = open;
  if (isOtherOrder(done, sent)) return { ...open, others: open.others + 1 };
  if (ticket === undefined || account !== sent.account) return open;
  if (sent.action === "order" && action !== "modify")
    return done.sent.side === sent.side ? open : { ...open, sent: withFewerLots(sent, ticket, size) };
  if (ticket !== sent.ticket) return open;
  if (action === "close") return undefined;
  if (level && level.kind === sent.level?.kind && done.at >= open.at) return { ...open, movedOnTo: level.price };
  return action === "part" ? { ...open, sent: withFewerLots(sent, ticket, size) } : open;
}

function repaired(entry: unknown): OpenCommand | undefined {
  if (!isRecord(entry) || !isRecord(entry.sent)) return undefined;
  const { account, action, symbol, side, size, before } = entry.sent;
  const areTexts = [account, action, symbol, side, entry.name, entry.panelId].every((text) => typeof text === "string");
  const areNumbers = [size, entry.at, entry.others].every((value) => typeof value === "number");
  return areTexts && areNumbers && (before === null || Array.isArray(before))
    ? (entry as unknown as OpenCommand)
    : undefined;
}
