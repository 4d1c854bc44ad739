import { expect, test } from "vitest";
import { answeredId, isNotification, isOversized, LineSplitter, MAX_LINE_BYTES, parseMessage } from "./bridge-protocol";

function split(splitter: LineSplitter, ...pieces: string[]): string[] {
  const lines: string[] = [];
  for (const piece of pieces) splitter.push(piece, (line) => lines.push(line));
  return lines;
}

test("a stream is split into lines, however its chunks are cut", () => {
  const text = "one\r\n\r\ntwo\n\nthree\r\r\nfo";
  for (const size of [1, 2, 5, text.length]) {
    const splitter = new LineSplitter(100, 50);
    const pieces = text.match(new RegExp(`[^]{1,${size}}`, "g")) ?? [];
    expect(split(splitter, ...pieces)).toEqual(["one", "two", "three\r"]);
    expect(splitter.rest()).toBe("fo");
  }
});

test("complete lines stay complete, and only an unfinished line is shortened", () => {
  const splitter = new LineSplitter(200, 10);
  expect(split(splitter, `ready\n${"a".repeat(300)}\n${"b".repeat(195)}`)).toEqual(["ready", "a".repeat(300)]);
  expect(split(splitter, "0123456789", "!\n")).toEqual([`${"b".repeat(100)}0123456789!`]);
});

test("a line of many chunks is searched only once", () => {
  const splitter = new LineSplitter(64_000_000, 1);
  const piece = "x".repeat(1_000);
  const started = performance.now();
  for (let count = 0; count < 30_000; count++) splitter.push(piece, () => {});
  expect(split(splitter, "\n")[0]).toHaveLength(30_000_000);
  // Searching the whole buffer again for each chunk would take more than a minute.
  expect(performance.now() - started).toBeLessThan(10_000);
});

test.each([
  ['{"jsonrpc":"2.0","method":"event.tick"}', true],
  ['{"jsonrpc":"2.0","method":"event.tick","id":null}', false],
  ['{"jsonrpc":"2.0","id":7,"result":1}', false],
])("%s is a notification: %s", (line, expected) => {
  const message = parseMessage(line);
  expect(message && isNotification(message)).toBe(expected);
});

test.each(["null", "5", '"text"', "[]", '{"jsonrpc":"1.0","method":"x"}'])("%s is not a message", (line) => {
  expect(parseMessage(line)).toBeNull();
});

test("a line that is far too long still contains the id of its request", () => {
  const splitter = new LineSplitter(2_000, 1_000);
  for (const head of ['{"jsonrpc":"2.0","id":"7","result":', '{"id": 7, "jsonrpc": "2.0", "result": ']) {
    const [line = ""] = split(splitter, head, ...Array(9).fill("x".repeat(999)), "\n");
    expect([line.length < 3_000, answeredId(line)]).toEqual([true, "7"]);
  }
  expect(answeredId('{"jsonrpc":"2.0","result":{"id":"7"')).toBeUndefined();
});

test("the length of a line is measured in bytes", () => {
  expect(isOversized("x".repeat(MAX_LINE_BYTES))).toBe(false);
  expect(isOversized("ü".repeat(MAX_LINE_BYTES / 2 + 1))).toBe(true);
});
