import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { installHost, serverOf } from "../../state/test-host";
import { t } from "../../texts";
import { PositionStops } from "./PositionStops";

afterEach(cleanup);

const RULE = { pricePrecision: 0, quantityPrecision: 0 };

test("a price is suggested for the first stop of a position that has only a target, but not for a second target", async () => {
  const pair = { symbol: "BTCUSDT", holdSide: "long" } as const;
  const position = { ...pair, size: 1, available: 1, openPriceAvg: 100, markPrice: 100 } as CryptoPosition;
  const target = { ...pair, orderId: "1", planType: "profit_plan", triggerPrice: 110 };
  installHost({
    api: serverOf({
      "/api/crypto/trade/positions": () => ({ futures: { positions: [position] } }),
      "/api/crypto/trade/position-tpsl": () => ({ plans: [target] }),
      "/api/crypto/trade/meta": () => ({ market: "futures", symbol: "BTCUSDT", exchange: "okx", rule: RULE }),
    }),
  });
  render(<PositionStops panelId="positions" exchange="okx" position={position} onClose={() => {}} />);
  await screen.findByRole("listitem");
  const price = () => screen.getByLabelText<HTMLInputElement>(t("chart.tpsl.priceLabel")).value;
  expect(price()).toBe("99");
  fireEvent.click(screen.getByRole("radio", { name: "TP" }));
  expect(price()).toBe("");
});

test("a stop order that closes the position counts as its first stop, and no other one is suggested after its deletion", async () => {
  const pair = { symbol: "BTCUSDT", holdSide: "long" } as const;
  const position = { ...pair, size: 1, available: 1, openPriceAvg: 100, markPrice: 100 } as CryptoPosition;
  const stop = { symbol: "BTCUSDT", side: "sell", tradeSide: "close", size: 1, orderId: "1", triggerPrice: 90 };
  let stops = [stop];
  installHost({
    api: serverOf({
      "/api/crypto/trade/positions": () => ({ futures: { positions: [position] } }),
      "/api/crypto/trade/position-tpsl": () => ({ plans: [] }),
      "/api/crypto/trade/meta": () => ({ market: "futures", symbol: "BTCUSDT", exchange: "okx", rule: RULE }),
      "/api/crypto/trade/plan-order": ({ method }) => {
        if (method === "DELETE") stops = [];
        return { ok: true, exchange: "okx", plans: stops };
      },
    }),
  });
  render(<PositionStops panelId="positions" exchange="okx" position={position} onClose={() => {}} />);
  await screen.findByRole("listitem");
  const price = () => screen.getByLabelText<HTMLInputElement>(t("chart.tpsl.priceLabel")).value;
  const choose = (kind: string) => fireEvent.click(screen.getByRole("radio", { name: kind }));
  expect(price()).toBe("");
  choose("TP");
  expect(price()).toBe("101");
  choose("SL");
  fireEvent.click(screen.getByRole("button", { name: new RegExp(t("chartOrder.planLoeschenTitel")) }));
  fireEvent.click(await screen.findByRole("button", { name: t("cryptoLevelLines.yes") }));
  await waitFor(() => expect(screen.queryByRole("listitem")).toBeNull());
  expect(price()).toBe("");
});
