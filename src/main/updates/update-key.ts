import { IS_PACKAGED } from "../config";

/** Set by the build. True if the program talks to simulated servers on this computer, false in packaged programs. */
declare const __LOCAL_WORLD__: boolean;

/**
 * The public key that checks the signature of every release. Whoever builds a release must first replace this key by
 * the public key that belongs to their own signing key.
 */
const RELEASE_KEY = `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEAXBzIs396evV5CmgIYxD4IxPpr9d1Rvr9gJh7qE2bVVc=
-----END PUBLIC KEY-----
`;

/** Returns the public key that checks the updates' signatures. Only a development build accepts a test feed's key. */
export function updateKeyPem(): string {
  const localKey = __LOCAL_WORLD__ && !IS_PACKAGED ? process.env.KESTROVA_LOCAL_UPDATE_KEY : undefined;
  return localKey || RELEASE_KEY;
}
