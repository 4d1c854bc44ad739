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
