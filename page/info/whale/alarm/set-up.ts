import { device } from "../protocol/device";
import { registerDevice } from "../protocol/whale-client";
import { forgetConfirmed } from "./confirmation-desk";

/** The shortest code that a service gives out. */
export const CODE_LENGTH = 16;

/** The host's words for a key that it can't use, and replaces only when the user wants it. */
export const KEY_EXISTS = "Geraeteschluessel existiert bereits";

/**
 * Makes this computer's key, unless an earlier try has, and has the service enter it for the user of the code. Each step
 * that was done stays done, so that the next try goes on from there.
 */
export async function setUpDevice(code: string, replacesKey = false): Promise<void> {
  const { identitaet, publicKeyB64 } = await device.status();
  const own = identitaet && publicKeyB64 ? { ...identitaet, publicKeyB64 } : await device.makeKey(replacesKey);
  const { userId, role } = await registerDevice(code, own);
  await device.keepUser(userId, role);
  forgetConfirmed();
}
