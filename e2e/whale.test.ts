import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { DEMO_CODE } from "../standins/whale";
import { launch } from "./harness";

const CONFIRM = "/api/whale/bestaetigung";

/** Opens the whale alarm on a computer where it isn't set up yet. `register` sets it up. */
async function openAlarm() {
  const terminal = await launch({ secureStorage: true });
  const { page, shell, world } = terminal;
  await terminal.usable();
  await shell.clickMenu("panels.toggleWhale");
  const panel = page.getByRole("tabpanel", { name: "Wal-Alarm" });
  const button = (name: string) => panel.getByRole("button", { name, exact: true });
  const register = async () => {
    await panel.getByLabel("Einmal-Code").fill(DEMO_CODE);
    await button("Gerät anmelden").click();
    await panel.getByText("Verbunden").waitFor();
  };
  /** Makes the page poll at once, as it does when the network comes back. */
  const lookAgain = () => page.evaluate(() => dispatchEvent(new Event("online")));
  return { terminal, page, world, panel, button, register, lookAgain };
}

test("after the set-up, the trade that was shown is signed and executed exactly once", async () => {
  const { terminal, world, panel, button, register, lookAgain } = await openAlarm();
  await panel.getByText("noch nicht eingerichtet").waitFor();
  // This key comes from another computer, so this computer can't decrypt it.
  writeFileSync(join(terminal.dataFolder, "whale-key.bin"), "sealed elsewhere");
  const registered = register();
  await terminal.page.getByRole("alertdialog").getByRole("button", { name: "Neuen Schlüssel anlegen" }).click();
  await registered;
  await panel.getByText("Keine offenen Wal-Meldungen.").waitFor();

  const intent = world.whale.propose({
    symbol: "ETHUSDT",
    betrag_cents: 1050,
    modus: "live",
    verbindung_id: "böse\u202E",
  });
  await lookAgain();
  const alert = panel.getByRole("article", { name: "Wal-Einstieg — ETHUSDT" });
  await expect.poll(() => alert.textContent()).toMatch(/ECHTGELD.*10\.50 USDT.*1\.50 %.*3\.00 %.*böse\\u202e/);
  await alert.getByRole("button", { name: "Bestätigen" }).click();
  const shown = (await panel.locator("pre").textContent()) ?? "";
  expect(shown).toContain("\\u202e");
  await button("Unterschreiben + senden").dblclick();
  await panel.getByText("Bestätigung gesendet").waitFor();
  expect(world.whale.traded).toEqual([JSON.parse(shown)]);
  expect(world.whale.traded[0]).toMatchObject({ ...intent, aktionstyp: "confirmation", user_id: "demo" });
  await alert.waitFor({ state: "detached" });

  // The key survives a restart. But a service that was installed again doesn't know the device until it registers.
  await terminal.restart();
  const again = terminal.page.getByRole("tabpanel", { name: "Wal-Alarm" });
  await again.getByText("Verbunden").waitFor();
  world.whale.forgetDevices();
  await terminal.page.evaluate(() => dispatchEvent(new Event("online")));
  await again.getByText(/lehnt dieses Gerät ab/).waitFor();
  await again.getByLabel("Einmal-Code").fill(DEMO_CODE);
  await again.getByRole("button", { name: "Gerät anmelden" }).click();
  await again.getByText("Verbunden").waitFor();
});

test("a confirmation without an answer isn't reported as failed, and isn't executed twice", async () => {
  const { world, panel, button, register, lookAgain } = await openAlarm();
  await register();
  const send = async () => {
    await lookAgain();
    await button("Bestätigen").click();
    await button("Unterschreiben + senden").click();
  };
  world.whale.propose();
  world.whale.fail(CONFIRM, { loseAnswer: true, times: 1 });
  await send();
  await panel.getByText(/nicht mehr offen: Sie wurde wahrscheinlich ausgeführt/).waitFor();
  expect(world.whale.traded).toHaveLength(1);

  world.whale.propose({ intent_id: "second" });
  world.whale.fail(CONFIRM, { drop: true, times: 1 });
  await send();
  await panel.getByText(/Prüfe deine Positionen, bevor du noch einmal bestätigst/).waitFor();
  const nonceShown = async () => JSON.parse((await panel.locator("pre").textContent()) ?? "").nonce;
  const nonce = await nonceShown();
  await button("Abbrechen").click();
  await panel.getByText(/kann ausgeführt worden sein/).waitFor();
  await button("Bestätigen").click();
  expect(await nonceShown()).toBe(nonce);
  await button("Unterschreiben + senden").click();
  await panel.getByText("Bestätigung gesendet").waitFor();
  expect(world.whale.traded.map((payload) => payload.intent_id)).toEqual(["wal-1", "second"]);
});
