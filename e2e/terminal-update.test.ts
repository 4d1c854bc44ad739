import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { terminalInstaller } from "../standins/feed/programs";
import { launch } from "./harness";

test.runIf(process.platform === "linux")("the terminal installs only updates that the maker has signed", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kestrova-update-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const program = join(folder, "Kestrova.AppImage");
  writeFileSync(program, "old program");
  const config = join(folder, "app-update.yml");
  writeFileSync(config, "updaterCacheDirName: updates\n");

  const terminal = await launch({ env: { APPIMAGE: program, XDG_CACHE_HOME: folder } });
  const { page, shell, world } = terminal;
  await shell.allowUpdates(config);
  world.feed.publishTerminal({ version: "2.0.0" });
  await page.evaluate(() => {
    window.terminal?.updater.onStatus((status) => Object.assign(window, { heard: status }));
  });
  const heard = () => page.evaluate(() => (window as unknown as { heard: object }).heard);
  const check = () => page.evaluate(() => window.terminal?.updater.check());
  const install = () => page.evaluate(() => window.terminal?.updater.install());
  await terminal.usable();
  // At this width, the texts of the order buttons just fit. The notice about the update must not take their room.
  await page.setViewportSize({ width: 1250, height: 700 });
  const orderButtons = () =>
    Promise.all(["Quick Buy", "Quick Sell"].map((name) => page.getByRole("button", { name }).boundingBox()));
  const places = await orderButtons();

  const forgeries = [
    ["terminal-manifest", "manifest_signature_invalid"],
    ["installer", "sha512_mismatch"],
  ] as const;
  for (const [flipped, reason] of forgeries) {
    world.feed.faults.flipped = flipped;
    await check();
    await expect.poll(heard).toEqual({ state: "error", message: `Update-Verifikation fehlgeschlagen: ${reason}` });
  }
  expect(await install()).toEqual({ ok: false, error: "not_ready (state=error)" });

  world.feed.faults.flipped = null;
  await check();
  await expect.poll(heard).toMatchObject({ state: "ready", version: "2.0.0" });
  await expect.poll(() => world.bridges.programs.length).toBe(1);
  expect(readFileSync(program, "utf8")).toBe("old program");

  // Without the program's file, the installer fails. The terminal must keep running and connect its accounts again.
  rmSync(program);
  const [bridge] = world.bridges.programs;
  await install();
  await expect.poll(heard).toEqual({ state: "error", message: expect.stringContaining("ENOENT") });
  await expect.poll(() => world.bridges.programs.filter((other) => other !== bridge && other.key)).toHaveLength(1);

  writeFileSync(program, "old program");
  await check();
  await expect.poll(heard).toMatchObject({ state: "ready", version: "2.0.0" });
  const title = "Update v2.0.0 bereit";
  await page.getByRole("button", { name: title }).click();
  expect(await orderButtons()).toEqual(places);
  const details = page.getByRole("dialog", { name: title });
  // The program may end before the browser can confirm the click.
  const press = details.getByRole("button", { name: "Jetzt neu starten" }).click({ noWaitAfter: true });
  await Promise.all([press.catch(() => {}), terminal.ended()]);
  expect(readFileSync(program)).toEqual(terminalInstaller("2.0.0", "AppImage"));
  await expect.poll(() => world.bridges.programs.length).toBe(0);
});
