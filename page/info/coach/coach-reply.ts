import { isRecord } from "../../../src/page-api/is-record";
import { finiteOrNull, textOrNull } from "../../state/numbers";
import { parseJson } from "../../state/storage/local-storage";
import { allowedCoachCommand } from "./coach-command";
import type { ScanScope } from "./market-scan";

export type CoachOption = { kind: "scan"; scope: ScanScope } | { kind: "text"; label: string };

/** An answer of the coach, with the replies and actions that it suggests. */
export interface CoachAnswer {
  text: string;
  options: readonly CoachOption[];
  /** Only allowed commands, in their standard spelling. */
  actions: readonly string[];
}

export interface GradeCard {
  /** From 1 to 10. */
  grade: number;
  summary: string;
  strengths: readonly string[];
  weaknesses: readonly string[];
  tips: readonly string[];
}

const MIN_OPTIONS = 2;
const MAX_OPTIONS = 4;
const MAX_OPTION_LENGTH = 200;
const MAX_ACTIONS = 3;
const MAX_CARD_LINES = 6;

const SCAN_OPTIONS: ReadonlyMap<string, ScanScope> = new Map([
  ["scan_all", "all"],
  ["scan_favorites", "favorites"],
  ["scan_exchange", "exchange"],
  ["scan_chart", "chart"],
]);

/**
 * Reads an answer of the coach. After the text, the answer can contain a line with suggested actions, and then a line
 * with replies that the user can choose from.
 */
export function readCoachAnswer(reply: string): CoachAnswer {
  const { text, options } = takeOptions(reply);
  return { options, ...takeActions(text) };
}

/** Reads the suggested replies. A line with too few or too many replies stays part of the text. */
function takeOptions(reply: string): Pick<CoachAnswer, "text" | "options"> {
  const line = lastLine(reply, "OPTIONEN:");
  if (!line || line.items.length < MIN_OPTIONS || line.items.length > MAX_OPTIONS) return { text: reply, options: [] };
  return { text: line.before, options: line.items.map(optionOf) };
}

/**
 * Reads the suggested actions. Their line is always removed from the text, because users shouldn't see raw commands.
 */
function takeActions(reply: string): Pick<CoachAnswer, "text" | "actions"> {
  const line = lastLine(reply, "AKTIONEN:");
  if (!line) return { text: reply, actions: [] };
  const allowed = line.items.map(allowedCoachCommand).filter((command) => command !== null);
  return { text: line.before, actions: [...new Set(allowed)].slice(0, MAX_ACTIONS) };
}

/**
 * Reads the grade and the texts of the coach's review. Returns null if the grade or the summary is missing, for example
 * because the reply is plain text.
 */
export function readGradeCard(reply: string): GradeCard | null {
  // Don't match whitespace in these patterns: a model can repeat spaces endlessly, and `\s*` would then take minutes.
  const json = reply
    .trim()
    .replace(/^```(?:json)?/i, "")
    .replace(/```$/, "");
  const card = parseJson(json);
  if (!isRecord(card)) return null;
  const grade = finiteOrNull(card.grade);
  const summary = textOrNull(card.summary);
  if (grade === null || summary === null) return null;
  const lines = (value: unknown) =>
    Array.isArray(value) ? value.filter((line) => typeof line === "string").slice(0, MAX_CARD_LINES) : [];
  return {
    grade: Math.min(10, Math.max(1, Math.round(grade))),
    summary,
    strengths: lines(card.strengths),
    weaknesses: lines(card.weaknesses),
    tips: lines(card.tips),
  };
}

function optionOf(item: string): CoachOption {
  const scope = SCAN_OPTIONS.get(item.toLowerCase());
  return scope ? { kind: "scan", scope } : { kind: "text", label: item.slice(0, MAX_OPTION_LENGTH) };
}

/**
 * If the last line begins with `word`, returns the items after the word, which are separated by "|", and all text
 * before that line.
 */
function lastLine(reply: string, word: string): { before: string; items: string[] } | null {
  const text = reply.trimEnd();
  const start = text.lastIndexOf("\n") + 1;
  const line = text.slice(start).trim();
  if (!line.toUpperCase().startsWith(word)) return null;
  const items = line.slice(word.length).split("|");
  return { before: text.slice(0, start).trimEnd(), items: items.map((item) => item.trim()).filter(Boolean) };
}
