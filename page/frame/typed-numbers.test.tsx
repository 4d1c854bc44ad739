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

/** The number field of a setting. The setting changes while the user types. */
interface SettingField {
  show: () => ReactNode;
  /** The position of the field among all number fields on the page. Default: 0. */
  at?: number;
  /** Returns the setting's present value. */
  kept: () => unknown;
  /** The position of the button that opens the field. Negative positions count from the end. */
  opener?: number;
  /** The value that an empty field stands for. Default: the value from before the typing. */
  whenEmpty?: unknown;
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

const SETTINGS: Record<string, readonly SettingField[]> = {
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
    {
      show: () => <Indicator />,
      kept: () => IndicatorStore.getState().get("p").at(-1)?.params.period,
      // The indicator's default.
      whenEmpty: 20,
    },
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
    ...(field === "maxAbstandProzent" && { whenEmpty: null }),
  })),
};

/** The texts of these fields are sent with a button. The tests of those buttons check what is sent. */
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
  expect(found.map((file) => file.slice(0, -".tsx".length)).sort()).toEqual([...Object.keys(SETTINGS), ...SENT].sort());
});

test.each(
  Object.entries(SETTINGS).flatMap(([file, fields]) =>
    fields.map((field, at) => [`${file} ${at + 1}`, field] as const),
  ),
)("%s takes numbers while they are typed, and keeps the old number if the text is refused", async (_, field) => {
  const { show, opener, at = 0, kept } = field;
  render(show());
  if (opener !== undefined) fireEvent.click(screen.getAllByRole("button").at(opener) as HTMLElement);
  await act(async () => {});
  const input = () => document.querySelectorAll<HTMLInputElement>('input[inputmode="decimal"]')[at] as HTMLInputElement;
  const put = (value: string) => {
    fireEvent.change(input(), { target: { value } });
    // The typed text stays as it is while the user types.
    expect(input().value).toBe(value);
  };
  const clear = () => {
    while (input().value !== "") put(input().value.slice(0, -1));
  };
  const type = (text: string) => {
    clear();
    for (let length = 1; length <= text.length; length++) put(text.slice(0, length));
  };
  const leave = () => fireEvent.blur(input());

  type("12");
  expect(kept()).toBe(12);
  leave();
  for (const refused of ["2 min", "1.2.3"]) {
    type(refused);
    expect([refused, kept()]).toEqual([refused, 12]);
    leave();
    // The field shows the number that counts, and still says that the text was refused.
    expect([input().value, input().getAttribute("aria-invalid")]).toEqual(["12", "true"]);
  }
  clear();
  leave();
  expect(kept()).toBe("whenEmpty" in field ? field.whenEmpty : 12);
  expect(input().getAttribute("aria-invalid")).toBeNull();
});
