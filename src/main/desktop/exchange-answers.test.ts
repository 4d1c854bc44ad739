import type { Session } from "electron";
import { expect, test, vi } from "vitest";
import { PAGE_URL } from "../config";
import { letPageReadExchanges } from "./exchange-answers";

const OWN = { url: PAGE_URL, parent: null };

test.each([
  ["the terminal's page", { method: "GET", frame: OWN }, true],
  ["another page", { method: "GET", frame: { url: "https://kestrova.test/login", parent: null } }, false],
  ["a frame", { method: "GET", frame: { url: PAGE_URL, parent: OWN } }, false],
  ["a page that is gone", { method: "GET", frame: null }, false],
  ["the browser before the page's own request", { method: "OPTIONS", frame: OWN }, false],
])("only the terminal's page can read the response of an exchange: a request of %s", (_, request, opened) => {
  const onHeadersReceived = vi.fn();
  letPageReadExchanges({ webRequest: { onHeadersReceived } } as unknown as Session);
  const [filter, listener] = onHeadersReceived.mock.lastCall ?? [];
  expect(filter.urls).toEqual(["https://binance.test/*", "https://bitget.test/*", "https://okx.test/*"]);

  const answer = vi.fn();
  const responseHeaders = { date: ["today"], "access-control-allow-origin": ["https://binance.test"] };
  listener({ ...request, responseHeaders }, answer);
  const headers = {
    date: ["today"],
    "Access-Control-Allow-Origin": ["*"],
    "Access-Control-Expose-Headers": ["Retry-After"],
  };
  expect(answer).toHaveBeenCalledExactlyOnceWith(opened ? { responseHeaders: headers } : {});
});
