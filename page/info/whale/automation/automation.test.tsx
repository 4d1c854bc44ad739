import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../../src/page-api/types";
import { faultText } from "../../../state/number-fault";
import { installHost, serverOf } from "../../../state/test-host";
import { setLanguage } from "../../../texts";
import { NumberFaultText } from "../../../ui";
import { WhaleAutomation } from "./WhaleAutomation";

const FRESH = { einsatzUsd: 100, hebel: 3, maxTradesTag: 4, halteMinuten: 45, schwelleUsd: 1e6, minTrades: 3 };
let stored: Record<string, unknown>;
let afterSaving: number | null;
let isDeaf: boolean;
const days: ((answer: unknown) => void)[] = [];
const server = serverOf({
  "/api/whale/automatik": ({ method, body }: ApiFetchRequest) => {
    if (method === "PUT" && afterSaving !== 400) stored = { ...(body as object), ausfuehrungBereit: true };
    if (method === "PUT" && afterSaving !== null) throw afterSaving;
    if (method !== "PUT" && isDeaf) throw 0;
    return stored;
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

test("the switch saves the whole form, and nothing while a number is none", async () => {
  type("Leverage", "1,5");
  await press("OFF", "switch");
  expect(screen.getByRole("status").textContent).toContain("Not saved");
  expect(stored.automatikAn).toBe(false);
  type("Leverage", "5");
  await press("OFF", "switch");
  expect(stored).toMatchObject({ ...FRESH, automatikAn: true, hebel: 5 });
  // Getting out waits for no number.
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
])("as %s, %j isn't saved, and the field says why", async (name, text, why) => {
  type(name, text);
  await press("Save");
  expect(screen.getAllByRole("alert")[0]?.textContent).toContain(why);
  expect(stored).toMatchObject(FRESH);
});

test("a threshold with marks that can be read in one way alone is saved as it was meant", async () => {
  type("Whale threshold (USD)", "1'500'000");
  await press("Save");
  expect(stored.schwelleUsd).toBe(1_500_000);
});

test("takes no number while the others are saved, which the answer would undo", async () => {
  fireEvent.click(screen.getByRole("button", { name: "Save" }));
  expect(field("Leverage").readOnly).toBe(true);
  await pass();
  expect(field("Leverage").readOnly).toBe(false);
});

test("what another computer switched off isn't switched on again by saving a number", async () => {
  await press("OFF", "switch");
  type("Leverage", "5");
  stored = { ...stored, automatikAn: false, minTrades: 9 };
  await pass(30_000);
  await press("Save");
  expect(stored).toMatchObject({ automatikAn: false, minTrades: 9, hebel: 5 });
});

test("what another computer has changed a moment ago is shown before the automation trades with it, and never undone", async () => {
  stored = { ...stored, einsatzUsd: 50, hebel: 2 };
  type("Cluster from … trades", "5");
  await press("OFF", "switch");
  expect(stored).toMatchObject({ automatikAn: false, einsatzUsd: 50, hebel: 2, minTrades: 3 });
  expect(screen.getByRole("status").textContent).toContain("changed elsewhere");
  expect([field("Margin per trade (USD)").value, field("Leverage").value]).toEqual(["50", "2"]);
  await press("OFF", "switch");
  expect(stored).toMatchObject({ automatikAn: true, einsatzUsd: 50, hebel: 2, minTrades: 5 });
  // Getting out asks nothing, and leaves the other one's numbers alone.
  stored = { ...stored, einsatzUsd: 20 };
  await press("ON", "switch");
  expect(stored).toMatchObject({ automatikAn: false, einsatzUsd: 20, hebel: 2 });
});

test("without a look at what holds now, the automation goes off and never on", async () => {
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
  [400, "Not saved"],
])("after the answer %i to a save the server itself is asked what holds", async (status, text) => {
  afterSaving = status;
  await press("OFF", "switch");
  await pass();
  expect(screen.getByRole("status").textContent).toContain(text);
  expect(screen.getByRole("switch").textContent).toBe(status === 0 ? "ON" : "OFF");
});

test("only the backtest that was asked for last is shown", async () => {
  await press("Compute");
  fireEvent.change(screen.getByRole("combobox", { name: "Backtest" }), { target: { value: "3" } });
  await pass();
  const counts = ["summeGvUsd", "liquidiert", "gewinner", "verlierer", "unentschieden", "verworfen", "wegenTageslimit"];
  const zeros = Object.fromEntries([...counts, "nichtAnalysiert", "gebuehrenUsd"].map((name) => [name, 0]));
  for (const [at, tage] of [30, 14].entries()) days[1 - at]?.({ ...FRESH, ...zeros, tage, trades: [] });
  await pass();
  expect(screen.getByText(/over 30 days/)).toBeTruthy();
});
