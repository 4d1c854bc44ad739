import { wait } from "../../state/wait";
import { steadyNow } from "../../state/when";
import type { CommandOutcome } from "./outcome";

/*
 * What changes something belongs to the press that asked for it. Later the price is another one, and the user may have acted
 * upon what he was told, here or in another program.
 */
const LEAVES_WITHIN_MS = 5000;
const REPEATED_FOR_MS = 4000;
const REPEATED_EVERY_MS = 400;
const WAITS_FOR_MS = 120_000;

/** Until when it may go out. Times of presses are those of the steady clock. */
export const leavesBy = (pressedAt: number): number => pressedAt + LEAVES_WITHIN_MS;

/** The computer slept over it, or something took too long to look up. */
export const isTooLate = (pressedAt: number): boolean => steadyNow() > leavesBy(pressedAt);

/** What could only go once something else had ended counts as pressed for at that moment, unless that took minutes. */
export const pressedOnceFree = (pressedAt: number): number =>
  steadyNow() - pressedAt > WAITS_FOR_MS ? pressedAt : steadyNow();

/**
 * Sends it, and again under its key while nobody knows what became of it, for as long as the press lasts. `learn`: what the
 * answer to a repetition tells of the first attempt; null for nothing.
 */
export async function sendPressed<O extends CommandOutcome>(
  pressedAt: number,
  send: (leaveBy: number) => Promise<O>,
  learn: (again: O) => O | null,
): Promise<O> {
  const first = await send(leavesBy(pressedAt));
  if (first.result !== "unclear") return first;
  for (;;) {
    await wait(REPEATED_EVERY_MS);
    if (steadyNow() - pressedAt > REPEATED_FOR_MS) return first;
    const learned = learn(await send(pressedAt + REPEATED_FOR_MS));
    if (learned) return learned;
  }
}
