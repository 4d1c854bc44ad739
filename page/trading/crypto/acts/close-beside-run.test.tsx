import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { TerminalApi } from "../../../../src/page-api/terminal";
import type { ApiFetchRequest } from "../../../../src/page-api/types";
import { BrokerStore } from "../../../state/accounts/broker-store";
import { installHost } from "../../../state/test-host";
import type { Connection } from "../../../state/types";
import { t } from "../../../texts";
import { toast } from "../../../ui";
import { ExchangePositionLines } from "../../chart-lines/positions/ExchangePositionLines";
import { ChartTrading } from "../../chart-trading/ChartTrading";
import { CryptoPositionsSections } from "../../open-positions/CryptoPositionsSections";
import { TradePanel } from "../../TradePanel";
import { restRequest } from "../maker/immediate-close";
import { MakerToastStack } from "../maker/MakerToastStack";
import { recordMakerFailure } from "../maker/maker-runs";
import { MakerEntryStore } from "../maker-store";
import { wakeExchange } from "../pair/account-news";
import { TranchenStore } from "../tranchen-view-store";
import { closePosition } from "./close-position";
import { ASKER, chart, record, testAccount } from "./test-account";

let { account, end } = {} as ReturnType<typeof testAccount>;
const settle = (ms = 50) => act(() => vi.advanceTimersByTimeAsync(ms));
const press = (name: string | RegExp, place: HTMLElement = document.body) =>
  fireEvent.click(within(place).getByRole("button", { name }));

/** The name of a row's close button. The name of the position follows. */
const CLOSE = new RegExp(`^${t("positions.close")}: `);
/** Half of the position. */
const HALF = "0.15";
/** Closes the position in the same way as its pill on a chart. */
const fromPill = (isAll: boolean) => {
  const { symbol, holdSide, cTime = null } = account.position();
  const request = { exchange: "bitget", symbol, holdSide, cTime, ...(!isAll && { menge: HALF }) };
  act(() => closePosition(request, ASKER));
};

/** The places where a position can be closed, completely or by half. */
const PLACES: Record<string, { view?: () => React.ReactNode; close: (isAll: boolean) => unknown }> = {
  "the list of positions": {
    view: () => <CryptoPositionsSections panelId="positions" versteckt={{}} />,
    close: async (isAll) => {
      press(isAll ? CLOSE : /^½/);
      await settle();
      press(t("positions.kryptoAusfuehren"));
    },
  },
  "a chart": { view: () => <ChartTrading {...chart} />, close: fromPill },
  "the order panel": {
    view: () => <TradePanel panelId="trade" />,
    close: async (isAll) => {
      fireEvent.click(screen.getByRole("radio", { name: "Schliessen" }));
      await settle();
      press(isAll ? t("cryptoTrade.closeBtn") : "50 %");
      await settle();
      press(t("cryptoTrade.closeConfirm"));
    },
  },
  "a notice": {
    close: (isAll) => {
      const rest = restRequest("bitget|BTCUSDT|long", { menge: isAll ? "0.3" : HALF });
      if (rest) closePosition(rest, { ...ASKER, panelId: "" });
    },
  },
};

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  localStorage.setItem("cryptoTrade.markt:trade", "futures");
  ({ account, end } = testAccount());
  record.setState({ positions: [account.position()] });
});
afterEach(async () => {
  for (const run of account.runs) run.laeuft = false;
  await settle(5000);
  cleanup();
  end();
  vi.useRealTimers();
});

async function close(place: string, isAll: boolean) {
  const { view, close } = PLACES[place] as (typeof PLACES)[string];
  if (view) render(view());
  await settle(200);
  await close(isAll);
  await settle(3000);
}

describe.each(Object.keys(PLACES))("from %s", (place) => {
  test.each([false, true])(
    "a close of the whole position is sent at once, and stops a buying maker run (setting to close by maker run: %s)",
    async (asMaker) => {
      MakerEntryStore.getState().setze({ aktivSchliessen: asMaker });
      account.start("open");
      await close(place, true);
      expect([account.closed, account.run().laeuft]).toEqual([["0.3"], false]);
    },
  );

  test("a partial close is sent at once, and a buying maker run goes on", async () => {
    MakerEntryStore.getState().setze({ aktivSchliessen: true });
    account.start("open");
    await close(place, false);
    expect([account.closed, account.run().laeuft]).toEqual([[HALF], true]);
  });

  test("if another order reserves a part of the position, the message about the close says what is still open", async () => {
    account.own = 26_000;
    record.setState({ positions: [account.position()] });
    await close(place, true);
    const closed = t("makerLauf.ausGefuelltZu", { symbol: "BTCUSDT", seite: "Long", menge: "0.2" });
    const rest = t("makerLauf.seiteNochOffen", { menge: "0.1" });
    expect([account.closed, toast.list().map(({ text }) => text)]).toEqual([["0.2"], [`${closed} · ${rest}`]]);
  });

  test("a rejected close is reported once, with a button to try again", async () => {
    account.refuses = true;
    render(<MakerToastStack />);
    await close(place, true);
    expect([screen.getAllByText(t("cryptoTrade.err.unknown")).length, toast.list()]).toEqual([1, []]);
    account.refuses = false;
    press(t("makerLauf.sofort"));
    press(t("makerLauf.jaSofort"));
    await settle(3000);
    expect([account.closed, screen.queryByRole("button", { name: t("makerLauf.sofort") })]).toEqual([["0.3"], null]);
  });

  test("closing half and then the rest never closes more than the position, even if the positions can't be read", async () => {
    const { view, close } = PLACES[place] as (typeof PLACES)[string];
    render(view ? view() : <CryptoPositionsSections panelId="positions" versteckt={{}} />);
    await settle(4000);
    account.isRead = false;
    for (const isAll of [false, true]) {
      await close(isAll);
      await settle(3000);
    }
    account.isRead = true;
    expect(account.closed).toEqual([HALF, HALF]);
  });

  test("a maker run of another pair doesn't prevent a close", async () => {
    account.start("open", "ETHUSDT");
    await close(place, true);
    expect([account.closed, account.run("ETHUSDT").laeuft]).toEqual([["0.3"], true]);
  });
});

test("a notice closes the amount that it names, even if the list of positions can't be read", async () => {
  render(<MakerToastStack />);
  await settle();
  account.isWhole = false;
  act(() => void recordMakerFailure("bitget|BTCUSDT|long", "refused", "close", HALF, 5));
  await settle(4000);
  press(t("makerLauf.sofort"));
  press(t("makerLauf.jaSofort"));
  await settle(3000);
  expect(account.closed).toEqual([HALF]);
});

test("a close that was dropped because its panel was closed can be tried again", async () => {
  render(<MakerToastStack />);
  const { unmount } = render(<ExchangePositionLines {...chart} crypto={{ ...chart.crypto, tier: "community" }} />);
  await settle(200);
  const lines = Object.values(record.getState().lines).flatMap((shown) => shown.lines.cryptoEntries ?? []);
  act(() => lines[0]?.onRemove?.());
  unmount();
  await settle(4000);
  press(t("makerLauf.sofort"));
  press(t("makerLauf.jaSofort"));
  await settle(3000);
  expect(account.closed).toEqual(["0.3"]);
});

test("no maker run starts to close if the computer slept after the press", async () => {
  MakerEntryStore.getState().setze({ aktivSchliessen: true });
  // No view loads the positions here, so they are requested first. The computer sleeps during this request.
  fromPill(false);
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  await settle(3000);
  expect([account.closed, account.runs]).toEqual([[], []]);
});

test("two quick presses close only once", async () => {
  fromPill(false);
  fromPill(false);
  await settle(3000);
  expect(account.closed).toEqual([HALF]);
});

test.each([0.31, 0.2])(
  "closing the whole position in the order panel closes %s if that is the size by then, and stops the buying run",
  async (size) => {
    render(<TradePanel panelId="trade" />);
    account.start("open");
    await settle(200);
    fireEvent.click(screen.getByRole("radio", { name: "Schliessen" }));
    await settle();
    press(t("cryptoTrade.closeBtn"));
    // While the user reads the question, the market fills a part of the run's order or of a target.
    account.size = size;
    await settle(11_000);
    press(t("cryptoTrade.closeConfirm"));
    await settle(3000);
    expect([account.closed, account.run().laeuft]).toEqual([[`${size}`], false]);
  },
);

test("what a buying run still fills before it stops is reported, and can be closed with one press", async () => {
  render(<MakerToastStack />);
  account.start("open");
  await settle();
  // The run's order is filled while the request to stop the run is being sent.
  account.filledOnStop = true;
  await close("a chart", true);
  expect(account.closed).toEqual(["0.3"]);
  screen.getByText(t("makerLauf.seiteNochOffen", { menge: "0.1" }));
  record.setState({ positions: [account.position()] });
  press(t("makerLauf.sofort"));
  press(t("makerLauf.jaSofort"));
  await settle(3000);
  expect([account.closed, account.size]).toEqual([["0.3", "0.1"], 0]);
});

test.each(["the list of positions", "the order panel"])(
  "a position that a maker run is closing can be closed at the market price from %s",
  async (place) => {
    render(<MakerToastStack />);
    render(PLACES[place]?.view?.());
    account.start("close", "BTCUSDT", "0.3");
    await settle(2000);
    if (place === "the order panel") fireEvent.click(screen.getByRole("radio", { name: "Schliessen" }));
    await settle();
    const line = screen.getByText(/^läuft · Order bei/).parentElement as HTMLElement;
    press(t("makerLauf.sofortWaehrend"), line);
    press(t("makerLauf.jaSofort"), line);
    await settle(4000);
    expect([account.closed, account.size]).toEqual([["0.3"], 0]);
  },
);

test("the warning about an untested exchange isn't repeated when the rest of a run is closed at the market price", async () => {
  const [bitget] = BrokerStore.getState().connections;
  BrokerStore.getState().setConnections([{ ...bitget, tier: "community" } as Connection]);
  render(<MakerToastStack />);
  account.start("close", "BTCUSDT", "0.3");
  await settle(2000);
  press(t("makerLauf.sofortWaehrend"));
  press(t("makerLauf.jaSofort"));
  await settle(4000);
  expect(account.closed).toEqual(["0.3"]);
});

test.each([
  ["0.3", ["0.3"]],
  ["0.2", ["0.1", "0.2"]],
])(
  "a stopped maker run of %s doesn't prevent a close, even if the exchange still lists the run's order",
  async (size, closed) => {
    render(<MakerToastStack />);
    render(<CryptoPositionsSections panelId="positions" versteckt={{}} />);
    account.start("close", "BTCUSDT", size);
    await settle(4000);
    const listed = account.position();
    account.position = () => listed;
    fromPill(true);
    await settle(4000);
    expect([account.closed, account.size]).toEqual([closed, 0]);
  },
);

test("the X on the chart closes a position at the market price while a maker run is closing it", async () => {
  render(<MakerToastStack />);
  render(<ExchangePositionLines {...chart} />);
  account.start("close", "BTCUSDT", "0.3");
  await settle(2000);
  const lines = Object.values(record.getState().lines).flatMap((shown) => shown.lines.cryptoEntries ?? []);
  act(() => lines[0]?.onRemove?.());
  await settle(4000);
  expect([account.closed, account.size]).toEqual([["0.3"], 0]);
});

test("the order panel shows a buying run that was started elsewhere, and can stop it", async () => {
  render(<TradePanel panelId="trade" />);
  account.start("open");
  await settle(2000);
  fireEvent.click(screen.getByRole("radio", { name: t("cryptoTrade.actionOpen") }));
  press(t("maker.abbrechen"), screen.getByText(/^Long läuft · Order bei/).parentElement as HTMLElement);
  await settle(2000);
  expect(account.run().laeuft).toBe(false);
});

test("closing the whole position stops a run that closes a part, and closes that part at the market price", async () => {
  render(<MakerToastStack />);
  account.start("close");
  await settle(2000);
  record.setState({ positions: [account.position()] });
  await close("a chart", true);
  expect([account.closed, account.size]).toEqual([["0.2", "0.1"], 0]);
});

test.each([
  ["the list of positions", true],
  ["the list of positions", false],
  ["the order panel", true],
  ["the order panel", false],
])(
  "the question before closing a whole position includes the part that a run is closing: %s (part reserved: %s)",
  async (place, isHeld) => {
    const { position } = account;
    if (!isHeld) account.position = () => ({ ...position(), available: account.size });
    render(<MakerToastStack />);
    render(PLACES[place]?.view?.());
    account.start("close");
    await settle(4000);
    if (place === "the order panel") fireEvent.click(screen.getByRole("radio", { name: "Schliessen" }));
    await settle();
    press(place === "the order panel" ? t("cryptoTrade.closeBtn") : CLOSE);
    await settle();
    screen.getByText(/^(Wirklich 0.3 BTC|100 % schliessen: 0.3 LONG)/);
    press(t(place === "the order panel" ? "cryptoTrade.closeConfirm" : "positions.kryptoAusfuehren"));
    await settle(4000);
    expect([account.closed, account.size]).toEqual([isHeld ? ["0.2", "0.1"] : ["0.3"], 0]);
  },
);

test.each(["a chart", "a notice"])(
  "a run that closes a part goes on when the other part is closed from %s",
  async (place) => {
    account.start("close", "BTCUSDT", HALF);
    await settle(2000);
    await close(place, false);
    expect([account.closed, account.run().laeuft]).toEqual([[HALF], true]);
  },
);

test.each<[string, string | undefined, () => unknown]>([
  ["the user closes only a half, which is rounded down", "0.1025", () => {}],
  ["a maker run is still buying more", undefined, () => account.start("open")],
  [
    "the position can't be read any more, and may have grown since",
    undefined,
    () => {
      account.isRead = false;
    },
  ],
])("the message about a close doesn't say how much is open if %s", async (_, menge, change) => {
  account.size = 0.305;
  account.own = 26_000;
  render(<CryptoPositionsSections panelId="positions" versteckt={{}} />);
  await settle(4000);
  change();
  await settle(60_000);
  const { symbol, holdSide } = account.position();
  closePosition({ exchange: "bitget", symbol, holdSide, cTime: 5, ...(menge && { menge }) }, ASKER);
  await settle(400);
  const closed = { symbol: "BTCUSDT", seite: "Long", menge: menge ? "0.102" : "0.205" };
  expect(toast.list().map(({ text }) => text)).toEqual([t("makerLauf.ausGefuelltZu", closed)]);
});

test("coins that a maker run has just closed aren't called open, though the list of positions still contains them", async () => {
  account.start("close");
  render(<CryptoPositionsSections panelId="positions" versteckt={{}} />);
  await settle(4000);
  const late = account.position();
  account.position = () => late;
  account.size = 0.2;
  Object.assign(account.run(), { laeuft: false, isFilled: true });
  await settle(1500);
  fromPill(true);
  await settle(400);
  expect(toast.list().map(({ text }) => text)).toEqual([
    t("makerLauf.ausGefuelltZu", { symbol: "BTCUSDT", seite: "Long", menge: "0.2" }),
  ]);
});

test("if an order of the user is to close the whole position, a rejected close says so", async () => {
  render(<MakerToastStack />);
  render(<CryptoPositionsSections panelId="positions" versteckt={{}} />);
  const reserved = { ...account.position(), available: 0 };
  account.position = () => reserved;
  account.refuses = true;
  await settle(4000);
  wakeExchange("bitget");
  fromPill(true);
  await settle(1000);
  expect(screen.getByText(t("chart.positionHeld"))).toBeTruthy();
});

const pressXOfEntry = () => {
  const lines = Object.values(record.getState().lines).flatMap((shown) => shown.lines.tranches ?? []);
  act(() => lines.find(({ id }) => id === "tranche-a")?.onRemove?.());
};

test("an entry that a run is closing can't be closed a second time", async () => {
  MakerEntryStore.getState().setze({ aktivSchliessen: true });
  TranchenStore.getState().setzeAktiv(true);
  render(<ChartTrading {...chart} />);
  render(<ExchangePositionLines {...chart} />);
  await settle(2000);
  pressXOfEntry();
  await settle(3000);
  pressXOfEntry();
  await settle(3000);
  expect([account.closed, account.run()]).toEqual([[], expect.objectContaining({ menge: 0.1, laeuft: true })]);
});

test("an entry whose position can't be read isn't closed, and the chart says so", async () => {
  TranchenStore.getState().setzeAktiv(true);
  account.isRead = false;
  record.setState({ positions: null });
  render(<ExchangePositionLines {...chart} />);
  await settle(2000);
  pressXOfEntry();
  await settle(3000);
  expect([account.closed, toast.list()]).toMatchObject([[], [{ text: t("chart.positionCloseNoPanel") }]]);
});

test("a half isn't closed while a maker run is closing the whole position", async () => {
  render(<CryptoPositionsSections panelId="positions" versteckt={{}} />);
  account.start("close", "BTCUSDT", "0.3");
  await settle(1500);
  fromPill(false);
  await settle(1000);
  expect([account.closed, account.run().laeuft]).toEqual([[], true]);
});

test("right after a maker run has closed a part, the whole rest can be closed", async () => {
  render(<CryptoPositionsSections panelId="positions" versteckt={{}} />);
  account.start("close");
  await settle(4000);
  Object.assign(account.run(), { laeuft: false, isFilled: true });
  account.size = 0.2;
  await settle(3000);
  await close("a chart", true);
  expect([account.closed, account.size]).toEqual([["0.2"], 0]);
});

test("what a maker run has closed isn't closed again, even if the positions can't be read", async () => {
  MakerEntryStore.getState().setze({ aktivSchliessen: true });
  render(<CryptoPositionsSections panelId="positions" versteckt={{}} />);
  await settle(4000);
  account.isRead = false;
  fromPill(false);
  await settle(400);
  Object.assign(account.run(), { laeuft: false, isFilled: true });
  account.size = 0.15;
  await settle(5000);
  MakerEntryStore.getState().setze({ aktivSchliessen: false });
  fromPill(true);
  await settle(3000);
  expect(account.closed).toEqual([HALF]);
});

describe("while a target reserves 0.1 of 0.3 coins", () => {
  const entry = { exchange: "bitget", symbol: "BTCUSDT", holdSide: "long", cTime: 5, menge: "0.3" } as const;
  const closeEntry = async () => {
    await settle(500);
    act(() => closePosition(entry, ASKER));
    await settle(1000);
  };
  let free: number;

  beforeEach(async () => {
    free = 0.2;
    const { position } = account;
    account.position = () => ({ ...position(), available: Number((position().available - 0.1).toFixed(3)) });
    // The exchange rejects a close of more than the free coins.
    const { fetch } = (window.terminal as TerminalApi).api;
    const isTooMuch = ({ method, url, body }: ApiFetchRequest) =>
      method === "POST" && url.endsWith("/order") && Number(Object(body).size) > free;
    const refusal = { status: 400, ok: false, data: { error: "exchange_error" } };
    installHost({ api: { fetch: async (request) => (isTooMuch(request) ? refusal : fetch(request)) } });
    render(<MakerToastStack />);
    render(<CryptoPositionsSections panelId="positions" versteckt={{}} />);
    await settle(4000);
    wakeExchange("bitget");
  });

  test("if the exchange refuses to close all of an entry, the next press closes the free coins", async () => {
    await closeEntry();
    expect(account.closed).toEqual([]);
    await closeEntry();
    expect(account.closed).toEqual(["0.2"]);
  });

  test("if the user then cancels the target, the next press closes all, although the list is late", async () => {
    await closeEntry();
    free = 0.3;
    wakeExchange("bitget");
    await closeEntry();
    expect(account.closed).toEqual(["0.3"]);
  });

  test("the notice of a rejected close closes the free coins", async () => {
    account.refuses = true;
    fromPill(true);
    await settle(500);
    account.refuses = false;
    press(t("makerLauf.sofort"));
    press(t("makerLauf.jaSofort"));
    await settle(1000);
    expect(account.closed).toEqual(["0.2"]);
  });
});

test("after two targets were cancelled, the whole position can be closed while only one cancel is listed", async () => {
  const { position } = account;
  let available = 0;
  account.position = () => ({ ...position(), available });
  render(<MakerToastStack />);
  render(<CryptoPositionsSections panelId="positions" versteckt={{}} />);
  await settle(4000);
  // Each target reserved 0.15 coins.
  wakeExchange("bitget");
  await settle(800);
  available = 0.15;
  fromPill(true);
  await settle(1000);
  expect(account.closed).toEqual(["0.3"]);
});
