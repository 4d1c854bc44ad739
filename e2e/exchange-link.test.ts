import { expect, test } from "vitest";
import { launch } from "./harness";

test("an exchange can be linked and unlinked, and its positions stay open", async () => {
  const { page, shell, world } = await launch({ exchanges: ["bitget"] });
  await page.getByRole("tab").first().waitFor();
  await shell.clickMenu("broker.connect");
  const dialog = page.getByRole("dialog");
  await dialog.getByText("Andere Börse").click();
  await dialog.getByPlaceholder("Börse suchen").fill("mexc");
  await dialog.getByRole("button", { name: "mexc" }).click();
  await dialog.getByLabel("API-Key").fill("key-12345");
  await dialog.getByLabel("API-Secret").fill("secret-12345");
  await page.keyboard.press("Enter");
  await dialog.getByText("Mexc ist verbunden").waitFor();
  await dialog.getByRole("button", { name: "Zurück" }).click();
  const row = dialog.getByRole("listitem").filter({ hasText: "Mexc" });
  await row.getByText("Community").waitFor();

  const account = world.server.crypto.account("mexc");
  const long = { market: "futures", symbol: "BTCUSDT", side: "long", action: "open", leverage_acknowledged: true };
  account.order({ ...long, orderType: "market", size: "0.01" }, "before");
  await row.getByRole("button").click();
  const question = page.getByRole("alertdialog", { name: "Mexc trennen?" });
  await question.getByText("Offene Positionen und Orders bleiben an der Börse").waitFor();
  await question.getByRole("button", { name: "Trennen" }).click();
  await row.waitFor({ state: "detached" });
  await dialog.getByRole("listitem").filter({ hasText: "Bitget" }).waitFor();
  expect(world.server.crypto.account("mexc").futures.positions).toMatchObject([{ holdSide: "long", size: 0.01 }]);
});
