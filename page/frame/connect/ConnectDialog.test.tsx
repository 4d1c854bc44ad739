import { cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { installHost, serverOf } from "../../state/test-host";
import { t } from "../../texts";
import { ConnectDialog } from "./ConnectDialog";

afterEach(cleanup);

test.each(["manage", "home"])(
  "if the exchanges can't be loaded, the view %s offers to try again instead of showing an empty list",
  async (view) => {
    let linked: unknown = { connections: [{ exchange: 5 }] };
    const known = { exchanges: [null, { type: "okx", implemented: true }], all: ["okx", 7] };
    const api = serverOf({
      "/api/bridge/data": () => ({ connected: true, connections: [] }),
      "/api/crypto/exchanges": () => known,
      "/api/crypto/connections": () => linked,
    });
    installHost({ api });
    render(<ConnectDialog open onClose={() => {}} view={view} />);
    const again = await vi.waitFor(() => screen.getByRole("button", { name: t("common.tryAgain") }));
    expect(screen.queryByText(t("connectDialog.manageEmpty"))).toBeNull();

    known.exchanges.shift();
    linked = { connections: [{ exchange: "okx", exchangeName: {}, status: "connected" }] };
    fireEvent.click(again);
    await vi.waitFor(() => screen.getByRole("button", { name: t("connectDialog.disconnect") }));
    expect(screen.queryByRole("button", { name: t("common.tryAgain") })).toBeNull();
  },
);

test("the bridge is shown as active, and an exchange as connected, only while the server says so", async () => {
  let isAway = false;
  const api = serverOf({
    "/api/bridge/data": () => {
      if (isAway) throw 502;
      return { connected: true, connections: [] };
    },
    "/api/crypto/exchanges": () => ({ exchanges: [], all: [] }),
    "/api/crypto/connections": () => ({ connections: [{ exchange: "okx", status: "connecting" }] }),
  });
  installHost({ api });
  const { rerender } = render(<ConnectDialog open onClose={() => {}} view="manage" />);
  screen.getByText(t("status.unknown"));
  await vi.waitFor(() => screen.getByText(t("connectDialog.manageBridgeOnline")));
  isAway = true;
  await vi.waitFor(() => screen.getByText(t("status.unknown")));
  rerender(<ConnectDialog key="home" open onClose={() => {}} view="home" />);
  await vi.waitFor(() => screen.getByText(t("status.verbindung.nicht_verbunden")));
});

test("the list of all connections names the currency of each balance", async () => {
  const account = (id: string, currency: string) => ({ id, platform: "mt5", currency, account: { balance: 25_000 } });
  const connections = [account("1", "USD"), account("2", "EUR")];
  installHost({
    api: serverOf({
      "/api/bridge/data": () => ({ connected: true, connections }),
      "/api/crypto/exchanges": () => ({ exchanges: [], all: [] }),
      "/api/crypto/connections": () => ({ connections: [] }),
    }),
  });
  render(<ConnectDialog open onClose={() => {}} view="manage" />);
  for (const currency of ["USD", "EUR"]) await vi.waitFor(() => screen.getByText(`25'000.00 ${currency}`));
});

/** Searches for MetaTrader terminals and links the one that is found. Returns a function that presses a button. */
async function linkTerminal(bridge: object) {
  const ends = () => () => {};
  const running = { getState: async () => ({ state: "running" }), onState: ends, onStatus: ends };
  installHost({ api: serverOf({}), bridge: { ...running, ...bridge } as never });
  render(<ConnectDialog open onClose={() => {}} view="status" />);
  const press = async (key: string) =>
    fireEvent.click(await vi.waitFor(() => screen.getByRole("button", { name: t(`connectDialog.${key}`) })));
  await vi.waitFor(() => screen.getByText(t("connectDialog.bridgeScanIntro")));
  await press("bridgeRescan");
  await press("bridgeConnect");
  return press;
}

test.each(["bridgeRemove", "bridgeDisconnect"])("a terminal can be linked again after %s", async (takeOff) => {
  const terminal = { name: "Demo", exe_path: "C:/a.exe", state: "found" };
  const account = (state: string) => ({ id: "1", platform: "mt5", label: "Demo", state, terminal_path: "C:/a.exe" });
  let connections: object[] = [];
  const bridge = {
    getStatus: async () => ({ server: { state: "connecting" }, connections: [...connections] }),
    scan: async () => ({ ok: true, result: { mt5: [terminal] } }),
    connect: async () => {
      connections = [account("connected")];
      return { ok: true };
    },
    disconnect: async () => {
      connections = [account("stopped")];
      return { ok: true };
    },
    remove: async () => {
      connections = [];
      return { ok: true };
    },
  };
  const press = await linkTerminal(bridge);
  await press(takeOff);
  await vi.waitFor(() =>
    expect(screen.getByRole("button", { name: t("connectDialog.bridgeConnect") })).toHaveProperty("disabled", false),
  );
});

test("once a terminal is linked, the error of its slow start and its state before the start disappear", async () => {
  let connections: object[] = [];
  const bridge = {
    getStatus: async () => ({ server: { state: "connected" }, connections }),
    scan: async () => ({ ok: true, result: { mt5: [{ name: "Demo", exe_path: "C:/a.exe" }] } }),
    connect: async () => ({ ok: false, error: "RPC timeout: method=connect" }),
  };
  await linkTerminal(bridge);
  await vi.waitFor(() => screen.getByText(/RPC timeout/));
  const former = t("connectDialog.bridgeScanStateStopped");
  screen.getByText(former);
  connections = [{ id: "1", platform: "mt5", label: "Demo", state: "connected", terminal_path: "C:/a.exe" }];
  await vi.waitFor(() => expect(screen.queryByText(/RPC timeout/)).toBeNull());
  expect(screen.queryByText(former)).toBeNull();
});

async function confirmUnlinking(name: string) {
  const question = within(await vi.waitFor(() => screen.getByRole("alertdialog", { name: new RegExp(name) })));
  question.getByText(t("connectDialog.disconnectKeepsOpen"));
  fireEvent.click(question.getByRole("button", { name: t("connectDialog.disconnect") }));
}

test.each([
  ["home", "disconnect", "home"],
  ["the form for its key", "cryptoDisconnect", "home"],
  ["manage", "disconnect", "manage"],
])("an exchange is unlinked only after a question: %s", async (_, button, view) => {
  const taken = vi.fn();
  const api = serverOf({
    "/api/bridge/data": () => ({ connected: true, connections: [] }),
    "/api/crypto/exchanges": () => ({ exchanges: [{ type: "okx", implemented: true }], all: ["okx"] }),
    "/api/crypto/connections": () => ({
      connections: [{ exchange: "okx", exchangeName: "OKX", status: "connected" }],
    }),
    "/api/crypto/connect": ({ method }) => taken(method),
  });
  installHost({ api });
  render(<ConnectDialog open onClose={() => {}} view={view} />);
  const unlink = () => vi.waitFor(() => screen.getByRole("button", { name: t(`connectDialog.${button}`) }));
  if (button === "cryptoDisconnect") {
    await vi.waitFor(() => screen.getByRole("button", { name: t("connectDialog.disconnect") }));
    fireEvent.click(screen.getByRole("button", { name: /^OKX/ }));
  }
  fireEvent.click(await unlink());
  fireEvent.click(await vi.waitFor(() => screen.getByRole("button", { name: t("common.cancel") })));
  expect(taken).not.toHaveBeenCalled();
  fireEvent.click(await unlink());
  await confirmUnlinking("OKX");
  await vi.waitFor(() => expect(taken).toHaveBeenCalledExactlyOnceWith("DELETE"));
});

test("the server decides whether an exchange is linked, even if the answer to a request was lost", async () => {
  const linked = new Set<string>();
  const api = serverOf({
    "/api/crypto/exchanges": () => ({ exchanges: [{ type: "okx", implemented: true }], all: ["okx"] }),
    "/api/crypto/connections": () => ({
      connections: [...linked].map((exchange) => ({ exchange, exchangeName: "OKX", status: "connected" })),
    }),
    "/api/crypto/connect": ({ method }) => {
      if (method === "DELETE") linked.clear();
      else linked.add("okx");
      throw 504;
    },
  });
  installHost({ api });
  render(<ConnectDialog open onClose={() => {}} />);
  fireEvent.click(await vi.waitFor(() => screen.getByRole("button", { name: /OKX/ })));
  for (const name of ["cryptoApiKey", "cryptoApiSecret"])
    fireEvent.change(screen.getByLabelText(t(`connectDialog.${name}`)), { target: { value: "key" } });
  fireEvent.click(screen.getByRole("button", { name: t("connectDialog.cryptoSubmit") }));
  const unlink = await vi.waitFor(() => screen.getByRole("button", { name: t("connectDialog.cryptoDisconnect") }));
  expect(screen.queryByText(/fehlgeschlagen/)).toBeNull();

  fireEvent.click(unlink);
  await confirmUnlinking("OKX");
  await vi.waitFor(() => screen.getByRole("button", { name: t("connectDialog.cryptoSubmit") }));
  expect(screen.queryByText(/fehlgeschlagen/)).toBeNull();
  expect(screen.getByLabelText(t("connectDialog.cryptoApiSecret"))).toHaveProperty("value", "");
});
