import { device } from "../protocol/device";
import { registerDevice } from "../protocol/whale-client";
import { forgetConfirmed } from "./confirmation-desk";

/** The minimum length of a one-time code. */
export const CODE_LENGTH = 16;

/**
 * The main process returns this error if this computer has a key that can't be used. Such a key is replaced only if the
 * user agrees.
 */
export const KEY_EXISTS = "Geraeteschluessel existiert bereits";

/**
 * Creates a key for this computer if there is none, and registers it with the service for the owner of the one-time
 * code. After an error, the next call continues with the step that failed.
 */
export async function setUpDevice(code: string, replacesKey = false): Promise<void> {
  const { identitaet, publicKeyB64 } = await device.status();
  const own = identitaet && publicKeyB64 ? { ...identitaet, publicKeyB64 } : await device.makeKey(replacesKey);
  const { userId, role } = await registerDevice(code, own);
  await device.keepUser(userId, role);
  forgetConfirmed();
}
