import { t } from "../../texts";
import { toast } from "../../ui";
import { type CommandPlace, CommandsStore, warningAt } from "./running-commands";

interface Question {
  place: CommandPlace;
  /** Why the user is asked, for example because an earlier command may still be running. */
  warning: string;
  /** Describes the command that would be sent. */
  command: string;
  onYes: () => void;
}

/** The questions that are shown now, by panel id. */
const questions = new Map<string, Pick<Question, "place" | "warning">>();

/** Asks the user before a command is sent. The question appears only in the panel that sends the command. */
export function askFirst(panelId: string, { place, warning, command, onYes }: Question): void {
  questions.set(panelId, { place, warning });
  toast.show({
    id: questionOf(panelId),
    text: `${warning} ${t("trade.sendAnother", { command })}`,
    tone: "warning",
    place: panelId,
    onlyThere: true,
    action: { label: t("trade.sendAnyway"), onClick: onYes },
  });
}

/** Removes the panel's question. Call when the user needn't be asked any more. */
export function dropQuestion(panelId: string): void {
  questions.delete(panelId);
  toast.dismiss(questionOf(panelId));
}

// Remove a question if its warning about an earlier command no longer applies, for example because the user has
// answered the same question in another panel.
CommandsStore.subscribe(() => {
  for (const [panelId, { place, warning }] of questions) if (warningAt(place) !== warning) dropQuestion(panelId);
});

const questionOf = (panelId: string) => `ask:${panelId}`;
