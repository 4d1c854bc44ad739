import { floorToVolumeStep, roundLots } from "../../../state/accounts/symbols/symbol-maths";
import type { SymbolTerms } from "../../../state/accounts/symbols/symbol-records";
import type { TextValues } from "../../../texts";
import { plainNumber, readTyped, type Typed } from "../../../ui";
import { FORM_RULES, type TicketForm } from "./ticket-forms";

type LotTerms = Pick<SymbolTerms, "volumeMin" | "volumeStep" | "volumeMax">;
type LotForm = Pick<TicketForm, "lot">;

/** The account's volume step, or a hundredth if the account hasn't sent its step. */
export const lotStep = ({ volumeStep }: Pick<LotTerms, "volumeStep">): number => volumeStep || 0.01;

/**
 * Returns the typed lots as an order would send them, or null if they can't be sent. The lots are rounded to 0.01, or
 * to the account's volume step if that is smaller. If the step is larger than 0.01, they are then rounded down to it.
 */
export function typedLots(form: LotForm, terms: LotTerms): number | null {
  const typed = readLots(form, terms);
  return typed.is === "number" && typed.value > 0 ? typed.value : null;
}

/** Returns the text key and the values that say why the typed lots can't be sent. Null for an empty field and for 0. */
export function lotFault(form: LotForm, terms: LotTerms): { fault: string; values: TextValues } | null {
  const typed = readLots(form, terms);
  if (typed.is !== "fault") return null;
  const { art, limit, ...values } = typed.why;
  return { fault: `typed.${art}`, values: { ...values, limit: `${limit} Lot` } };
}

function readLots({ lot }: LotForm, terms: LotTerms): Typed {
  const { volumeMin, volumeStep, volumeMax } = terms;
  // Shares are traded in whole lots, and often by the thousand. So refuse "1.000", because it can also mean a thousand.
  const typed = readTyped(lot, volumeStep >= 1 ? { ...FORM_RULES.lot, decimals: 2 } : FORM_RULES.lot);
  // Most lots begin with "0.", so 0 isn't reported as too small while the user types.
  if (typed.is !== "number" || typed.value === 0) return typed;
  const lots = floorToVolumeStep(roundLots(typed.value, volumeStep), volumeStep);
  return readTyped(plainNumber(lots), { min: volumeMin || lotStep(terms), max: volumeMax || undefined });
}
