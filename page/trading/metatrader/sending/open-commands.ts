import { isRecord } from "../../../../src/page-api/is-record";
import { AuthStore } from "../../../state/server/auth-store";
import { storedCommands } from "../../commands/stored-commands";
import { isEqualOrder, type SentCommand, withFewerLots } from "./command-traces";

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
  /** How many equal orders were carried out meanwhile: their positions are not this one's. */
  others: number;
  /** Under which the server lists what came of it. */
  relayId?: string | undefined;
  /** The bridge program that took it. */
  bridgeRun?: string | undefined;
  /** It was carried out in part, and only the account knows how much. */
  isPartly?: boolean | undefined;
}

const open = storedCommands<OpenCommand>("open-commands", repaired);

export const { store: OpenCommandsStore, get: openCommand, change: changeCommand, forget: forgetCommand } = open;

/** A close of this position that may still run. One that was carried out in part is over. */
export const openCloseOf = (account: string, ticket: string): OpenCommand | undefined =>
  Object.values(OpenCommandsStore.getState().commands).find(
    ({ sent, isPartly }) => !isPartly && sent.action !== "modify" && sent.account === account && sent.ticket === ticket,
  );

/** An account may take so long to list a position that its command has opened. */
const LISTED_WITHIN_MS = 5000;

const carriedOut: { sent: SentCommand; at: number }[] = [];

export function noteCommand(id: string, command: Omit<OpenCommand, "at" | "others">): void {
  const { sent } = command;
  const isUnlisted = (done: (typeof carriedOut)[number]) =>
    performance.now() - done.at < LISTED_WITHIN_MS && isEqualOrder(done.sent, sent);
  const others = carriedOut.filter(isUnlisted).length;
  open.note(id, { ...command, at: Date.now(), others });
}

/** What this command did must not pass for the trace of another one whose outcome nobody knows. */
export function noteCarriedOut(sent: SentCommand): void {
  carriedOut.push({ sent, at: performance.now() });
  if (carriedOut.length > 20) carriedOut.shift();
  open.replace((all) =>
    Object.fromEntries(
      Object.entries(all).flatMap(([id, command]) => {
        const left = leftBeside(sent, command);
        return left ? [[id, left]] : [];
      }),
    ),
  );
}

/** Nothing for what has lost its object: with a position, all that was to be done to it is over. */
function leftBeside(done: SentCommand, open: OpenCommand): OpenCommand | undefined {
  const { sent } = open;
  if (isEqualOrder(done, sent)) return { ...open, others: open.others + 1 };
  if (done.ticket === undefined || done.ticket !== sent.ticket || done.account !== sent.account) return open;
  if (done.action === "close") return undefined;
  return done.action === "part" ? { ...open, sent: withFewerLots(sent, done.size) } : open;
}

AuthStore.subscribe((user, last) => {
  if (user.userId !== last.userId) carriedOut.length = 0;
});

function repaired(entry: unknown): OpenCommand | undefined {
  if (!isRecord(entry) || !isRecord(entry.sent)) return undefined;
  const { account, action, symbol, side, size, before } = entry.sent;
  const areTexts = [account, action, symbol, side, entry.name, entry.panelId].every((text) => typeof text === "string");
  const areNumbers = [size, entry.at, entry.others].every((value) => typeof value === "number");
  return areTexts && areNumbers && (before === null || Array.isArray(before))
    ? (entry as unknown as OpenCommand)
    : undefined;
}
