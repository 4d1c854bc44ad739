import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { installHost, serverOf } from "../../state/test-host";
import { t } from "../../texts";
import { toast } from "../../ui";
import { PositionStops } from "./PositionStops";

afterEach(() => {
  cleanup();
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.unstubAllGlobals();
});

const PAIR = { symbol: "BTCUSDT", holdSide: "long" } as const;

/**
 * Opens the dialog for a position that was bought at 100, and that has at most one stop, target or closing stop order.
 * Returns a function that closes the dialog and opens it again.
 */
async function openWith({ plan, order }: { plan?: object; order?: object }) {
  const position = { ...PAIR, size: 1, available: 1, openPriceAvg: 100, markPrice: 100 } as CryptoPosition;
  const rule = { pricePrecision: 0, quantityPrecision: 0 };
  let orders = order ? [{ ...PAIR, orderId: "1", ...order }] : [];
  installHost({
    api: serverOf({
      "/api/crypto/trade/positions": () => ({ futures: { positions: [position] } }),
      "/api/crypto/trade/position-tpsl": () => ({ ok: true, plans: plan ? [{ ...PAIR, orderId: "1", ...plan }] : [] }),
      "/api/crypto/trade/meta": () => ({ market: "futures", symbol: "BTCUSDT", exchange: "okx", rule }),
      "/api/crypto/trade/plan-order": ({ method }) => {
        if (method === "DELETE") orders = [];
        return { ok: true, exchange: "okx", plans: orders };
      },
    }),
  });
  const open = () => void render(<PositionStops exchange="okx" position={position} onClose={() => {}} />);
  open();
  if (plan || order) await screen.findByRole("listitem");
  else await waitFor(() => expect(price()).not.toBe(""));
  return () => {
    cleanup();
    open();
  };
}

/** A message that belongs to no panel, because the dialog would cover it there. */
const OVER_PAGE = { place: "" };

const price = () => screen.getByLabelText<HTMLInputElement>(t("chart.tpsl.priceLabel")).value;
const choose = (kind: string) => fireEvent.click(screen.getByRole("radio", { name: kind }));

test("a price is suggested for the first stop of a position that has only a target, but not for a second target", async () => {
  await openWith({ plan: { planType: "profit_plan", triggerPrice: 110 } });
  expect(price()).toBe("99");
  choose("TP");
  expect(price()).toBe("");
});

test("a stop order that closes the position counts as its first stop, and no other one is suggested after its deletion", async () => {
  await openWith({ order: { side: "sell", tradeSide: "close", size: 1, triggerPrice: 90 } });
  expect(price()).toBe("");
  choose("TP");
  expect(price()).toBe("101");
  choose("SL");
  fireEvent.click(screen.getByRole("button", { name: new RegExp(t("chartOrder.planLoeschenTitel")) }));
  fireEvent.click(await screen.findByRole("button", { name: t("cryptoLevelLines.yes") }));
  await waitFor(() => expect(screen.queryByRole("listitem")).toBeNull());
  expect(price()).toBe("");
  expect(toast.list()).toMatchObject([OVER_PAGE]);
});

test("the reason why a stop wasn't moved is shown over the page, and not in the panel behind the dialog", async () => {
  vi.stubGlobal("fetch", async () => new Response(null, { status: 502 }));
  await openWith({ plan: { planType: "loss_plan", triggerPrice: 90 } });
  fireEvent.change(screen.getByLabelText(t("chartOrder.neuerPreis")), { target: { value: "110" } });
  fireEvent.click(screen.getByRole("button", { name: t("chartOrder.preisAendern") }));
  await waitFor(() => expect(toast.list()).toMatchObject([OVER_PAGE]));
});

test("no second stop is suggested while the exchange's list doesn't contain the first one yet", async () => {
  vi.stubGlobal("fetch", async () => new Response(null, { status: 502 }));
  const openAgain = await openWith({});
  fireEvent.click(screen.getByRole("button", { name: t("chart.tpsl.confirm") }));
  await waitFor(() => expect(toast.list()).toMatchObject([{ tone: "success" }]));
  openAgain();
  expect(price()).toBe("");
  choose("TP");
  expect(price()).toBe("101");
});
