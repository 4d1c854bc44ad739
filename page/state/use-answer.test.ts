import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { later } from "./test-host";
import { type Answer, useAnswer } from "./use-answer";

const MINUTE_MS = 60_000;
let answers: Record<string, () => Promise<string>>;
let asked: string[];
/** The value in each render, so that the test also sees values that are shown only for a moment. */
let shown: [of: string, value: string | null, isAsking: boolean][];

interface Props {
  of: string;
  isPaused?: boolean;
  cause?: string;
}

function watch(more: { holdsMs?: number } = {}) {
  return renderHook(
    ({ of, isPaused, cause }: Props): Answer<string> => {
      const ask = () => {
        asked.push(of);
        return answers[of]?.() ?? Promise.reject(new Error("down"));
      };
      const answer = useAnswer(of, isPaused ? null : { everyMs: MINUTE_MS, ask, ...more }, cause);
      shown.push([of, answer.value, answer.isAsking]);
      return answer;
    },
    { initialProps: { of: "A" } as Props },
  );
}
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

beforeEach(() => {
  vi.useFakeTimers();
  [answers, asked, shown] = [{}, [], []];
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test("after a change from A to B, no value of A is shown, even if the answer for A is late or B fails", async () => {
  const [first, late] = [later<string>(), later<string>()];
  answers = { A: () => first.promise, B: async () => "of B" };
  const { rerender, result } = watch();
  first.settle("of A");
  await pass(0);
  expect(result.current).toMatchObject({ value: "of A", fault: null, isAsking: false });
  answers.A = () => late.promise;
  await pass(MINUTE_MS);
  shown = [];
  rerender({ of: "B" });
  expect(result.current).toMatchObject({ value: null, isAsking: true });
  await pass(0);
  late.settle("of A, late");
  await pass(0);
  expect(result.current).toMatchObject({ value: "of B", fault: null });
  delete answers.B;
  await pass(MINUTE_MS);
  expect(result.current).toMatchObject({ value: "of B", fault: new Error("down"), isAsking: false });
  rerender({ of: "A" });
  rerender({ of: "B" });
  expect(result.current).toMatchObject({ value: null, fault: null, isAsking: true });
  expect(new Set(shown.map(([, value]) => value))).toEqual(new Set([null, "of B"]));
});

test.each([true, false])(
  "while requests fail, the last value is shown for `holdsMs`, online or offline (online: %s)",
  async (isOnline) => {
    answers = { A: async () => "of A" };
    const { result } = watch({ holdsMs: 2 * MINUTE_MS });
    await pass(0);
    delete answers.A;
    vi.spyOn(navigator, "onLine", "get").mockReturnValue(isOnline);
    await pass(MINUTE_MS);
    expect(result.current.value).toBe("of A");
    await pass(MINUTE_MS);
    expect(result.current.value).toBeNull();
  },
);

test("a new cause repeats the request and drops older answers; without a source, nothing is requested and the value stays", async () => {
  answers = { A: async () => "old" };
  const { rerender, result } = watch();
  await pass(0);
  const before = later<string>();
  answers.A = () => before.promise;
  act(() => result.current.again());
  expect(result.current).toMatchObject({ value: "old", isAsking: true });
  answers.A = async () => "new";
  rerender({ of: "A", cause: "a deal" });
  await pass(0);
  before.settle("older");
  await pass(0);
  expect([result.current.value, asked.length]).toEqual(["new", 3]);
  rerender({ of: "A", isPaused: true });
  await pass(10 * MINUTE_MS);
  expect([result.current.value, result.current.isAsking, asked.length]).toEqual(["new", false, 3]);
});
