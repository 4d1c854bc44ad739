import { t } from "../../texts";
import { toast } from "../../ui";
import { type CommandPlace, CommandsStore, warningAt } from "./running-commands";

interface Question {
  place: CommandPlace;
  /** What stands against the command. */
  warning: string;
  /** Names the command that would be sent. */
  command: string;
  onYes: () => void;
}

/** By panel. */
const questions = new Map<string, Pick<Question, "place" | "warning">>();

/** Asks in the panel itself, and only there: elsewhere nobody sees what he says yes to. */
export function askFirst(panelId: string, { place, warning, command, onYes }: Question): void {
  questions.set(panelId, { place, warning });
  toast.show({
    id: questionOf(panelId),
    text: `${warning} ${t("trade.sendAnother", { command })}`,
    tone: "warning",
    place: panelId,
    onlyThere: true,
    duration: null,
    action: { label: t("trade.sendAnyway"), onClick: onYes },
  });
}

/** Its ground has gone. */
export function dropQuestion(panelId: string): void {
  questions.delete(panelId);
  toast.dismiss(questionOf(panelId));
}

// What is known by now, or was answered in another panel, is no question any more.
CommandsStore.subscribe(() => {
  for (const [panelId, { place, warning }] of questions) if (warningAt(place) !== warning) dropQuestion(panelId);
});

const questionOf = (panelId: string) => `ask:${panelId}`;
