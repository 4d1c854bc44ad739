import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BeatView } from "./beat";

let price = 0;
let shown: { chart: number[]; button: number[] };
let views: BeatView[];

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const touch = (type: string) => window.dispatchEvent(new Event(type));
const tell = (next: number) => {
  price = next;
  for (const view of views) view.changed();
};

beforeEach(async () => {
  vi.useFakeTimers();
  touch("pointermove");
  shown = { chart: [], button: [] };
  views = [new BeatView(() => shown.chart.push(price)), new BeatView(() => shown.button.push(price))];
});
afterEach(() => {
  for (const view of views) view.end();
  vi.useRealTimers();
});

/** Changes the price 20 times a second. */
async function follow(seconds: number) {
  for (let count = 0; count < seconds * 20; count++) {
    tell(price + 1);
    await pass(50);
  }
}

test("all views update together ten times a second, and less often the longer the user touches nothing", async () => {
  const tasks: string[] = [];
  views = ["chart", "button"].map((name) => new BeatView(() => tasks.push(`${name} ${performance.now()}`)));
  await follow(1);
  tasks.length = 0;
  await follow(1);
  expect(tasks.length / 2).toBe(10);
  expect(new Set(tasks.map((task) => task.split(" ")[1])).size).toBe(10);
  for (const [seconds, beats] of [
    [35, 4],
    [300, 2],
  ] as const) {
    await follow(seconds);
    tasks.length = 0;
    await follow(2);
    expect(tasks.length / 2).toBe(beats);
  }
});

test.each(["pointermove", "pointerdown", "keydown", "wheel"])(
  "after a long rest, a %s shows the newest price, and the next prices follow quickly",
  async (type) => {
    await follow(40);
    await pass(1000);
    tell(9000);
    await pass(10);
    tell(9001);
    await pass(150);
    expect(shown.button.at(-1)).toBe(9000);
    touch(type);
    await pass(0);
    expect(shown.button.at(-1)).toBe(9001);
    tell(9002);
    await pass(100);
    expect(shown.button.at(-1)).toBe(9002);
  },
);

test("updating views immediately doesn't stop the beat", async () => {
  await follow(1);
  tell(100);
  for (const view of views) view.show();
  await pass(1000);
  tell(101);
  await pass(0);
  expect(shown.chart.slice(-2)).toEqual([100, 101]);
});

test("views that are changed by another view update in the same beat, but a view that changes itself waits for the next", async () => {
  const [chart, button] = views as [BeatView, BeatView];
  const first = new BeatView(() => {
    first.changed();
    chart.changed();
    button.changed();
  });
  views.push(first);
  first.changed();
  await pass(0);
  expect(shown.chart).toHaveLength(1);
  await pass(100);
  expect([shown.chart.length, shown.button.length]).toEqual([2, 2]);
});

test("a view that throws or has ended doesn't stop the others", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const broken = new BeatView(() => {
    throw new Error("broken");
  });
  views.unshift(broken);
  tell(1);
  views[1]?.end();
  await pass(0);
  expect(shown).toEqual({ chart: [], button: [1] });
});
