import { nameOfAccount } from "../../../state/accounts/account-name";
import { refreshBridgeData } from "../../../state/accounts/bridge-data";
import { ticketKey } from "../../../state/accounts/mt-position";
import { worldTime } from "../../../state/when";
import { t } from "../../../texts";
import { formatLots, toast } from "../../../ui";
import { closeQuestion, leaveOpen } from "../../commands/running-commands";
import { tellLearned, tellOutcome } from "../../commands/tell-outcome";
import { type Learned, placeOf, placesInTheWay, type SentCommand } from "./command-traces";
import { currentBridge, followUp } from "./follow-up";
import { isTradingOff } from "./mt-command-texts";
import { type MtCommandOutcome, type Sending, unheardOutcome } from "./mt-commands";
import {
  changeCommand,
  forgetCommand,
  noteCarriedOut,
  noteCommand,
  type OpenCommand,
  OpenCommandsStore,
  openCommand,
} from "./open-commands";

export interface CommandToSend extends Omit<SentCommand, "before"> {
  /** Identifies the command, also after a reload. */
  id: string;
  /** The panel from which the command is sent. */
  panelId: string;
  /** Returns the message for a command that was carried out. */
  done: (outcome: MtCommandOutcome) => string;
  /**
   * Called if the outcome was unclear at first, as soon as it is known. If this callback is set, `sendCommand` shows no
   * messages, because the caller shows one message for many commands.
   */
  onLearned?: Teller | undefined;
}

type Teller = (found: Learned) => void;

/**
 * Sends a command and shows its outcome. If the outcome is unclear, the terminal checks the command until the outcome
 * is known, even after a reload of the page. While the outcome of an order or close is unclear, the user must confirm
 * each further order for the same symbol.
 */
export async function sendCommand(
  { id, panelId, done, onLearned, ...command }: CommandToSend,
  send: (sending: Omit<Sending, "conn">) => Promise<MtCommandOutcome>,
): Promise<MtCommandOutcome> {
  const { account, action } = command;
  const name = commandName(command);
  const accountName = nameOfAccount(account, account);
  sendingIds.add(id);
  noteCommand(id, { sent: command, name, accountName, panelId });
  // Each write contains all open commands. So wait until all commands of the same press are noted, and write them once.
  if (onLearned) await Promise.resolve();
  OpenCommandsStore.flush();
  // Request the id of the bridge process before the command is sent. The main process handles requests in the order in
  // which they arrive, so the id belongs to the process that gets the command.
  void currentBridge().then(({ run }) => changeCommand(id, { bridgeRun: run }));
  const outcome = await send({ commandId: id, onTaken: (relayId) => changeCommand(id, { relayId }) }).finally(() =>
    sendingIds.delete(id),
  );
  const { result } = outcome;
  // If another command has closed the position in the meantime, an unclear outcome doesn't matter any more. This
  // command is then no longer stored, so show no message about it.
  const isOver = result === "unclear" && !openCommand(id);
  if (!onLearned && !isOver) {
    const text = outcome.via === "server" ? `${done(outcome)} · ${t("trade.viaServer")}` : done(outcome);
    const isVital = action === "close" || action === "part";
    const ticket = command.ticket && ticketKey(account, command.ticket);
    const { message } = outcome;
    const told = isTradingOff(message) ? { result, message: `${message}. ${t("trade.switchTradingOn")}` } : outcome;
    tellOutcome({ id, name, panelId, ticket, isVital }, told, { title: accountName, text });
  }
  refreshBridgeData();
  if (result === "unclear" || result === "partly") {
    changeCommand(id, { isPartly: result === "partly" });
    startCheck(id, onLearned);
    return outcome;
  }
  if (result === "done") noteCarriedOut(id);
  else forgetCommand(id);
  return outcome;
}

/** The commands that `sendCommand` is sending now. `resumeCommands` skips them, to show no second message. */
const sendingIds = new Set<string>();

/** Older commands aren't checked any more, because no broker carries out a market order after so long. */
const TOO_LATE_MS = 86_400_000;

/**
 * Continues to check the commands whose outcome was unknown when the page ended, and shows a message about each one.
 *
 * Some panels show one message for many commands instead. For these panels, `tellers` contains a function, by panel id.
 * The function gets a command, and returns a callback for the command's outcome.
 */
export function resumeCommands(tellers: Readonly<Record<string, (command: OpenCommand) => Teller>> = {}): void {
  for (const [id, command] of Object.entries(OpenCommandsStore.getState().commands)) {
    if (sendingIds.has(id)) continue;
    const { sent, name, panelId, at } = command;
    if (Math.abs(worldTime() - at) > TOO_LATE_MS) {
      forgetCommand(id);
      continue;
    }
    const teller = tellers[panelId]?.(command);
    if (!teller) tellOutcome({ id, name, panelId }, unheardOutcome(sent.action), { text: "" });
    startCheck(id, teller);
  }
}

function startCheck(id: string, onLearned?: Teller): void {
  const command = openCommand(id);
  if (!command) return;
  const { sent, name, panelId, isPartly } = command;
  if (isPartly) askAboutRest(id, sent, t("trade.partlyDone", { command: name }));
  // An unclear change of a stop or target needs no warning, because the user's next change replaces it anyway.
  else if (sent.action !== "modify") leaveOpen(id, placesInTheWay(sent), t("trade.mayStillRun", { command: name }));
  followUp(id, (found) => {
    const movedOnTo = openCommand(id)?.movedOnTo;
    const hasRun = found !== null && "ran" in found && found.ran;
    if (hasRun) noteCarriedOut(id);
    else forgetCommand(id);
    closeQuestion(id);
    if (found && "filled" in found) askAboutRest(id, sent, learnedText(found, name));
    if (onLearned) return onLearned(found);
    const show = (text: string, isThere: boolean) =>
      tellLearned({ id, panelId, text, isThere, where: `${nameOfAccount(sent.account, sent.account)} ${sent.symbol}` });
    if (!found || (movedOnTo !== undefined && !hasRun)) toast.dismiss(id);
    else if (movedOnTo !== undefined && movedOnTo !== sent.level?.price)
      show(movedBackText(sent, name, movedOnTo), false);
    else show(learnedText(found, name), hasRun);
  });
}

/**
 * Call after a command was carried out only in part. After an order, the user must confirm the next order for the same
 * symbol. After a partial close, the user must confirm the next partial close of the position. After a close of the
 * whole position, no confirmation is needed, because a new close simply closes what is left.
 */
function askAboutRest(id: string, sent: SentCommand, warning: string): void {
  if (sent.action === "order" || sent.action === "part") leaveOpen(id, [placeOf(sent)], warning);
}

function learnedText(found: NonNullable<Learned>, command: string): string {
  if ("filled" in found) return t("trade.partlyDoneSize", { command, done: formatLots(found.filled) });
  return t(found.ran ? "trade.commandRan" : "trade.commandDidNotRun", { command });
}

/**
 * Returns the warning that an older change of a stop or target reached the broker only after the user's newer change,
 * and so replaced the newer price.
 */
const movedBackText = ({ level }: SentCommand, command: string, last: number): string =>
  t("trade.levelMovedBack", { command, level: level?.kind.toUpperCase(), price: level?.price, last });

/** Returns, for example, "Buy 0.10 EURUSD · Nordwind". For a position, the action comes first: "Close · Buy 0.10 …". */
export function commandName({ account, action, symbol, side, size, level }: Omit<SentCommand, "before">): string {
  const what = `${sideName(side)} ${formatLots(size)} ${symbol} · ${nameOfAccount(account, account)}`;
  if (action === "order") return what;
  return `${level ? `${level.kind.toUpperCase()} ${level.price}` : t("positions.close")} · ${what}`;
}

export const sideName = (side: string): string =>
  side === "buy" ? t("trade.sideBuy") : side === "sell" ? t("trade.sideSell") : side;
