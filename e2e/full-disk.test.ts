import { execFileSync } from "node:child_process";
import { appendFileSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { Terminal } from "./terminal";

const FULL = "Dieser Computer kann gerade nichts speichern";

/** Runs only as root, because the test must mount a small disk that can be filled without harm. */
test.runIf(process.platform === "linux" && process.getuid?.() === 0)(
  "a full disk loses no stored data, and later changes are stored once there is room again",
  async () => {
    const terminal = await Terminal.prepare();
    const { dataFolder } = terminal;
    mkdirSync(dataFolder);
    execFileSync("mount", ["-t", "tmpfs", "-o", "size=256m", "tmpfs", dataFolder]);
    onTestFinished(async () => {
      await terminal.quit();
      execFileSync("umount", ["--lazy", dataFolder]);
      await terminal.close();
    });
    const filler = join(dataFolder, "filler");
    const fill = () => {
      for (let size = 1 << 20; size >= 1; size >>= 1)
        try {
          while (true) appendFileSync(filler, Buffer.alloc(size));
        } catch {
          // There is no room for this size any more, so try half of it.
        }
    };
    const kept = () => readFileSync(join(dataFolder, "page-storage.json"), "utf8");
    const saveLayout = async (name: string) => {
      await terminal.shell.clickMenu("workspace.save");
      await terminal.page.getByLabel("Name des Layouts").fill(name);
      await terminal.page.keyboard.press("Enter");
      await terminal.page.getByText(name).waitFor();
      await terminal.page.keyboard.press("Escape");
    };

    await terminal.start();
    await terminal.page.getByRole("tab").first().waitFor();
    await saveLayout("Morgen");
    await expect.poll(kept).toContain("Morgen");
    fill();
    await saveLayout("Mittag");
    const warning = () => terminal.page.getByText(FULL);
    // The browser sometimes frees space by itself, above all when its page dies. Then there is nothing to warn about.
    const changeUntilWarned = () =>
      vi.waitFor(
        async () => {
          for (const timeframe of ["h4", "m15", "d1"]) {
            fill();
            await terminal.shell.clickMenu(`chart.tf.${timeframe}`);
            await terminal.page.waitForTimeout(1_000);
          }
          expect(await warning().isVisible()).toBe(true);
        },
        { timeout: 60_000, interval: 100 },
      );
    await changeUntilWarned();
    await terminal.killPage();
    await terminal.revived();

    await changeUntilWarned();
    rmSync(filler);
    await warning().waitFor({ state: "hidden" });
    await saveLayout("Abend");
    await expect.poll(kept).toContain("Abend");
    await terminal.kill();
    await terminal.start();
    await terminal.page.getByRole("tab").first().waitFor();
    await terminal.shell.clickMenu("workspace.manage");
    for (const name of ["Morgen", "Mittag", "Abend"]) await terminal.page.getByText(name).waitFor();
  },
);
