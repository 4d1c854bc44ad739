import type { Terminal } from "./terminal";

/** Signs in as a user of the world does: through the server's own page in a window of its own. */
export async function signIn({ page }: Terminal, email = "demo@kestrova.test"): Promise<void> {
  const opened = page.context().waitForEvent("page");
  await page.getByRole("main").getByRole("button", { name: "Anmelden" }).click();
  const signInPage = await opened;
  await signInPage.getByLabel("E-Mail").fill(email);
  await signInPage.getByLabel("Passwort").fill("demo");
  // The window may be gone before the click has ended.
  const closed = signInPage.waitForEvent("close");
  await signInPage.getByRole("button").click({ noWaitAfter: true });
  await closed;
}
