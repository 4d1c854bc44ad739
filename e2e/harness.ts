import { join } from "node:path";
import { onTestFinished } from "vitest";
import { type LaunchOptions, NOON, Terminal } from "./terminal";

const FAILURES = join(import.meta.dirname, "failures");

// If a test run is aborted, end this process, because the programs that it has started end only with it.
process.once("disconnect", () => process.exit(1));

/**
 * Starts the whole program with its own simulated world. Within a test, the program is closed at the end of the test,
 * and a failed test leaves a screenshot and logs in `e2e/failures`. Outside of a test, the caller must call `close()`.
 */
export async function launch(options: LaunchOptions = {}): Promise<Terminal> {
  const terminal = await Terminal.prepare({ now: NOON, ...options });
  try {
    onTestFinished(async ({ task }) => {
      if (task.result?.state === "fail") await terminal.keepTraces(join(FAILURES, fileName(task.name)));
      await terminal.close();
    });
  } catch {
    // There is no current test, because several tests share the program. Their file must close it.
  }
  await terminal.start();
  return terminal;
}

const fileName = (test: string) => test.replaceAll(/\W+/g, "-").slice(0, 80);
