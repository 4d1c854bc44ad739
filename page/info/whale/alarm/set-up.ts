import { device } from "../protocol/device";
import { registerDevice } from "../protocol/whale-client";
import { forgetConfirmed } from "./confirmation-desk";

/** The minimum length of a one-time code. */
export const CODE_LENGTH = 16;

/**
 * The main process returns this error if it should create a key, but there is already a key file on this computer.
 * `setUpDevice` requests a new key only if there is no usable one, so the key in this file can't be used. Ask the user
 * whether a new key may replace it.
 */
export const KEY_EXISTS = "Geraeteschluessel existiert bereits";

/**
 * Registers this computer with the whale service, for the user who got the one-time code. Creates the computer's key
 * first if there is none. If `replacesKey` is true, a new key may replace a key that can't be used. After an error,
 * call the function again: it uses the key that was already created.
 */
export async function setUpDevice(code: string, replacesKey = false): Promise<void> {
  const { identitaet, publicKeyB64 } = await device.status();
  const own = identitaet && publicKeyB64 ? { ...identitaet, publicKeyB64 } : await device.makeKey(replacesKey);
  const { userId, role } = await registerDevice(code, own);
  await device.keepUser(userId, role);
  forgetConfirmed();
}
