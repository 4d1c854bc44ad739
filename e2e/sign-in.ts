import type { Terminal } from "./terminal";

/** Signs in as a user does: on the server's own page, in a separate window. */
export async function signIn({ page }: Terminal, email = "demo@kestrova.test"): Promise<void> {
  const opened = page.context().waitForEvent("page");
  await page.getByRole("main").getByRole("button", { name: "Anmelden" }).click();
  const signInPage = await opened;
  await signInPage.getByLabel("E-Mail").fill(email);
  await signInPage.getByLabel("Passwort").fill("demo");
  // Don't wait for the end of the click, because the window may already be closed by then.
  const closed = signInPage.waitForEvent("close");
  await signInPage.getByRole("button").click({ noWaitAfter: true });
  await closed;
}
