import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { calendarEvent, type Loose, NOON, newsItem, windowOf } from "../../standins/server/calendar/sample-windows";
import { AuthStore } from "../state/server/auth-store";
import { installHost, serverOf } from "../state/test-host";
import { setLanguage } from "../texts";
import { NewsCountdownBanner } from "./banner/NewsCountdownBanner";
import { CalendarPanel } from "./calendar/CalendarPanel";
import { NewsFeedPanel } from "./news/NewsFeedPanel";

const MINUTE = 60_000;
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
let events: Loose[] = [];
let coverage: Loose = {};
const server = serverOf({
  "/api/market/ereignisse": ({ url }) => {
    const query = new URL(url).searchParams;
    const asked = { von: query.get("von"), bis: query.get("bis") };
    return windowOf(query.get("schicht") as "news", events, { ...asked, ...coverage });
  },
  "/api/market/reaktion": () => ({ reaktionen: [{ symbol: "XAUUSD", vor: 100, jetzt: 99, pct: -1 }, { symbol: 1 }] }),
});

beforeEach(async () => {
  vi.useFakeTimers({ now: NOON });
  localStorage.clear();
  server.asked.length = 0;
  coverage = {};
  installHost({ api: server });
  await setLanguage("en");
  AuthStore.setState({ authenticated: true, loading: false, userId: "anna" });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("the calendar shows one page at a time, and returns to the first page when the filter changes", async () => {
  events = Array.from({ length: 450 }, (_, at) => calendarEvent({ id: `${at}`, title: `Event ${at}` }));
  render(<CalendarPanel />);
  await pass(0);
  // Testing Library's queries take seconds for such a long list.
  const shown = () => document.querySelectorAll("li").length;
  const button = () => [...document.querySelectorAll("button")].find((one) => one.textContent === "Show more events");
  const more = () => fireEvent.click(button() as HTMLElement);
  const filter = screen.getByLabelText("Filter impact");
  expect(shown()).toBe(200);
  more();
  more();
  expect(shown()).toBe(450);
  expect(button()).toBeUndefined();
  fireEvent.change(filter, { target: { value: "1" } });
  expect(shown()).toBe(200);
  fireEvent.change(filter, { target: { value: "3" } });
  expect(screen.getByText("No events for this filter.")).toBeTruthy();
});

test.each([
  ["calendar", CalendarPanel, (at: number) => calendarEvent({ id: `${at}`, title: `Event ${at}` })],
  ["news", NewsFeedPanel, (at: number) => newsItem(`${at}`)],
])("a failed refresh neither shortens the %s list nor closes its details", async (_, List, entry) => {
  events = Array.from({ length: 250 }, (_, at) => entry(at));
  render(<List />);
  await pass(0);
  fireEvent.click([...document.querySelectorAll("button")].at(-1) as HTMLElement);
  const length = document.querySelectorAll("li").length;
  const details = document.querySelector("li details") as HTMLDetailsElement;
  details.open = true;
  coverage = { anzahl: -1 };
  await pass(5 * MINUTE + 1000);
  expect(/Next try at/.test(document.body.textContent)).toBe(true);
  expect([document.querySelectorAll("li").length, details.isConnected]).toEqual([length, true]);
});

test("a calendar that begins today moves on to the next day at midnight, whatever number of days it shows", async () => {
  events = [];
  render(<CalendarPanel />);
  await pass(0);
  fireEvent.click(screen.getByRole("radio", { name: "14 days" }));
  await pass(250);
  screen.getByText("2026-09-16 – 2026-09-29");
  await pass(24 * 60 * MINUTE);
  screen.getByText("2026-09-17 – 2026-09-30");
});

test("news are loaded automatically as soon as the server has confirmed the sign-in", async () => {
  events = [newsItem("1")];
  AuthStore.setState({ leaving: "signIn", isUnconfirmed: true });
  render(<NewsFeedPanel />);
  await pass(MINUTE);
  expect([screen.queryByText("News 1"), server.asked]).toEqual([null, []]);
  act(() => AuthStore.setState({ leaving: null, isUnconfirmed: false }));
  await pass(1000);
  screen.getByText("News 1");
});

test("news without a publication time follow after all other news", async () => {
  const items = (count: number, published?: null) =>
    Array.from({ length: count }, (_, at) => newsItem(`${published} ${at}`, published));
  events = [...items(150), ...items(80, null)];
  render(<NewsFeedPanel />);
  await pass(0);
  const shown = () => [/^News undefined/, /^News null/].map((name) => screen.queryAllByText(name).length);
  expect(shown()).toEqual([100, 0]);
  const more = () => fireEvent.click(screen.getByText("Show more events"));
  more();
  expect(shown()).toEqual([150, 50]);
  more();
  expect(shown()).toEqual([150, 80]);
});

test("a closed countdown appears again with the next warning, and later shows the reaction of the markets", async () => {
  events = [calendarEvent({ at: NOON + 20 * MINUTE, country: "US", markets: ["XAUUSD"] }, NOON)];
  render(<NewsCountdownBanner />);
  await pass(0);
  expect(screen.getByRole("alert").textContent).toContain("US CPI m/m — in 20 min");
  fireEvent.click(screen.getByRole("button", { name: "Dismiss" }));
  expect(screen.queryByRole("alert")).toBeNull();
  await pass(6 * MINUTE);
  expect(screen.getByRole("alert").textContent).toContain("in 14 min");
  events = [calendarEvent({ at: NOON + 20 * MINUTE, markets: ["XAUUSD"] }, NOON + 20 * MINUTE)];
  await pass(15 * MINUTE);
  expect(screen.getByRole("alert").textContent).toMatch(/0\.6% \(higher than expected\).*XAUUSD −1\.00 % down/);
  await pass(30 * MINUTE);
  expect(screen.queryByRole("alert")).toBeNull();
  const asked = server.asked.filter((request) => request.includes("reaktion")).length;
  await pass(MINUTE);
  expect(server.asked.filter((request) => request.includes("reaktion"))).toHaveLength(asked);
});

test("a user who is signed out reads that there are no warnings", async () => {
  AuthStore.setState({ authenticated: false, userId: null });
  render(<NewsCountdownBanner />);
  await pass(MINUTE);
  expect(screen.getByRole("status").textContent).toContain("You are not signed in");
  expect(server.asked).toEqual([]);
});

test.each([
  ["keine_quelle", false, "status"],
  ["unsicher", false, "status"],
  ["unvollstaendig", false, "status"],
  ["unvollstaendig", true, "alert"],
  ["leer_belegt", false, null],
])("with the calendar state %s (event known: %s), the banner has the role %s", async (zustand, isKnown, role) => {
  events = isKnown ? [calendarEvent({ at: NOON + 20 * MINUTE }, NOON)] : [];
  coverage = { zustand, vollstaendigkeitBeansprucht: zustand === "leer_belegt" };
  render(<NewsCountdownBanner />);
  await pass(0);
  const shown = ["status", "alert"].filter((one) => screen.queryByRole(one));
  expect(shown).toEqual(role === null ? [] : [role]);
  if (role === "status") expect(screen.getByRole(role).textContent).toContain("Event warning inactive");
});
