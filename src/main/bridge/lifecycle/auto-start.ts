import { messageOf } from "../../log/message-of";
import { isUp, type LifecycleContext } from "./context";
import { startIfSignedIn } from "./start";

const WAITS_MS = [500, 3_000, 6_000, 12_000, 20_000, 30_000];

/**
 * Starts the bridge together with the terminal. If all attempts for a signed-in user fail, starts the bridge without a
 * sign-in.
 */
export async function autoStart(context: LifecycleContext): Promise<void> {
  const { getManager, operations } = context;
  const info = (text: string) => context.log.log("lifecycle", `autoStartBridgeWithRetry: ${text}`);
  const warn = (text: string) => context.log.warn("lifecycle", `autoStartBridgeWithRetry: ${text}`);
  const hasEnded = operations.watchForEnd();
  for (const [index, wait] of WAITS_MS.entries()) {
    await new Promise((resolve) => setTimeout(resolve, wait));
    const manager = getManager();
    // Stop trying if the user has signed out, or if the terminal is shutting down.
    if (!manager || hasEnded()) return;
    if (isUp(manager)) return info("Bridge laeuft bereits - fertig.");
    const attempt = index + 1;
    try {
      const { ok, reason } = await startIfSignedIn(context);
      info(ok ? `Bridge gestartet nach Versuch ${attempt}` : `Versuch ${attempt} -> ${reason} (retry)`);
      if (ok) return;
    } catch (error) {
      warn(`Versuch ${attempt} Fehler: ${messageOf(error)}`);
    }
  }
  // Start without a sign-in. With a key from the Windows vault, the bridge can send prices to the server even if the
  // user doesn't sign in after a restart of the computer.
  const manager = getManager();
  if (!manager || isUp(manager) || operations.refusal() || hasEnded()) return;
  info("Tresor-Modus — starte Bridge ohne Login (Key aus dem Windows-Tresor, falls vorhanden).");
  try {
    await manager.start();
    info("Bridge im Tresor-Modus gestartet.");
  } catch (error) {
    warn(`Tresor-Modus-Start fehlgeschlagen: ${messageOf(error)}`);
  }
}
