/*
 * Checks how Set-Cookie lines are parsed and which requests then include the cookie. Both tables
 * parse their lines as answers from one URL at one fixed time, so default domains, default paths
 * and end times are predictable.
 */
import { expect, test } from "vitest";
import { isSentTo, parseSetCookie } from "./set-cookie";

const NOW = Date.parse("2026-06-03T12:00:00Z");
const URL_OF_ANSWER = new URL("https://app.kestrova.test/api/auth/session");

// `toMatchObject` ignores fields that a case doesn't list. Without a Path, `/api/auth/session` is
// cut at its last slash to `/api/auth`.
test.each([
  ["s=a=b; Path=/; Secure; HttpOnly", { name: "s", value: "a=b", path: "/", secure: true, httpOnly: true }],
  ["s=1", { domain: "app.kestrova.test", path: "/api/auth", expires: -1, secure: false }],
  ["s=1; domain=Kestrova.test; samesite=lax", { domain: ".kestrova.test", sameSite: "Lax" }],
  ["s=1; Max-Age=60; Expires=Thu, 01 Jan 1970 00:00:00 GMT", { expires: NOW / 1000 + 60 }],
  ["s=; Max-Age=0", { value: "", expires: 0 }],
  ["s=1; Domain=brantel.test", undefined],
  ["; Path=/", undefined],
])("the cookie '%s' is parsed correctly", (line, expected) => {
  const cookie = parseSetCookie(line, URL_OF_ANSWER, NOW);
  if (expected) expect(cookie).toMatchObject(expected);
  else expect(cookie).toBeUndefined();
});

test.each([
  ["s=1; Path=/api", "https://app.kestrova.test/api/x", true],
  ["s=1; Path=/api", "https://app.kestrova.test/apix", false],
  ["s=1; Path=/", "https://www.app.kestrova.test/", false],
  ["s=1; Path=/; Domain=kestrova.test", "https://www.kestrova.test/", true],
  ["s=1; Path=/; Secure", "http://app.kestrova.test/", false],
])("the cookie '%s' is sent to %s: %s", (line, address, expected) => {
  const cookie = parseSetCookie(line, URL_OF_ANSWER, NOW);
  // If parsing fails, this gives undefined, which isn't `false`, so a rejected cookie can't pass
  // as one that isn't sent.
  expect(cookie && isSentTo(cookie, new URL(address))).toBe(expected);
});
