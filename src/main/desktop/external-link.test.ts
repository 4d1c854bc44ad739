import { expect, test } from "vitest";
import { isExternalLink } from "./external-link";

test.each([
  ["mailto:Support@Kestrova.test?subject=x", true],
  ["mailto:support@elsewhere.test", false],
  ["mailto:support@elsewhere.test?cc=support@kestrova.test", false],
  ["https://UPDATES.brantel.test/x", true],
  ["https://etherscan.io/address/0x1", true],
  ["https://app.brantel.test:8443/", false],
  ["http://app.brantel.test/", false],
  ["https://app.brantel.test.elsewhere.test/", false],
  ["file:///etc/passwd", false],
  ["nonsense", false],
  [["https://app.brantel.test/"], false],
])("%s may be opened: %s", (address, allowed) => {
  expect(isExternalLink(address)).toBe(allowed);
});
