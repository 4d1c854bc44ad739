import { expect, test } from "vitest";
import { isOwnPage } from "./own-page";

const PAGE = "kestrova://terminal/index.html";

test.each([
  [PAGE, true],
  [`${PAGE}?x=1#y`, true],
  ["kestrova://terminal/other.html", false],
  ["kestrova://elsewhere/index.html", false],
  ["https://terminal/index.html", false],
  ["file:///app/dist/index.html", false],
  ["about:blank", false],
  ["", false],
])("%s is the terminal's own page: %s", (address, own) => {
  expect(isOwnPage(address, PAGE)).toBe(own);
});
