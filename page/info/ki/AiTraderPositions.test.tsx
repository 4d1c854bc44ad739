import { act, cleanup, render } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { AiTraderPositions } from "./AiTraderPositions";
import { EMPTY_KI_STAND } from "./ki-stand";
import { KiTerminalStore } from "./ki-terminal-store";

afterEach(cleanup);

test("the total profit names the symbols without a current price", () => {
  const position = { id: "1", symbol: "BTCUSD", richtung: "long", menge: 1, entryPreis: 100 } as const;
  const positionen = [position, { ...position, id: "2", symbol: "XAUUSD" }];
  const show = (alterSek: number) =>
    KiTerminalStore.setState({
      stand: {
        ...EMPTY_KI_STAND,
        aktiv: true,
        konto: { modus: "papier" },
        positionen,
        kurse: { BTCUSD: { kurs: 110, alterSek }, XAUUSD: { kurs: 110, alterSek: 31 } },
      },
    });
  show(1);
  const { container } = render(<AiTraderPositions />);
  const heading = () => container.querySelector("header")?.textContent;
  expect(heading()).toContain("+10.00 USD ohne XAUUSD");
  act(() => show(31));
  expect(heading()).toMatch(/· —(?! ohne)/);
});
