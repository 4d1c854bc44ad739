import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../../src/page-api/types";
import { faultText } from "../../../state/number-fault";
import { LIST_LAG_MS } from "../../../state/server/list-lag";
import { installHost, serverOf } from "../../../state/test-host";
import { setLanguage } from "../../../texts";
import { NumberFaultText } from "../../../ui";
import { readAutomation } from "./automation-settings";
import { WhaleAutomation } from "./WhaleAutomation";

const FRESH = { einsatzUsd: 100, hebel: 3, maxTradesTag: 4, halteMinuten: 45, schwelleUsd: 1e6, minTrades: 3 };
let stored: Record<string, unknown>;
let afterSaving: number | null;
let isDeaf: boolean;
/** What the server returns while its answers don't contain the last save yet. */
let former: Record<string, unknown> | null;
const days: ((answer: unknown) => void)[] = [];
const server = serverOf({
  "/api/whale/automatik": ({ method, body }: ApiFetchRequest) => {
    if (method === "PUT" && !afterSaving) stored = { ...(body as object), ausfuehrungBereit: true };
    if (method === "PUT" && afterSaving !== null) throw afterSaving;
    if (method !== "PUT" && isDeaf) throw 0;
    return method === "PUT" ? stored : (former ?? stored);
  },
  "/api/whale/backtest": () => new Promise((resolve) => days.push(resolve)),
});
const pass = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));
const field = (name: string) => screen.getByRole<HTMLInputElement>("textbox", { name });
const type = (name: string, value: string) => fireEvent.change(field(name), { target: { value } });
const press = async (name: string, role = "button") => {
  fireEvent.click(screen.getByRole(role, { name }));
  await pass();
};

beforeEach(async () => {
  vi.useFakeTimers();
  installHost({ api: server });
  await setLanguage("en");
  stored = { ...FRESH, automatikAn: false, ausfuehrungBereit: true };
  afterSaving = null;
  isDeaf = false;
  former = null;
  render(
    <NumberFaultText value={faultText}>
      <WhaleAutomation />
    </NumberFaultText>,
  );
  await pass();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("the switch saves the whole form, but nothing if a number is invalid", async () => {
  type("Leverage", "1,5");
  await press("OFF", "switch");
  expect(screen.getByRole("status").textContent).toContain("Not saved");
  expect(stored.automatikAn).toBe(false);
  type("Leverage", "5");
  await press("OFF", "switch");
  expect(stored).toMatchObject({ ...FRESH, automatikAn: true, hebel: 5 });
  // An invalid number doesn't prevent switching off.
  type("Leverage", "x");
  await press("ON", "switch");
  expect(stored).toMatchObject({ automatikAn: false, hebel: 5 });
});

test.each([
  ["Whale threshold (USD)", "500.000", "500.000 can be read in two ways"],
  ["Margin per trade (USD)", "1,000", "1,000 can be read in two ways"],
  ["Margin per trade (USD)", "0", "At least 1."],
  ["Leverage", "1000", "At most 150."],
  ["Max. trades per day", "2.5", "Please enter a whole number."],
  ["Leverage", "", "Please enter a whole number."],
  ["Leverage", "3x", "“3x” is not a number."],
])("the field %s rejects %j and shows the reason", async (name, text, why) => {
  type(name, text);
  await press("Save");
  expect(screen.getAllByRole("alert")[0]?.textContent).toContain(why);
  expect(stored).toMatchObject(FRESH);
});

test("a number whose separators have only one meaning is saved correctly", async () => {
  type("Whale threshold (USD)", "1'500'000");
  await press("Save");
  expect(stored.schwelleUsd).toBe(1_500_000);
});

test("the fields are read-only while saving, because the answer replaces their values", async () => {
  fireEvent.click(screen.getByRole("button", { name: "Save" }));
  expect(field("Leverage").readOnly).toBe(true);
  await pass();
  expect(field("Leverage").readOnly).toBe(false);
});

test("saving a number doesn't switch the automation on again if another computer has switched it off", async () => {
  await press("OFF", "switch");
  type("Leverage", "5");
  stored = { ...stored, automatikAn: false, minTrades: 9 };
  await pass(30_000);
  await press("Save");
  expect(stored).toMatchObject({ automatikAn: false, minTrades: 9, hebel: 5 });
});

test("changes from another computer are shown before the automation is switched on, and are never overwritten", async () => {
  stored = { ...stored, einsatzUsd: 50, hebel: 2 };
  type("Cluster from … trades", "5");
  await press("OFF", "switch");
  expect(stored).toMatchObject({ automatikAn: false, einsatzUsd: 50, hebel: 2, minTrades: 3 });
  expect(screen.getByRole("status").textContent).toContain("changed elsewhere");
  expect([field("Margin per trade (USD)").value, field("Leverage").value]).toEqual(["50", "2"]);
  await press("OFF", "switch");
  expect(stored).toMatchObject({ automatikAn: true, einsatzUsd: 50, hebel: 2, minTrades: 5 });
  // Switching off needs no second press, and keeps the numbers from the other computer.
  await pass(LIST_LAG_MS);
  stored = { ...stored, einsatzUsd: 20 };
  await press("ON", "switch");
  expect(stored).toMatchObject({ automatikAn: false, einsatzUsd: 20, hebel: 2 });
});

test("saved settings are shown and kept, although the server returns the former ones for some seconds", async () => {
  former = stored;
  type("Margin per trade (USD)", "10");
  await press("Save");
  expect(field("Margin per trade (USD)").value).toBe("10");
  await press("OFF", "switch");
  expect(stored).toMatchObject({ automatikAn: true, einsatzUsd: 10 });
  expect(screen.getByRole("switch").textContent).toBe("ON");
});

test("if the current settings can't be loaded, the automation can be switched off, but not on", async () => {
  isDeaf = true;
  await press("OFF", "switch");
  expect(stored.automatikAn).toBe(false);
  expect(screen.getByRole("status").textContent).toContain("nothing was sent");
  isDeaf = false;
  await pass(30_000);
  await press("OFF", "switch");
  expect(stored.automatikAn).toBe(true);
  isDeaf = true;
  await pass(30_000);
  await press("ON", "switch");
  expect(stored.automatikAn).toBe(false);
});

test.each([
  [0, "Saved."],
  [400, "the server rejected the input"],
  // The answer of a gateway that can't reach the server.
  [503, "nothing was sent"],
])("after a save fails with status %i, the stored settings are loaded from the server", async (status, text) => {
  afterSaving = status;
  await press("OFF", "switch");
  await pass(LIST_LAG_MS);
  expect(screen.getByRole("status").textContent).toContain(text);
  expect(screen.getByRole("switch").textContent).toBe(status === 0 ? "ON" : "OFF");
});

test("only the result of the last backtest is shown", async () => {
  await press("Compute");
  fireEvent.change(screen.getByRole("combobox", { name: "Backtest" }), { target: { value: "3" } });
  await pass();
  const counts = ["summeGvUsd", "liquidiert", "gewinner", "verlierer", "unentschieden", "verworfen", "wegenTageslimit"];
  const zeros = Object.fromEntries([...counts, "nichtAnalysiert", "gebuehrenUsd"].map((name) => [name, 0]));
  for (const [at, tage] of [30, 14].entries()) days[1 - at]?.({ ...FRESH, ...zeros, tage, trades: [] });
  await pass();
  expect(screen.getByText(/over 30 days/)).toBeTruthy();
});

test("the automation can also be switched off if the server sends its amounts as strings", () => {
  const sent = { ...FRESH, einsatzUsd: "100.00", automatikAn: true };
  expect(readAutomation(sent)).toEqual({ ...FRESH, automatikAn: true, ausfuehrungBereit: false });
});
