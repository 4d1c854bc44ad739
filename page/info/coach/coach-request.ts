import { isRecord } from "../../../src/page-api/is-record";
import { refusalOf } from "../../../src/page-api/refusal";
import { newClientId } from "../../state/client-id";
import { textOrNull } from "../../state/numbers";
import { apiClient, idempotent, statusOf } from "../../state/server/api-client";
import { type ExperienceLevel, SettingsStore } from "../../state/settings-store";
import type { Language } from "../../texts";
import type { CoachContext } from "./coach-context";

interface CoachRequest {
  /**
   * "analyze" and "deep" review the user's trades, and "ask" answers a question. A market scan also uses "analyze", and
   * the check of the program's log uses "ask".
   */
  mode: "analyze" | "deep" | "ask";
  locale: Language;
  experienceLevel: ExperienceLevel;
  question?: string;
  history?: readonly CoachTurn[];
  context: CoachContext;
}

export interface CoachTurn {
  role: "user" | "assistant";
  content: string;
}

export interface CoachReply {
  text: string;
  /** The text keys of the warnings about this answer. */
  warnings: readonly string[];
}

export interface CoachLine {
  role: "user" | "coach";
  text: string;
  warnings?: readonly string[];
  /** What the coach didn't know: accounts, positions or symbols. */
  missing?: readonly string[] | undefined;
}

const HISTORY_TURNS = 8;
const HISTORY_CHARACTERS = 2000;

/** Sends a question to the coach. Throws if the request fails or the answer has no text. */
export async function askCoach(request: Omit<CoachRequest, "locale" | "experienceLevel">): Promise<CoachReply> {
  const { locale, experienceLevel } = SettingsStore.getState();
  const { mode, ...more } = request;
  const question = { mode, locale, experienceLevel, ...more };
  // After a connection error, the network layer can send the request again. The key tells the server that it is the
  // same request, so the coach answers only once.
  const answer = await apiClient.post("/api/ai/coach", question, idempotent(newClientId()));
  const { text, truncated, calendarSkipped } = isRecord(answer) ? answer : {};
  if (!textOrNull(text)?.trim()) throw new Error("the coach said nothing");
  const warnings = [truncated && "coach.warnTruncated", calendarSkipped && "coach.warnCalendarSkipped"];
  return { text: withoutMarks(text as string), warnings: warnings.filter((key) => typeof key === "string") };
}

/**
 * Removes the "#" before headings and the "**" around bold words. AI models like to write them, but the page shows plain
 * text. They also hide the keyword of a line with suggestions.
 */
const withoutMarks = (text: string) => text.replace(/^#{1,6} +/gm, "").replace(/\*\*(.+?)\*\*/g, "$1");

/** Returns the text key of an error message. Messages from the server itself are never shown. */
export function coachFailure(error: unknown): string {
  const refused = refusalOf(error)?.status;
  if (refused === 401) return "coach.errAuth";
  if (refused === 429) return "coach.errRate";
  // A gateway answers with one of these statuses, too, if it can't reach the server.
  return [502, 503].includes(statusOf(error) ?? 0) ? "coach.errAi" : "coach.errUnknown";
}

/** Returns the end of the conversation, which is sent together with the next question. */
export const coachHistory = (chat: readonly CoachLine[]): CoachTurn[] =>
  chat
    .slice(-HISTORY_TURNS)
    .map(({ role, text }): CoachTurn => {
      return { role: role === "user" ? "user" : "assistant", content: text.slice(0, HISTORY_CHARACTERS) };
    })
    .filter(({ content }) => content !== "");
