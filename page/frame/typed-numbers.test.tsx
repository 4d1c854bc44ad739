import { readdirSync, readFileSync } from "node:fs";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { type ReactNode, useState } from "react";
import { afterEach, expect, test } from "vitest";
import { type ProfilChoice, ProfilToolbar } from "../analytics/profiles/sessions/ProfilToolbar";
import type { ChartOverlayProps } from "../chart/contract";
import { IndicatorStore } from "../indicators/indicator-store";
import { ZonesStore } from "../indicators/overlays/zones-store";
import { IndicatorSettingsDialog } from "../indicators/settings/IndicatorSettingsDialog";
import { ZonesSwitch } from "../indicators/zones/ZonesSwitch";
import { TradeSettings } from "../trading/chart-trading/TradeSettings";
import { MakerEntryStore } from "../trading/crypto/maker-store";
import { MakerBox } from "../trading/crypto/panel/MakerBox";

/** A number that is kept while it is typed: where it is shown, and what is kept of it. */
interface Kept {
  show: () => ReactNode;
  /** The how-manieth number field; the first when absent. */
  at?: number;
  kept: () => unknown;
  /** The button to press before it can be seen; the last when negative. */
  opener?: number;
}

let hours: ProfilChoice;
function Hours() {
  const [choice, setChoice] = useState<ProfilChoice>({ mode: "sitzung", days: 5, from: 8, to: 17 });
  hours = choice;
  return <ProfilToolbar choice={choice} onChoice={setChoice} tool={null} onTool={() => {}} onReset={null} />;
}
function Indicator() {
  const [id] = useState(() => IndicatorStore.getState().add("p", "sma") ?? "");
  return <IndicatorSettingsDialog open panelId="p" subject={id} onClose={() => {}} />;
}
const maker = () => MakerEntryStore.getState().e;

const KEPT: Record<string, readonly Kept[]> = {
  "analytics/profiles/sessions/ProfilToolbar": [
    { show: () => <Hours />, kept: () => hours.from },
    { show: () => <Hours />, at: 1, kept: () => hours.to },
  ],
  "indicators/zones/ZonesSwitch": [
    {
      show: () => <ZonesSwitch {...({ panelId: "p" } as ChartOverlayProps)} />,
      opener: -1,
      kept: () => ZonesStore.getState().byPanel.p?.maxZones,
    },
  ],
  "indicators/settings/ParamField": [
    { show: () => <Indicator />, kept: () => IndicatorStore.getState().get("p").at(-1)?.params.period },
  ],
  "trading/chart-trading/TradeSettings": [
    { show: () => <TradeSettings exchangeName="" />, kept: () => maker().geduldSek },
    { show: () => <TradeSettings exchangeName="" />, at: 1, kept: () => maker().geduldSekSchliessen },
  ],
  "trading/crypto/panel/MakerBox": (
    ["geduldSek", "geduldSekSchliessen", "maxAbstandProzent", "abstandTicks"] as const
  ).map((field, at) => ({
    show: () => <MakerBox isMarket exchange="bitget" pair="BTCUSDT" />,
    opener: 0,
    at,
    kept: () => maker()[field],
  })),
};

/** What is typed here goes out with a button, and the tests of that hold what is sent. */
const SENT = [
  "info/whale/automation/WhaleAutomation",
  "positions/open/PositionActions",
  "trading/chart-lines/WaitingLevels",
  "trading/chart-trading/AmountField",
  "trading/crypto/panel/AmountFields",
  "trading/crypto/panel/CloseControls",
  "trading/crypto/stops/PositionTpslDialog",
  "trading/metatrader/ticket/LevelInput",
  "trading/metatrader/ticket/LotField",
  "trading/metatrader/ticket/RiskForm",
];

afterEach(cleanup);

test("every number field is in one of the tables", () => {
  const files = readdirSync("page", { recursive: true, encoding: "utf8" }).map((file) => file.replaceAll("\\", "/"));
  const found = files.filter(
    (file) => /(?<!\.test)\.tsx$/.test(file) && /<NumberField\b/.test(readFileSync(`page/${file}`, "utf8")),
  );
  expect(found.map((file) => file.slice(0, -".tsx".length)).sort()).toEqual([...Object.keys(KEPT), ...SENT].sort());
});

test.each(
  Object.entries(KEPT).flatMap(([file, fields]) => fields.map((field, at) => [`${file} ${at + 1}`, field] as const)),
)("%s keeps what is typed after the old number was taken out, and nothing of what is no number", async (_, field) => {
  const { show, opener, at = 0, kept } = field;
  render(show());
  if (opener !== undefined) fireEvent.click(screen.getAllByRole("button").at(opener) as HTMLElement);
  await act(async () => {});
  const input = () => document.querySelectorAll<HTMLInputElement>('input[inputmode="decimal"]')[at] as HTMLInputElement;
  const put = (value: string) => {
    fireEvent.change(input(), { target: { value } });
    // Nothing comes back of itself while somebody types.
    expect(input().value).toBe(value);
  };
  while (input().value !== "") put(input().value.slice(0, -1));
  for (const text of ["1", "12"]) put(text);
  expect(kept()).toBe(12);
  put("12 x");
  fireEvent.blur(input());
  expect(kept()).toBe(12);
});
