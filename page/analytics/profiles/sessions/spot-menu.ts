import { DrawingsStore } from "../../../chart/drawings/drawings-store";
import type { SessionProfileResult } from "../../../indicators/profiles/session-profiles";
import { worldTime } from "../../../state/when";
import type { Lookup } from "../../../texts";
import type { MenuEntry } from "../../../ui";
import { type PanelPlace, sendLineToCharts } from "./chart-levels";
import type { SessionScene } from "./draw-sessions";
import { snapToStep } from "./price-axis";

/** A point on the profiles: its price, and the profile at this point. `profile` is null over the price axis. */
export interface Spot {
  price: number;
  profile: SessionProfileResult | null;
}

/** The menu offers to remove lines that are at most this many price steps away from the pointer. */
const NEAR_STEPS = 2;

/** Returns the menu for a point on the profiles: lines that can be drawn in the charts, and nearby lines to remove. */
export function spotMenu(t: Lookup, { price, profile }: Spot, scene: SessionScene, place: PanelPlace): MenuEntry[] {
  const { drawings, step, texts } = scene;
  const snapped = snapToStep(price, step);
  const time = profile?.von ?? Math.floor(worldTime() / 1000);
  const send = (level: number) => () => sendLineToCharts(place, level, time);
  const levels = profile
    ? ([
        ["POC", profile.poc],
        ["VAH", profile.vah],
        ["VAL", profile.val],
      ] as const)
    : [];
  const near = drawings.filter(
    ({ type, points }) => type === "horizontal" && Math.abs((points[0]?.price ?? 0) - price) <= NEAR_STEPS * step,
  );
  return [
    place.group === "none" && { heading: t("profil.keineGruppe") },
    { label: t("profil.linieHier", { preis: texts.price(snapped) }), onSelect: send(snapped) },
    ...levels.map(([name, level]) => ({ label: `${name} ${texts.price(level)} → Chart`, onSelect: send(level) })),
    ...near.map(({ id, points }) => ({
      label: t("profil.linieEntfernen", { preis: texts.price(points[0]?.price ?? 0) }),
      onSelect: () => DrawingsStore.getState().removeDrawing(id),
    })),
  ];
}
