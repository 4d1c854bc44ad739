import { expect, test } from "vitest";
import { runMakerFollowLoop } from "./follow-loop";
import type { FollowSettings, MakerFinalReport, MakerRunReport } from "./run-types";
import { isFinal } from "./run-types";
import { type Fault, testExchange } from "./test-exchange";

const SETTINGS: FollowSettings = {
  geduldSek: 60,
  maxAbstandProzent: null,
  minAbstandMs: 500,
  abstandTicks: 1,
  nachAblauf: "abbrechen",
};

type World = ReturnType<typeof testExchange>["exchange"];

interface Play {
  settings?: Partial<FollowSettings>;
  aktion?: "open" | "close";
  /** The faults of the first calls of each kind. All later calls work. */
  faults?: Partial<Record<"place" | "cancel" | "info" | "orders", (Fault | undefined)[]>>;
  onTime?: (world: World, stop: () => void) => void;
}

async function play({ settings, aktion = "open", faults = {}, onTime }: Play) {
  const { exchange, boerse } = testExchange((call) => faults[call]?.shift());
  const reports: MakerRunReport[] = [];
  const final = new Promise<MakerFinalReport>((resolve) => {
    const stop = runMakerFollowLoop({
      seite: "long",
      aktion,
      menge: "1",
      tick: 0.1,
      boerse,
      einstellungen: { ...SETTINGS, ...settings },
      jetzt: exchange.jetzt,
      warte: exchange.warte,
      melde: (report) => {
        reports.push(report);
        if (isFinal(report)) resolve(report);
      },
    });
    exchange.onTime = () => onTime?.(exchange, stop);
  });
  return { report: await final, exchange, reports };
}

/** Keeps moving the price away, so that the order must follow. */
const running = (world: World) => {
  world.price = (world.price ?? 0) + 1;
};

test.each<[string, Play, Partial<MakerFinalReport> & Record<string, unknown>, { filled: number; live?: number }]>([
  ["filled at once", { onTime: (world) => world.fill(1) }, { art: "gefuellt" }, { filled: 1 }],
  [
    "the time limit ends after a part was filled",
    { onTime: (world) => world.now < 400 && world.fill(0.4) },
    { art: "teilgefuellt", gefuellt: "0.4", rest: "0.6", grund: "zeit", orderOffen: false },
    { filled: 0.4 },
  ],
  [
    "the order stays in the market if the settings say so",
    { settings: { nachAblauf: "liegenlassen" } },
    { art: "beendet", grund: "zeit", orderOffen: true },
    { filled: 0, live: 1 },
  ],
  [
    "the price moves too far away",
    { settings: { maxAbstandProzent: 2 }, onTime: running },
    { art: "beendet", grund: "abstand", orderOffen: false },
    { filled: 0 },
  ],
  [
    "the user stops the run",
    { onTime: (world, stop) => world.now > 3000 && stop() },
    { art: "beendet", grund: "abbruch", orderOffen: false },
    { filled: 0 },
  ],
  [
    "the order is filled between the check and the cancel",
    {
      faults: { cancel: ["fills before cancel"] },
      onTime: (world) => (world.now < 2000 ? running(world) : world.fill(1)),
    },
    { art: "gefuellt" },
    { filled: 1 },
  ],
  [
    "the answer to the order is lost, so the order is looked up and not sent again",
    { faults: { place: ["answer lost"] }, onTime: (world) => world.now > 3000 && world.fill(1) },
    { art: "gefuellt" },
    { filled: 1 },
  ],
  [
    "the list of orders never says how much is filled, so the exchange is asked about the order itself",
    {
      faults: { orders: Array(50).fill("no amounts") },
      onTime: (world) => (world.now < 2000 ? running(world) : world.fill(0.5)),
    },
    { art: "gefuellt" },
    { filled: 1 },
  ],
  [
    "the order is rejected",
    { faults: { place: ["refused"] } },
    { art: "fehler", text: "insufficient balance" },
    { filled: 0 },
  ],
  [
    "the order may still arrive",
    { faults: { place: ["order lost"] } },
    { art: "beendet", grund: "zustand_unbekannt" },
    { filled: 0 },
  ],
  [
    "the order is in the market, but the exchange can't look it up yet",
    { faults: { place: ["answer lost"], info: ["not found", "not found"] } },
    { art: "beendet", grund: "zustand_unbekannt" },
    { filled: 0, live: 1 },
  ],
  [
    "nobody knows whether the order has arrived",
    { faults: { place: ["answer lost"], info: ["no info"] } },
    { art: "beendet", grund: "zustand_unbekannt" },
    { filled: 0, live: 1 },
  ],
  [
    "all orders are rejected because the market would fill them at once",
    { faults: { place: ["post-only", "post-only later", "post-only", "post-only later", "post-only"] } },
    { art: "beendet", grund: "ablehnungen", orderOffen: false },
    { filled: 0 },
  ],
  [
    "the cancel fails",
    {
      faults: { cancel: ["cancel fails"] },
      onTime: (world, stop) => {
        if (world.now < 1000) world.fill(0.2);
        else stop();
      },
    },
    { art: "teilgefuellt", gefuellt: "0.4", grund: "storno_fehlgeschlagen", orderOffen: true },
    { filled: 0.4, live: 1 },
  ],
  [
    "the cancel works, but its answer is lost",
    { faults: { cancel: ["cancel answer lost"] }, onTime: (world, stop) => world.now > 1000 && stop() },
    { art: "beendet", grund: "abbruch", orderOffen: false },
    { filled: 0 },
  ],
  [
    "the known filled amount is reported if the exchange stops answering after a cancel",
    {
      faults: { info: ["no info", "no info", "no info", "no info"] },
      onTime: (world, stop) => {
        if (world.now < 400) world.fill(0.4);
        else stop();
      },
    },
    { art: "teilgefuellt", gefuellt: "0.4", rest: "0.6", grund: "zustand_unbekannt" },
    { filled: 0.4 },
  ],
  [
    "the order is cancelled elsewhere",
    { onTime: (world) => world.now > 2000 && world.cancelAll() },
    { art: "beendet", grund: "fremd_storniert", orderOffen: false },
    { filled: 0 },
  ],
  [
    "a sale goes on waiting while no price is known",
    {
      aktion: "close",
      settings: { maxAbstandProzent: 1 },
      onTime: (world) => {
        world.price = null;
        if (world.now > 20_000) world.fill(1);
      },
    },
    { art: "gefuellt" },
    { filled: 1 },
  ],
])("%s", async (_name, course, expected, { filled, live = 0 }) => {
  const { report, exchange } = await play(course);
  expect(report).toMatchObject(expected);
  expect({ filled: exchange.filled(), live: exchange.live().length }).toEqual({ filled, live });
});

test("after rejections, an order is placed further from the market, and the next one near the market again", async () => {
  const { exchange } = await play({
    faults: { place: ["post-only", "post-only"] },
    onTime: (world) => world.now > 6000 && world.fill(1),
  });
  expect(exchange.book.map(({ price }) => price)).toEqual([99.7, 99.9]);
});

test("with random faults, a run never fills too much, never has two open orders and reports what the exchange has done", async () => {
  const FAULTS = {
    place: ["answer lost", "order lost", "post-only", "post-only later"],
    cancel: ["cancel fails", "cancel answer lost", "fills before cancel"],
    info: ["no info"],
    orders: ["no info"],
  } as const;
  const ends = new Set<string>();
  for (let seed = 1; seed <= 600; seed += 1) {
    const random = randomOf(seed);
    const { exchange, boerse } = testExchange((call) => {
      const faults = FAULTS[call];
      return random() < 0.06 ? faults[Math.floor(random() * faults.length)] : undefined;
    });
    const report = await new Promise<MakerFinalReport>((resolve) => {
      const stop = runMakerFollowLoop({
        seite: "short",
        aktion: "open",
        menge: "1",
        tick: 0.1,
        boerse,
        einstellungen: { ...SETTINGS, nachAblauf: random() < 0.5 ? "abbrechen" : "liegenlassen" },
        jetzt: exchange.jetzt,
        warte: exchange.warte,
        melde: (said) => isFinal(said) && resolve(said),
      });
      exchange.onTime = () => {
        exchange.price = 100 + Math.round(random() * 20) / 10;
        if (random() < 0.04) exchange.fill(Math.round(random() * 50) / 100);
        if (random() < 0.01) stop();
        expect(exchange.live().length).toBeLessThanOrEqual(1);
      };
    });
    const filled = exchange.filled();
    const isUnknown = "grund" in report && report.grund === "zustand_unbekannt";
    const said = report.art === "gefuellt" ? 1 : report.art === "teilgefuellt" ? Number(report.gefuellt) : 0;
    ends.add("grund" in report ? report.grund : report.art);
    expect(filled, `seed ${seed}`).toBeLessThanOrEqual(1);
    if (isUnknown) expect(said, `seed ${seed}`).toBeLessThanOrEqual(filled);
    else {
      const orderOffen = "orderOffen" in report && report.orderOffen;
      expect({ seed, said, orderOffen }).toEqual({ seed, said: filled, orderOffen: exchange.live().length > 0 });
    }
  }
  expect([...ends].sort()).toEqual(expect.arrayContaining(["abbruch", "gefuellt", "storno_fehlgeschlagen", "zeit"]));
});

/** Returns a function for random numbers. With the same seed, it returns the same numbers. */
function randomOf(seed: number): () => number {
  let state = seed * 2_654_435_761;
  return () => {
    state = (Math.imul(state ^ (state >>> 15), 2_246_822_519) + 0x9e3779b9) | 0;
    return ((state ^ (state >>> 13)) >>> 0) / 2 ** 32;
  };
}
