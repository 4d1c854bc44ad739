import { join } from "node:path";
import { onTestFinished } from "vitest";
import { type LaunchOptions, NOON, Terminal } from "./terminal";

const FAILURES = join(import.meta.dirname, "failures");

// The programs end with the process that started them, which would itself outlive a run that was cut short.
process.once("disconnect", () => process.exit(1));

/**
 * Starts the whole program in a world of its own. Inside a test it is closed at the test's end, and a failed test
 * leaves its picture, its page's console and its host's log in `e2e/failures`. Outside, call `close()`.
 */
export async function launch(options: LaunchOptions = {}): Promise<Terminal> {
  const terminal = await Terminal.prepare({ now: NOON, ...options });
  try {
    onTestFinished(async ({ task }) => {
      if (task.result?.state === "fail") await terminal.keepTraces(join(FAILURES, fileName(task.name)));
      await terminal.close();
    });
  } catch {
    // Launched for several tests: their file closes it.
  }
  await terminal.start();
  return terminal;
}

const fileName = (test: string) => test.replaceAll(/\W+/g, "-").slice(0, 80);
