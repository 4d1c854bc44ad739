import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { AuthStore } from "../../../state/server/auth-store";
import { SettingsStore } from "../../../state/settings-store";
import { t } from "../../../texts";
import { leverageAckMode, setLeverageAcknowledged } from "./risk-acknowledgements";
import { type RiskGates, type RiskGatesOptions, useRiskGates } from "./use-risk-gates";

let gates: RiskGates;
function View(options: Partial<RiskGatesOptions>) {
  gates = useRiskGates({ exchange: "mexc", exchangeName: "MEXC", tier: "community", remembers: "view", ...options });
  return gates.dialogs;
}
const next = vi.fn();
const dropped = vi.fn();
const press = (name: string) => act(() => void fireEvent.click(screen.getByRole("button", { name: t(name) })));
const tick = (name: string) => act(() => void fireEvent.click(screen.getByLabelText(t(name), { exact: false })));
const isAsking = () => screen.queryByRole("alertdialog") !== null;
const askCommunity = () => act(() => gates.withCommunityAck(next, dropped));
const askLeverage = () => act(() => gates.withLeverageAck(next, dropped));

beforeEach(() => {
  next.mockReset();
  dropped.mockReset();
  AuthStore.setState({ userId: "u1" });
  SettingsStore.getState().resetLeverageAckDismissed();
  setLeverageAcknowledged(false);
});
afterEach(cleanup);

test("the warning about an untested exchange must be confirmed once in each panel", () => {
  render(<View />);
  askCommunity();
  expect([isAsking(), next.mock.calls.length, gates.communityFlag()]).toEqual([true, 0, {}]);
  tick("cryptoTrade.communityAck.checkbox");
  press("cryptoTrade.communityAck.confirm");
  askCommunity();
  expect([isAsking(), next.mock.calls.length]).toEqual([false, 2]);
  expect(gates.communityFlag()).toEqual({ unverified_acknowledged: true });
  cleanup();
  render(<View />);
  askCommunity();
  expect(isAsking()).toBe(true);
});

test("the warning about leverage can be confirmed until the next reload, or for good", () => {
  render(<View tier="verified" />);
  askLeverage();
  tick("cryptoTrade.ack.checkbox");
  press("cryptoTrade.ack.confirm");
  expect(next).toHaveBeenCalledWith(true);
  setLeverageAcknowledged(false);
  askLeverage();
  expect(isAsking()).toBe(true);
  tick("cryptoTrade.ack.checkbox");
  tick("cryptoTrade.ack.dontShowAgain");
  press("cryptoTrade.ack.confirm");
  setLeverageAcknowledged(false);
  askLeverage();
  expect([isAsking(), next.mock.calls.length]).toEqual([false, 3]);
});

test("a question is dropped if the user cancels, if another question follows or if the exchange changes", () => {
  const { rerender } = render(<View />);
  askCommunity();
  press("cryptoTrade.communityAck.cancel");
  expect(dropped).toHaveBeenCalledTimes(1);
  askCommunity();
  askCommunity();
  expect(dropped).toHaveBeenCalledTimes(2);
  rerender(<View exchange="gate" />);
  expect([dropped.mock.calls.length, isAsking(), next.mock.calls.length]).toEqual([3, false, 0]);
});

test("the user is asked if the user id is unknown, or if another version of the warning was confirmed", () => {
  expect(leverageAckMode(true, {}, null, "mexc")).toBe("dialog");
  expect(leverageAckMode(false, { "u1|mexc": 2 }, "u1", "mexc")).toBe("dialog");
  expect(leverageAckMode(false, { "u1|mexc": 1 }, " u1 ", "mexc")).toBe("gemerkt");
});
