import { act, cleanup, render } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { BrokerStore } from "../../state/accounts/broker-store";
import { installHost } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { HistoryPanel } from "./HistoryPanel";

afterEach(cleanup);

test("a MetaTrader account that is connected after an exchange is shown at once, because exchanges have no history", async () => {
  const asked: string[] = [];
  const historyDeals = async ({ connection_id }: { connection_id: string }) => {
    asked.push(connection_id);
    return { ok: true as const, result: { deals: [] } };
  };
  installHost({ bridge: { historyDeals } });
  const account = (id: string, platform: string, local: boolean) =>
    ({ id, platform, local, broker: id, label: id, state: "connected" }) as Connection;
  const exchange = account("crypto-bitget", "crypto", false);
  BrokerStore.setState({ connections: [exchange] });
  render(<HistoryPanel />);
  await act(async () => BrokerStore.setState({ connections: [exchange, account("mt5-1", "mt5", true)] }));
  expect(asked.at(-1)).toBe("mt5-1");
});
