import { IS_PACKAGED } from "../config";

/** Set by the build; false for everything that is packaged. */
declare const __LOCAL_WORLD__: boolean;

/** Public half of the key pair that signs every release. A build setting: the maker's own key belongs here. */
const RELEASE_KEY = `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEAXBzIs396evV5CmgIYxD4IxPpr9d1Rvr9gJh7qE2bVVc=
-----END PUBLIC KEY-----
`;

/** A local world signs its own feed; a packaged build never takes a key from outside. */
export function updateKeyPem(): string {
  const localKey = __LOCAL_WORLD__ && !IS_PACKAGED ? process.env.KESTROVA_LOCAL_UPDATE_KEY : undefined;
  return localKey || RELEASE_KEY;
}
