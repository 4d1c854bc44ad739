import { expect, test, vi } from "vitest";
import { HOSTS } from "../page-api/hosts";
import type { LocalSelfTestReport } from "../page-api/types";
import { bewerteUhr, type FetchedText, pruefeLokal, type SelfTestSources, serverHosts } from "./selftest-local";

const NOW = Date.parse("2026-01-01T12:00:00Z");
const HEALTHY: Partial<SelfTestSources> = {
  hosts: ["https://a.test"],
  feeds: ["https://f.test/"],
  now: () => NOW,
  fetchText: async (): Promise<FetchedText> => ({
    status: 200,
    date: new Date(NOW).toUTCString(),
    text: "version: 1.0.0\n",
    ms: 20,
  }),
  bridgeState: () => "running",
  bridgeVersion: async () => ({ version: "1.2.3" }),
  statusLast: () => ({ state: "waiting" }),
};
const answering = (answer: Partial<FetchedText>): Partial<SelfTestSources> => ({
  fetchText: async () => ({ status: 200, date: null, text: "", ms: 20, ...answer }),
});
const failing = (failure: Error): Partial<SelfTestSources> => ({
  fetchText: async () => {
    throw failure;
  },
});
const rowOf = (report: LocalSelfTestReport, id: string) => report.pruefungen.find((row) => row.id === id);

test("a healthy computer gets no advice", async () => {
  const report = await pruefeLokal(HEALTHY);
  expect(report).toMatchObject({ gesamt: "ok", stand: "2026-01-01T12:00:00.000Z", anzahl: { ok: 6 } });
  expect(report.pruefungen.every(({ hinweisKey }) => hinweisKey === "")).toBe(true);
  expect(report.pruefungen[0]).toMatchObject({ nameKey: "n.server", nameSuffix: " (a.test)" });
});

test.each<[string, Partial<SelfTestSources>, string, object]>([
  [
    "a server that redirects",
    answering({ status: 302 }),
    "lokal.server.a.test",
    { status: "fail", detail: "http=302" },
  ],
  ["a slow server", failing(new Error("aborted")), "lokal.server.a.test", { status: "fail", detail: "timeout" }],
  ["an unreachable server", failing(new Error("x")), "lokal.server.a.test", { status: "fail", detail: "unreachable" }],
  [
    "an answer without the server's time",
    answering({}),
    "lokal.uhr",
    { status: "uebersprungen", detail: "unknown", hinweisKey: "h.clock" },
  ],
  [
    "a difference between the clocks",
    answering({ date: new Date(NOW + 45_000).toUTCString() }),
    "lokal.uhr",
    { status: "warn", detail: "drift=45s" },
  ],
  [
    "an update feed without a version",
    answering({ text: "x" }),
    "lokal.feed.f.test",
    { status: "warn", detail: "http=200" },
  ],
  ["a crashed bridge", { bridgeState: () => "crashed" }, "lokal.bridge.prozess", { status: "fail" }],
  [
    "the unknown version of a crashed bridge",
    { bridgeState: () => "crashed" },
    "lokal.bridge.version",
    { status: "uebersprungen", detail: "not_running" },
  ],
  [
    "a user who is signed out",
    { statusLast: () => ({ state: "logged_out" }) },
    "lokal.anmeldung",
    { hinweisKey: "h.login" },
  ],
  [
    "an unknown sign-in state",
    { statusLast: () => null },
    "lokal.anmeldung",
    { status: "warn", hinweisKey: "h.server" },
  ],
])("the self-test reports %s", async (_name, sources, id, expected) => {
  const report = await pruefeLokal({ ...HEALTHY, ...sources });
  expect(rowOf(report, id)).toMatchObject(expected);
});

test("the self-test doesn't wait for a bridge that doesn't answer", async () => {
  vi.useFakeTimers();
  const report = pruefeLokal({ ...HEALTHY, bridgeVersion: () => new Promise(() => {}) });
  await vi.advanceTimersByTimeAsync(2000);
  expect(rowOf(await report, "lokal.bridge.version")).toMatchObject({ status: "warn", detail: "no_answer" });
  vi.useRealTimers();
});

test("the computer's clock is rated by its difference in whole seconds", () => {
  expect([-29, 30, -120, null].map(bewerteUhr)).toEqual(["ok", "warn", "fail", "uebersprungen"]);
});

test("the self-test also checks the server at the other domain", () => {
  const product = `https://www.${HOSTS.productDomain}`;
  expect(serverHosts(product)).toEqual([product, `https://${HOSTS.makerDomain}`]);
  const maker = `https://${HOSTS.makerDomain}`;
  expect(serverHosts(maker)).toEqual([maker, `https://app.${HOSTS.productDomain}`]);
});
