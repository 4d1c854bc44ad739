import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { INVOKE_CHANNEL_NAMES, PUSH_CHANNEL_NAMES } from "./channels";
import { createTerminal } from "./create-terminal";

function setUp(argv: string[] = []) {
  const host = new EventEmitter();
  const invoke = vi.fn(async (..._args: unknown[]) => "answer");
  const terminal = createTerminal(Object.assign(host, { invoke }), argv, "linux");
  const members = Object.values(terminal).flatMap((group) => (typeof group === "object" ? Object.entries(group) : []));
  return { host, invoke, terminal, members };
}

test("the members use every channel exactly once", async () => {
  const { host, invoke, members } = setUp();
  for (const [name, member] of members) {
    if (typeof member !== "function") continue;
    if (/^on[A-Z]/.test(name)) member(() => {});
    else expect(await member("a", "b")).toBe("answer");
  }
  expect(invoke.mock.calls.map(([channel]) => channel).sort()).toEqual([...INVOKE_CHANNEL_NAMES].sort());
  expect(host.eventNames().sort()).toEqual([...PUSH_CHANNEL_NAMES].sort());
});

test("each member passes on only the arguments that its channel expects", async () => {
  const { invoke, terminal } = setUp();
  const loose = terminal as unknown as Record<string, Record<string, (...args: unknown[]) => unknown>>;
  loose.bridge?.scan?.("extra");
  loose.bridge?.trade?.({ id: 1 }, "extra");
  loose.whale?.bootstrapAbschliessen?.("u", "r", "extra");
  expect(invoke.mock.calls.map(([, ...args]) => args)).toEqual([[], [{ id: 1 }], ["u", "r"]]);
});

test("each subscription can be ended separately, and its listener gets only the payload", () => {
  const { host, terminal } = setUp();
  const callback = vi.fn(() => {
    throw new Error("a view's mistake");
  });
  const end = terminal.bridge.onTick(callback);
  terminal.bridge.onTick(callback);
  host.emit("terminal:bridge:tick-event", { sender: "secret" }, { bid: 1 });
  expect(callback.mock.calls).toEqual([[{ bid: 1 }], [{ bid: 1 }]]);
  end();
  end();
  host.emit("terminal:bridge:tick-event", {}, { bid: 2 });
  expect(callback).toHaveBeenCalledTimes(3);
  expect(terminal.bridge.onTick("text" as never)).toBeTypeOf("function");
});

test.each([
  [
    ["--brantel-app-url=https://app.brantel.test", "--brantel-app-url=https://www.brantel.test"],
    "https://app.brantel.test",
  ],
  [["--brantel-app-url=https://app.brantel.test/"], "https://kestrova.test"],
  [["--brantel-app-url=https://APP.brantel.test"], "https://kestrova.test"],
  [["--brantel-app-url=https://evil.test"], "https://kestrova.test"],
  [[], "https://kestrova.test"],
])("the server's origin from %o", (argv, origin) => {
  expect(setUp(argv).terminal.app.appUrl).toBe(origin);
});
