import { wait } from "../../state/wait";
import { steadyNow } from "../../state/when";
import type { CommandOutcome } from "./outcome";

/*
 * A command may be sent only within seconds after the user pressed the button or key. After that, the price may have
 * changed, or the user may already have traded in another program.
 */
const LEAVES_WITHIN_MS = 5000;
const REPEATED_FOR_MS = LEAVES_WITHIN_MS - 1000;
const REPEATED_EVERY_MS = 400;
const WAITS_FOR_MS = 120_000;

/** Returns the latest time at which the command may be sent. `pressedAt` is always a `steadyNow` time. */
export const leavesBy = (pressedAt: number): number => pressedAt + LEAVES_WITHIN_MS;

/** Returns true if the command may no longer be sent, because the computer slept or a lookup took too long. */
export const isTooLate = (pressedAt: number): boolean => steadyNow() > leavesBy(pressedAt);

/**
 * Returns the press time to use for a command that had to wait for another command. This is the current time, so that
 * the time limit for sending starts now. But if the wait took minutes, returns the original press time, so that the
 * command counts as too late.
 */
export const pressedOnceFree = (pressedAt: number): number =>
  steadyNow() - pressedAt > WAITS_FOR_MS ? pressedAt : steadyNow();

/**
 * Sends a command. While the outcome is unclear, sends the command again, until `REPEATED_FOR_MS` after the press.
 * `send` must use the same idempotency key each time, so that the command isn't carried out twice. `learn` gets the
 * answer to a repeated command, and returns the outcome, or null if the outcome is still unclear.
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
