import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { installHost, serverOf } from "../../state/test-host";
import { t } from "../../texts";
import { PositionStops } from "./PositionStops";

afterEach(cleanup);

test("a price is suggested for the first stop of a position that has only a target, but not for a second target", async () => {
  const pair = { symbol: "BTCUSDT", holdSide: "long" } as const;
  const position = { ...pair, size: 1, available: 1, openPriceAvg: 100, markPrice: 100 } as CryptoPosition;
  const target = { ...pair, orderId: "1", planType: "profit_plan", triggerPrice: 110 };
  const rule = { pricePrecision: 0, quantityPrecision: 0 };
  installHost({
    api: serverOf({
      "/api/crypto/trade/positions": () => ({ futures: { positions: [position] } }),
      "/api/crypto/trade/position-tpsl": () => ({ plans: [target] }),
      "/api/crypto/trade/meta": () => ({ market: "futures", symbol: "BTCUSDT", exchange: "okx", rule }),
    }),
  });
  render(<PositionStops panelId="positions" exchange="okx" position={position} onClose={() => {}} />);
  await screen.findByRole("listitem");
  const price = () => screen.getByLabelText<HTMLInputElement>(t("chart.tpsl.priceLabel")).value;
  expect(price()).toBe("99");
  fireEvent.click(screen.getByRole("radio", { name: "TP" }));
  expect(price()).toBe("");
});
