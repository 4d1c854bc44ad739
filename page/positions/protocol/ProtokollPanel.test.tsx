import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { t } from "../../texts";
import { logProtokoll, ProtokollStore } from "../../trading/commands/protocol-store";
import { ProtokollPanel } from "./ProtokollPanel";

test("an empty log says since when it is empty, not that nothing has ever happened at the exchanges", () => {
  logProtokoll("order", "bitget BTCUSDT long", "Schliessen · Long 0.0063 BTCUSDT");
  render(<ProtokollPanel />);
  fireEvent.click(screen.getByRole("button", { name: t("protokoll.leeren") }));
  expect(ProtokollStore.getState().eintraege).toEqual([]);
  screen.getByText(/^Seit dem letzten Start, Neuladen oder Leeren/);
});
