import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { installHost, serverOf } from "../../state/test-host";
import { t } from "../../texts";
import { ConnectDialog } from "./ConnectDialog";

afterEach(cleanup);

test("exchanges that can't be read are not called none, and can be asked for again", async () => {
  let linked: unknown = { connections: [{ exchange: 5 }] };
  const known = { exchanges: [null, { type: "okx", implemented: true }], all: ["okx", 7] };
  const api = serverOf({
    "/api/bridge/data": () => ({ connected: true, connections: [] }),
    "/api/crypto/exchanges": () => known,
    "/api/crypto/connections": () => linked,
  });
  installHost({ api });
  render(<ConnectDialog open onClose={() => {}} view="manage" />);
  const again = await screen.findByRole("button", { name: t("common.tryAgain") });
  expect(screen.queryByText(t("connectDialog.manageEmpty"))).toBeNull();

  known.exchanges.shift();
  linked = { connections: [{ exchange: "okx", exchangeName: {}, status: "connected" }] };
  fireEvent.click(again);
  await screen.findByText("okx", { exact: false });
  expect(screen.queryByRole("button", { name: t("common.tryAgain") })).toBeNull();
});

test("a terminal that was linked and removed again can be linked once more", async () => {
  const terminal = { name: "Demo", exe_path: "C:/a.exe", state: "found" };
  const connections: object[] = [];
  const ends = () => () => {};
  const bridge = {
    getState: async () => ({ state: "running" }),
    getStatus: async () => ({ server: { state: "connecting" }, connections: [...connections] }),
    onState: ends,
    onStatus: ends,
    scan: async () => ({ ok: true, result: { mt5: [terminal] } }),
    connect: async () => {
      connections.push({ id: "1", platform: "mt5", label: "Demo", state: "connected", terminal_path: "C:/a.exe" });
      return { ok: true };
    },
    remove: async () => {
      connections.pop();
      return { ok: true };
    },
  };
  installHost({ api: serverOf({}), bridge: bridge as never });
  render(<ConnectDialog open onClose={() => {}} view="status" />);
  const press = async (key: string) =>
    fireEvent.click(await screen.findByRole("button", { name: t(`connectDialog.${key}`) }, { timeout: 4000 }));
  await screen.findByText(t("connectDialog.bridgeScanIntro"));
  await press("bridgeRescan");
  await press("bridgeConnect");
  await press("bridgeRemove");
  expect(await screen.findByRole("button", { name: t("connectDialog.bridgeConnect") })).toHaveProperty(
    "disabled",
    false,
  );
});
