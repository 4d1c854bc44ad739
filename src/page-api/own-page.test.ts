import { expect, test } from "vitest";
import { isInFolderOf, isOwnPage } from "./own-page";

const PAGE = "file:///C:/Users/J%C3%BCrg%20M/app/dist/index.html";

test.each([
  [PAGE, true],
  [`${PAGE}?x=1#y`, true],
  ["file:///C:/Users/Jürg M/app/dist/index.html", true],
  ["file:///c:/Users/J%C3%BCrg%20M/app/dist/index.html", true],
  ["file:///C:/Users/J%C3%BCrg%20M/app/dist/other.html", false],
  ["file://host/C:/Users/J%C3%BCrg%20M/app/dist/index.html", false],
  ["https://kestrova.test/C:/Users/J%C3%BCrg%20M/app/dist/index.html", false],
  ["about:blank", false],
  ["", false],
])("own page: %s", (address, own) => {
  expect(isOwnPage(address, PAGE)).toBe(own);
});

test("a folder ends at its own name", () => {
  expect(isInFolderOf("file:///app/dist/assets/a.js", "file:///app/dist/index.html")).toBe(true);
  expect(isInFolderOf("file:///app/dist-evil/a.html", "file:///app/dist/index.html")).toBe(false);
  expect(isInFolderOf("file:///app/dist/%2e%2e/a.html", "file:///app/dist/index.html")).toBe(false);
});
