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
  /** Of the command, for the life of it. */
  id: string;
  /** From where it is sent. */
  panelId: string;
  /** What to say once it is done. */
  done: (outcome: MtCommandOutcome) => string;
  /** Who tells of many commands together hears here what was learned later; nothing is said of this one alone. */
  onLearned?: Teller | undefined;
}

type Teller = (found: Learned) => void;

/**
 * Sends a command and tells what became of it. What is unclear is followed up until it is known, also by a page that is
 * loaded anew, and until then a further order at the same place asks first.
 */
export async function sendCommand(
  { id, panelId, done, onLearned, ...command }: CommandToSend,
  send: (sending: Omit<Sending, "conn">) => Promise<MtCommandOutcome>,
): Promise<MtCommandOutcome> {
  const { account, action } = command;
  const name = commandName(command);
  const accountName = nameOfAccount(account, account);
  noteCommand(id, { sent: command, name, accountName, panelId });
  // Asked before the command leaves: the host answers in this order.
  void currentBridge().then(({ run }) => changeCommand(id, { bridgeRun: run }));
  onTheirWay.add(id);
  const outcome = await send({ commandId: id, onTaken: (relayId) => changeCommand(id, { relayId }) }).finally(() =>
    onTheirWay.delete(id),
  );
  const { result } = outcome;
  // Its position was closed meanwhile: nothing is left of which the trader could look what became of it.
  const isOver = result === "unclear" && !openCommand(id);
  if (!onLearned && !isOver) {
    const text = outcome.via === "server" ? `${done(outcome)} · ${t("trade.viaServer")}` : done(outcome);
    const isVital = action === "close" || action === "part";
    const ticket = command.ticket && ticketKey(account, command.ticket);
    tellOutcome({ id, name, panelId, ticket, isVital }, outcome, {
      title: accountName,
      text,
    });
  }
  refreshBridgeData();
  if (result === "unclear" || result === "partly") {
    changeCommand(id, { isPartly: result === "partly" });
    pursue(id, onLearned);
    return outcome;
  }
  if (result === "done") noteCarriedOut(id);
  else forgetCommand(id);
  return outcome;
}

/** Whoever sent them hears of them himself. */
const onTheirWay = new Set<string>();

/** No broker carries out a market order so late. */
const TOO_LATE_MS = 86_400_000;

/**
 * Takes up what was on its way or unclear when the page ended. `tellers`, by panel: who tells of his commands together
 * takes each here, and answers who hears what is learned of it.
 */
export function resumeCommands(tellers: Readonly<Record<string, (command: OpenCommand) => Teller>> = {}): void {
  for (const [id, command] of Object.entries(OpenCommandsStore.getState().commands)) {
    if (onTheirWay.has(id)) continue;
    const { sent, name, panelId, at } = command;
    if (Math.abs(worldTime() - at) > TOO_LATE_MS) {
      forgetCommand(id);
      continue;
    }
    const teller = tellers[panelId]?.(command);
    if (!teller) tellOutcome({ id, name, panelId }, unheardOutcome(sent.action), { text: "" });
    pursue(id, teller);
  }
}

function pursue(id: string, onLearned?: Teller): void {
  const command = openCommand(id);
  if (!command) return;
  const { sent, name, panelId, isPartly } = command;
  // A new stop is never kept back by the first one. When that still comes, the trader hears of it.
  if (isPartly) askAboutRest(id, sent, t("trade.partlyDone", { command: name }));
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

/** Of a close, the next one takes what is left, whatever the first one did: getting out takes one press. */
function askAboutRest(id: string, sent: SentCommand, warning: string): void {
  if (sent.action === "order" || sent.action === "part") leaveOpen(id, [placeOf(sent)], warning);
}

function learnedText(found: NonNullable<Learned>, command: string): string {
  if ("filled" in found) return t("trade.partlyDoneSize", { command, done: formatLots(found.filled) });
  return t(found.ran ? "trade.commandRan" : "trade.commandDidNotRun", { command });
}

/** A level that came late has taken the place of the one that the trader set after it. */
const movedBackText = ({ level }: SentCommand, command: string, last: number): string =>
  t("trade.levelMovedBack", { command, level: level?.kind.toUpperCase(), price: level?.price, last });

/** Such as "Buy 0.10 EURUSD · Nordwind", with what is done to it when it is a position. */
export function commandName({ account, action, symbol, side, size, level }: Omit<SentCommand, "before">): string {
  const what = `${sideName(side)} ${formatLots(size)} ${symbol} · ${nameOfAccount(account, account)}`;
  if (action === "order") return what;
  return `${level ? `${level.kind.toUpperCase()} ${level.price}` : t("positions.close")} · ${what}`;
}

export const sideName = (side: string): string =>
  side === "buy" ? t("trade.sideBuy") : side === "sell" ? t("trade.sideSell") : side;
