import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { CryptoOrders } from "../../../positions/pending/CryptoOrders";
import { t } from "../../../texts";
import { ChartTrading } from "../../chart-trading/ChartTrading";
import { PositionStops } from "../../chart-trading/PositionStops";
import { pressExchangeCommand } from "../sending/send-exchange-command";
import { chart, record, testAccount } from "./test-account";

let { account, end } = {} as ReturnType<typeof testAccount>;
const settle = (ms = 50) => act(() => vi.advanceTimersByTimeAsync(ms));

const linesOnChart = () =>
  Object.values(record.getState().lines)
    .flatMap(({ lines }) => lines.futuresOrders ?? [])
    .filter(({ kind }) => kind !== "maker");

/** Presses the X in the row with this price. */
const pressX = (price: number) => {
  const row = screen.getByText(new RegExp(String(price))).closest<HTMLElement>("li, tr");
  fireEvent.click(
    within(row as HTMLElement).getByRole("button", { name: new RegExp(t("chartOrder.stornierenTitel")) }),
  );
};

/** The places where the user can cancel a futures order with its X. */
const PLACES = {
  "the chart": {
    view: () => <ChartTrading {...chart} />,
    press: (price: number) =>
      linesOnChart()
        .find((line) => line.price === price)
        ?.onRemove?.(),
  },
  "the dialog for stops": {
    view: () => <PositionStops exchange="bitget" position={account.position()} onClose={() => {}} />,
    press: pressX,
  },
  "the list of waiting orders": { view: () => <CryptoOrders panelId="pending" />, press: pressX },
};

beforeEach(async () => {
  vi.useFakeTimers();
  localStorage.clear();
  ({ account, end } = testAccount());
  account.start("close");
  await settle(2000);
});
afterEach(async () => {
  for (const run of account.runs) run.laeuft = false;
  await settle(5000);
  cleanup();
  end();
  vi.useRealTimers();
});

/** Presses the X of the order at this price, and confirms the question if there is one. */
async function takeAway(place: keyof typeof PLACES, price: number, meanwhile = () => {}) {
  const { view, press } = PLACES[place];
  render(view());
  await settle();
  meanwhile();
  act(() => press(price));
  const yes = screen.queryByRole("button", { name: t("cryptoLevelLines.yes") });
  if (yes) fireEvent.click(yes);
  await settle(3000);
}

async function placeOwn(price: number) {
  const order = { market: "futures", symbol: "BTCUSDT", side: "long", action: "close", orderType: "limit" } as const;
  const request = {
    ...order,
    size: "0.1",
    price: `${price}`,
    leverage_acknowledged: true,
    exchange: "bitget",
  } as const;
  void pressExchangeCommand({ kind: "order", request }, { panelId: "p", onWanted() {} });
  await settle(2000);
}

describe.each(Object.keys(PLACES) as (keyof typeof PLACES)[])("on %s", (place) => {
  test("the X of a maker run's order stops the run", async () => {
    // The order that is shown no longer exists, because the run has already placed the next one.
    await takeAway(place, 25_010, () => Object.assign(account.run(), { price: 25_008, moves: 1 }));
    expect(account.run().laeuft).toBe(false);
  });

  test("the X of another order cancels that order, and the run goes on", async () => {
    account.own = 25_200;
    await takeAway(place, 25_200);
    expect([account.own, account.run().laeuft]).toEqual([null, true]);
  });

  test("the X of another order also works while the run hasn't reported its price yet", async () => {
    account.own = 25_200;
    account.run().laeuft = false;
    await settle(5000);
    account.tellsPrice = false;
    account.start("close");
    await takeAway(place, 25_200);
    expect([account.own, account.run().laeuft]).toEqual([null, true]);
  });

  test("the X of another order also works at a price where the run's order was before", async () => {
    for (const price of [25_300, 25_010]) {
      account.run().price = price;
      await settle(2000);
    }
    await placeOwn(25_200);
    await takeAway(place, 25_200);
    expect([account.own, account.run().laeuft]).toEqual([null, true]);
  });
});

test("an order at an untested exchange can be cancelled without a warning about the exchange", async () => {
  account.own = 25_200;
  const crypto = { ...chart.crypto, tier: "community" } as const;
  render(<ChartTrading {...chart} crypto={crypto} />);
  await settle();
  act(() => PLACES["the chart"].press(25_200));
  fireEvent.click(screen.getByRole("button", { name: t("cryptoLevelLines.yes") }));
  await settle(3000);
  expect(account.own).toBe(null);
});

test("a maker run's order can't be dragged", async () => {
  account.own = 25_200;
  render(PLACES["the chart"].view());
  await settle();
  expect(linesOnChart().map(({ price, draggable }) => [price, draggable])).toEqual([
    [25_010, false],
    [25_200, true],
  ]);
});
