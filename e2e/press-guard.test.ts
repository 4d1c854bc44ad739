import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { launch } from "./harness";
import { touch } from "./order-ticket";
import type { Terminal } from "./terminal";

const TOLD = /Hier stand vorher ein anderer Knopf/;
/** After this time in ms, the user can have read a new button. An earlier press was meant for the button before it. */
const READ = 650;

let terminal: Terminal;
beforeAll(async () => {
  terminal = await launch({ exchanges: ["bitget"] });
  await terminal.usable();
  // Wait until the page has forgotten where the terminal's own order buttons were, because the test buttons may be
  // there.
  await wait(2000);
});
afterAll(() => terminal.close());

/** The names of buttons, and the distance of each from the top of the window in px. */
type Scene = Record<string, number>;

/**
 * An area with test buttons that covers the whole terminal. The terminal checks presses on them like those on its own
 * buttons.
 */
interface Stage {
  lay(scene: Scene): void;
  /** The buttons that appear instead of all others when the button with this name is pressed. */
  brings: Record<string, Scene>;
  pressed: string[];
}

const stage = <A>(play: (stage: Stage, value: A) => unknown, value?: A) =>
  terminal.page.evaluate(`(${play})(globalThis.stage, ${JSON.stringify(value)})`);
const lay = (scene: Scene) => stage((stage, next: Scene) => stage.lay(next), scene);
const wait = (ms: number) => terminal.page.waitForTimeout(ms);
const X = 150;
const put = (y: number) => terminal.page.mouse.move(X, y + 15, { steps: 3 });
const rename = (name: string) =>
  terminal.page.evaluate((name) => {
    const button = document.querySelector("#stage button");
    if (button) button.textContent = name;
  }, name);
/**
 * Turns the test button into a question. The text is Greek, because the page must recognise questions without a "?".
 */
const ask = () =>
  terminal.page.evaluate(() => {
    const button = document.querySelector<HTMLElement>("#stage button");
    if (!button) return;
    button.textContent = "Να κλείσει;";
    button.dataset.asks = "";
  });
/** Presses the mouse button. `count` is 2 for the second click of a double click, and 3 for the click after it. */
async function press(count = 1): Promise<void> {
  await terminal.page.mouse.down({ clickCount: count });
  await terminal.page.mouse.up({ clickCount: count });
}
/**
 * Changes the scene, moves the pointer to this height, and presses there. The events say that this took `after` ms. With
 * real events, a busy computer could take longer than the user's reaction time.
 */
const layAndPress = (scene: Scene, y: number, after = 0) =>
  stage(
    async (stage, next: { scene: Scene; after: number; clientX: number; clientY: number }) => {
      const { scene, after, ...place } = next;
      const timeStamp = performance.now() + after;
      stage.lay(scene);
      // Wait until the page has recorded the new places of the buttons, which it does every 100 ms.
      if (after > 0) await new Promise((done) => setTimeout(done, 150));
      for (const type of ["pointermove", "pointerdown", "click"]) {
        const how = { bubbles: true, cancelable: true, pointerType: "mouse", pointerId: 1, ...place };
        const event = Object.defineProperty(new PointerEvent(type, how), "timeStamp", { value: timeStamp });
        document.elementFromPoint(place.clientX, place.clientY)?.dispatchEvent(event);
      }
    },
    { scene, after, clientX: X, clientY: y + 15 },
  );
/** Touches the first height with a finger, moves the finger to the others, and lifts the finger. */
const touchAt = (...heights: number[]) =>
  touch(
    terminal,
    heights.map((y) => ({ x: X, y })),
  );
/** Presses eight more times after a first press, `seconds` apart. */
async function pressQuickly(seconds = 0.2): Promise<void> {
  const session = await terminal.page.context().newCDPSession(terminal.page);
  const start = Date.now() / 1000;
  // Set the time of each press, because on a busy computer, the presses would be slower.
  for (let count = 2; count < 10; count++)
    for (const type of ["mousePressed", "mouseReleased"] as const) {
      const timestamp = start + count * seconds;
      await session.send("Input.dispatchMouseEvent", {
        ...{ type, timestamp, button: "left", clickCount: count },
        ...{ x: X, y: 115 },
      });
    }
}

beforeEach(async () => {
  await terminal.page.evaluate(() => {
    document.querySelector("#stage")?.remove();
    const place = Object.assign(document.createElement("div"), { id: "stage" });
    place.style.cssText = "position: fixed; inset: 0; z-index: 9; overflow: auto; background: var(--c-bg-base)";
    document.body.append(place);
    const buttons = new Map<string, HTMLElement>();
    const stage: Stage = {
      pressed: [],
      brings: {},
      lay(scene) {
        for (const [name, button] of buttons)
          if (!(name in scene)) {
            button.remove();
            buttons.delete(name);
          }
        for (const [name, top] of Object.entries(scene)) {
          const button = buttons.get(name) ?? document.createElement("button");
          button.style.cssText = `position: absolute; left: 100px; top: ${top}px; width: 100px; height: 30px`;
          if (buttons.has(name)) continue;
          buttons.set(name, button);
          button.textContent = name;
          // Test buttons cost money, except those whose names contain no capital letter.
          if (name !== name.toLowerCase()) button.dataset.money = "";
          button.onclick = () => {
            stage.pressed.push(name);
            const brought = stage.brings[name];
            if (brought) stage.lay(brought);
          };
          place.append(button);
        }
      },
    };
    Object.assign(globalThis, { stage });
  });
  await terminal.page.mouse.move(600, 600);
  // Wait until the page has forgotten the buttons of the previous test.
  await wait(READ);
});

interface Play {
  name: string;
  play(): Promise<unknown>;
  pressed: string[];
  /** True if the last press is refused, and the page shows the reason. */
  isTold?: boolean;
}

const twoRows = async () => {
  await lay({ "Close 1": 100, "Close 2": 140, "Close 3": 180 });
  await put(100);
};
/** Lays a window over the right part of the test buttons. The first press brings the buttons to the front. */
const coverPartly = () =>
  terminal.page.evaluate(() => {
    const place = document.querySelector("#stage") as HTMLElement;
    const other = place.appendChild(document.createElement("div"));
    other.style.cssText = "position: fixed; z-index: 10; left: 170px; top: 0; width: 300px; height: 300px";
    for (const free of [place, other]) free.dataset.freeWindow = "";
    place.onpointerdown = () => other.remove();
  });
const firstRowGoes = () => lay({ "Close 2": 100, "Close 3": 140 });

const PLAYS: readonly Play[] = [
  {
    name: "a button that doesn't move takes every press, even while its label changes",
    play: async () => {
      await lay({ Buy: 100 });
      await put(100);
      await press();
      for (const text of ["Buy 1.1302", "Buy —", "Buy 1.1303 · 0.10 Lot"]) {
        await rename(text);
        await press();
      }
    },
    pressed: ["Buy", "Buy", "Buy", "Buy"],
  },
  {
    name: "a double click is one order, even if the size disappears from the button's label",
    play: async () => {
      await lay({ "Buy gold · 0.10 Lot · Broker": 100 });
      await put(100);
      await press();
      await rename("Buy gold · Broker");
      await press(2);
      await press(3);
    },
    pressed: ["Buy gold · 0.10 Lot · Broker"],
  },
  {
    name: "a double click is one order, even if the broker's name contains a question mark",
    play: async () => {
      await lay({ "Buy gold · Why not? Markets": 100 });
      await put(100);
      await press();
      await press(2);
      await press(3);
    },
    pressed: ["Buy gold · Why not? Markets"],
  },
  {
    name: "a row that has moved under the pointer refuses the first press, even a second later",
    play: async () => {
      await twoRows();
      await firstRowGoes();
      await wait(1000);
      await press();
    },
    pressed: [],
    isTold: true,
  },
  {
    name: "a row that has moved under the pointer refuses a double click, and takes the click after it",
    play: async () => {
      await twoRows();
      await firstRowGoes();
      await wait(1000);
      await press();
      await press(2);
      await wait(READ);
      await press(3);
    },
    pressed: ["Close 2"],
  },
  {
    name: "quick presses close only the row that the user pointed at, however many there are",
    play: async () => {
      await twoRows();
      await press();
      await firstRowGoes();
      await pressQuickly(0.5);
    },
    pressed: ["Close 1"],
    isTold: true,
  },
  {
    name: "whoever keeps pressing a button that asks in its own place answers the question, but not at once",
    play: async () => {
      await lay({ Close: 100 });
      await put(100);
      await press();
      await ask();
      await stage((stage) => Object.assign(stage.brings, { Close: {} }));
      await pressQuickly();
    },
    pressed: ["Close", "Close"],
  },
  {
    name: "quick presses on a button that disappears don't press the one behind it, however many there are",
    play: async () => {
      await stage((stage) => Object.assign(stage.brings, { cancel: { Buy: 100 } }));
      await lay({ cancel: 100 });
      await put(100);
      await press();
      await pressQuickly();
    },
    pressed: ["cancel"],
    isTold: true,
  },
  {
    name: "a row that has moved refuses the first press even if the hand has trembled",
    play: async () => {
      const { mouse } = terminal.page;
      await twoRows();
      await mouse.move(X + 2, 117);
      await press();
      await wait(READ);
      await firstRowGoes();
      await mouse.move(X + 3, 118);
      await press();
    },
    pressed: ["Close 1"],
    isTold: true,
  },
  {
    name: "a row that has moved refuses the first press even if the hand trembles after it came to rest slowly",
    play: async () => {
      const { mouse } = terminal.page;
      await twoRows();
      for (const y of [110, 112]) await mouse.move(X, y);
      await firstRowGoes();
      await wait(1000);
      await mouse.move(X, 114);
      await press();
    },
    pressed: [],
    isTold: true,
  },
  {
    name: "a row that has moved refuses the first press even if the trembling hand has come to the row after it",
    play: async () => {
      await lay({ "Close 1": 100, "Close 2": 130, "Close 3": 160 });
      await terminal.page.mouse.move(X, 129);
      await lay({ "Close 2": 100, "Close 3": 130 });
      await wait(1000);
      await terminal.page.mouse.move(X, 131);
      await press();
    },
    pressed: [],
    isTold: true,
  },
  {
    name: "a row that has moved under the pointer refuses quick presses even if a window covers a part of its button",
    play: async () => {
      await twoRows();
      await coverPartly();
      await firstRowGoes();
      await press();
      await pressQuickly();
    },
    pressed: [],
    isTold: true,
  },
  {
    name: "a row that moved up because the user closed the row above refuses the first press, too",
    play: async () => {
      await twoRows();
      await press();
      await wait(READ);
      await firstRowGoes();
      await wait(1000);
      await press();
    },
    pressed: ["Close 1"],
    isTold: true,
  },
  {
    name: "a row that has moved takes the first press if the user points at the row again",
    play: async () => {
      await twoRows();
      await firstRowGoes();
      await wait(READ);
      await terminal.page.mouse.move(X + 10, 118);
      await press();
    },
    pressed: ["Close 2"],
  },
  {
    name: "a row that moves while the pointer is on its way refuses the press",
    play: async () => {
      await twoRows();
      await put(300);
      await wait(READ);
      await layAndPress({ "Close 2": 100, "Close 3": 140 }, 140);
    },
    pressed: [],
    isTold: true,
  },
  {
    name: "who closes two rows, one after the other, doesn't close the row that has moved up to the second one's place",
    play: async () => {
      await twoRows();
      await press();
      await wait(100);
      await layAndPress({ "Close 2": 100, "Close 3": 140 }, 140, 500);
    },
    pressed: ["Close 1"],
    isTold: true,
  },
  {
    name: "who closes three rows, one after the other, can close the third one where the second one was",
    play: async () => {
      await twoRows();
      await press();
      await terminal.page.mouse.move(X + 10, 150);
      await press();
      await terminal.page.locator("#stage button:text('Close 2')").evaluate((button) => {
        (button as HTMLButtonElement).disabled = true;
      });
      await wait(100);
      await layAndPress({ "Close 2": 100, "Close 3": 140 }, 140, 500);
    },
    pressed: ["Close 1", "Close 2", "Close 3"],
  },
  {
    name: "a row that moves while the pointer is on its way refuses the press even if a button is hidden behind it",
    play: async () => {
      await lay({ Buy: 140, "Close 1": 100, "Close 2": 140, "Close 3": 180 });
      await put(300);
      await wait(READ);
      await layAndPress({ Buy: 140, "Close 2": 100, "Close 3": 140 }, 140);
    },
    pressed: [],
    isTold: true,
  },
  {
    name: "a row that moved while the window was hidden takes the first press",
    play: async () => {
      const { page, shell } = terminal;
      await twoRows();
      await page.evaluate(() => window.terminal?.window.onState((state) => Object.assign(globalThis, state)));
      const isSeen = (seen: boolean) =>
        page.waitForFunction((seen) => (globalThis as { seen?: boolean }).seen === seen, seen);
      await shell.closeWindow();
      await isSeen(false);
      await firstRowGoes();
      await shell.clickTray();
      await isSeen(true);
      await put(110);
      await press();
    },
    pressed: ["Close 2"],
  },
  {
    name: "a question takes the first press once the user can have read it",
    play: async () => {
      await stage((stage) => Object.assign(stage.brings, { Close: { Yes: 100 } }));
      await lay({ Close: 100 });
      await put(100);
      await press();
      await wait(READ);
      await press();
    },
    pressed: ["Close", "Yes"],
  },
  {
    name: "a question refuses the second click of the double click that opened it",
    play: async () => {
      await stage((stage) => Object.assign(stage.brings, { Close: { Yes: 100 } }));
      await lay({ Close: 100 });
      await put(100);
      await press();
      await wait(READ);
      await press(2);
    },
    pressed: ["Close"],
    isTold: true,
  },
  {
    name: "a button that asks in its own place refuses a double click, and takes the click after it",
    play: async () => {
      await lay({ Close: 100 });
      await put(100);
      await press();
      await ask();
      await press(2);
      await wait(READ);
      await press(3);
    },
    pressed: ["Close", "Close"],
  },
  {
    name: "a button that disappears and comes back in the same place takes the next press",
    play: async () => {
      await lay({ Buy: 100 });
      await put(100);
      await wait(READ);
      await lay({});
      await wait(READ);
      await lay({ Buy: 100 });
      await wait(READ);
      await press();
      await ask();
      await wait(READ);
      await press();
    },
    pressed: ["Buy", "Buy"],
  },
  {
    name: "a button that can't cost money refuses a press only directly after it has moved",
    play: async () => {
      await lay({ "read 1": 100, "read 2": 140 });
      await put(100);
      await wait(READ);
      await layAndPress({ "read 2": 100 }, 100);
      await wait(READ);
      await press();
    },
    pressed: ["read 2"],
  },
  {
    name: "a row to which the user has dragged the scroll bar takes the first press",
    play: async () => {
      const { mouse } = terminal.page;
      await lay(Object.fromEntries(Array.from({ length: 100 }, (_, row) => [`Close ${row}`, row * 30])));
      const [right, bottom] = await terminal.page.evaluate(() => [innerWidth, innerHeight] as const);
      await wait(1000);
      await mouse.move(right - 5, 20);
      await mouse.down();
      await mouse.move(right - 5, bottom, { steps: 5 });
      await mouse.up();
      await wait(400);
      await put(bottom - 30);
      await press();
    },
    pressed: ["Close 99"],
  },
  {
    name: "a row to which a finger has scrolled takes the first touch",
    play: async () => {
      await lay(Object.fromEntries(Array.from({ length: 100 }, (_, row) => [`Close ${row}`, row * 30])));
      await wait(1000);
      // The list scrolls on after the finger is lifted. A touch meanwhile would only stop the list.
      const rests = terminal.page.evaluate(
        () =>
          new Promise<void>((done) =>
            window.addEventListener("scrollend", () => done(), { capture: true, once: true }),
          ),
      );
      await touchAt(500, 460, 420, 380, 340, 300);
      await rests;
      await touchAt(315);
      await expect.poll(() => stage((stage) => stage.pressed.length)).toBe(1);
      // Which row it is depends on how far the browser has scrolled.
      await stage((stage) => stage.pressed.fill("any row"));
    },
    pressed: ["any row"],
  },
  {
    name: "a button that the user has scrolled under the pointer takes the first press",
    play: async () => {
      await lay({ "Close 1": 100, "Close 2": 200, "Close 3": 3000 });
      await put(100);
      await terminal.page.mouse.wheel(0, 100);
      await expect.poll(() => terminal.page.evaluate(() => document.querySelector("#stage")?.scrollTop)).toBe(100);
      await press();
    },
    pressed: ["Close 2"],
  },
  {
    name: "a row that has moved takes a touch and a click that code triggers",
    play: async () => {
      await twoRows();
      await firstRowGoes();
      await wait(READ);
      await touchAt(115);
      await expect.poll(() => stage((stage) => stage.pressed.length)).toBe(1);
      await terminal.page.evaluate(() => document.querySelector<HTMLElement>("#stage button")?.click());
    },
    pressed: ["Close 2", "Close 2"],
  },
  {
    name: "a key that is held down presses a button only once",
    play: async () => {
      const { keyboard } = terminal.page;
      await lay({ Buy: 100 });
      await terminal.page.locator("#stage button").focus();
      for (let repeat = 0; repeat < 5; repeat++) await keyboard.down("Enter");
      await keyboard.up("Enter");
      await keyboard.press("Enter");
      for (let repeat = 0; repeat < 5; repeat++) await keyboard.down(" ");
      await keyboard.up(" ");
    },
    pressed: ["Buy", "Buy", "Buy"],
  },
  {
    name: "a key can't press a button that only the mouse has pressed, even if the user took the press back",
    play: async () => {
      const { keyboard, mouse } = terminal.page;
      await lay({ Close: 100 });
      await put(100);
      await press();
      await keyboard.press("Enter");
      await mouse.down({ button: "right" });
      await mouse.up({ button: "right" });
      await keyboard.press(" ");
      await mouse.down();
      await put(300);
      await mouse.up();
      await keyboard.press("Enter");
    },
    pressed: ["Close"],
  },
];

test.each(PLAYS)("$name", async ({ play, pressed, isTold = false }) => {
  await play();
  expect(await stage((stage) => stage.pressed)).toEqual(pressed);
  expect(await terminal.page.getByText(TOLD).count()).toBe(isTold ? 1 : 0);
});

test("a shortcut that is held down opens only one chart", async () => {
  const { page } = terminal;
  const charts = page.getByRole("tab", { name: /^Chart/ });
  const before = await charts.count();
  await page.keyboard.down("Control");
  for (let repeat = 0; repeat < 10; repeat++) await page.keyboard.down("n");
  await page.keyboard.up("n");
  await page.keyboard.press("n");
  await page.keyboard.up("Control");
  await expect.poll(() => charts.count()).toBe(before + 2);
});

test.each([
  ["on its ×", "button", "#stage"],
  ["beside it", "div", "body"],
])("a double click that closes a dialog, %s, doesn't choose the table row behind it", async (_, tag, place) => {
  const { page } = terminal;
  const add = ([tag, place]: string[]) => {
    const events: string[] = [];
    const row = document.createElement("div");
    row.style.cssText = "position: absolute; inset: 0";
    for (const type of ["click", "dblclick"]) row.addEventListener(type, () => events.push(type));
    const close = document.createElement(tag as "div");
    close.onclick = () => close.remove();
    close.style.cssText = "position: fixed; z-index: 9999; left: 100px; top: 100px; width: 100px; height: 30px";
    document.querySelector("#stage")?.append(row);
    document.querySelector(place as string)?.append(close);
    return events;
  };
  const chosen = await page.evaluateHandle(add, [tag, place]);
  await page.mouse.dblclick(X, 115);
  expect(await chosen.jsonValue()).toEqual([]);
  await wait(READ);
  await page.mouse.dblclick(X, 115);
  expect(await chosen.jsonValue()).toEqual(["click", "click", "dblclick"]);
});

test("none of a thousand ordinary presses is refused", async () => {
  const { page } = terminal;
  await page.evaluate(() => {
    document.querySelector("#stage")?.remove();
    const refused: string[] = [];
    Object.assign(globalThis, { refused });
    new MutationObserver(() => {
      const told = document.querySelector("#tooltip")?.textContent ?? "";
      if (told.includes("Hier stand vorher")) refused.push(document.querySelector("button:hover")?.outerHTML ?? "");
    }).observe(document.body, { childList: true, subtree: true });
    // Let only every 20th press take effect, so that the page changes from time to time. A press that could cost money
    // never takes effect.
    let presses = 0;
    const listen = (event: Event) => {
      if (event.type === "pointerdown") presses++;
      const isMoney = event.target instanceof Element && event.target.closest("[data-money]");
      if (isMoney || presses % 20 > 0) event.stopPropagation();
    };
    for (const type of ["pointerdown", "mousedown", "click"]) addEventListener(type, listen, { capture: true });
  });
  const findButtons = () =>
    page.evaluate(() =>
      [...document.querySelectorAll("button:enabled, [role=tab]")].flatMap((button) => {
        const { left, right, top, bottom } = button.getBoundingClientRect();
        const [x, y] = [(left + right) / 2, (top + bottom) / 2];
        return button.contains(document.elementFromPoint(x, y)) ? [{ x, y }] : [];
      }),
    );
  const { mouse, keyboard } = page;
  for (let presses = 0; presses < 1000; presses += 20) {
    const buttons = await findButtons();
    for (let turn = 0; turn < 20; turn++) {
      const { x, y } = buttons[(presses * 7 + turn * 13) % buttons.length] ?? { x: 0, y: 0 };
      await Promise.all([mouse.move(x, y), mouse.down(), mouse.up()]);
    }
    // Close the menu or dialog that these presses may have opened.
    await keyboard.press("Escape");
    await mouse.wheel(0, presses % 40 ? 60 : -60);
  }
  expect(await page.evaluate(() => (globalThis as unknown as { refused: string[] }).refused)).toEqual([]);
});
