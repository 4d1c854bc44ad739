import { isRecord } from "../../../src/page-api/is-record";
import { createPanelStore } from "../../state/storage/panel-entries";

/** One profile (of the visible bars, the last day or the last week), or one profile for each day, week or month. */
export const PROFILE_BEREICH_OPTIONS = ["sichtbar", "tag", "woche", "jeTag", "jeWoche", "jeMonat"] as const;
export const PROFILE_WIDTH_OPTIONS = [15, 20, 30, 40, 50] as const;
export const PROFILE_OPACITY_OPTIONS = [0.2, 0.35, 0.45, 0.6, 0.8] as const;

export interface ProfileOverlaySettings {
  enabled: boolean;
  bereich: (typeof PROFILE_BEREICH_OPTIONS)[number];
  /** The width of a profile, in percent of the chart's width. */
  breitePct: number;
  deckkraft: number;
  seite: "rechts" | "links";
  zeigePoc: boolean;
  zeigeVah: boolean;
  zeigeVal: boolean;
  zeigeVa: boolean;
}

export function sanitizeProfileOverlayConfig(value: unknown): ProfileOverlaySettings {
  const given = isRecord(value) ? value : {};
  return {
    enabled: Boolean(given.enabled),
    bereich: PROFILE_BEREICH_OPTIONS.find((option) => option === given.bereich) ?? "sichtbar",
    breitePct: within(given.breitePct, 10, 50) ?? 30,
    deckkraft: within(given.deckkraft, 0.1, 1) ?? 0.45,
    seite: given.seite === "links" ? "links" : "rechts",
    zeigePoc: given.zeigePoc !== false,
    zeigeVah: given.zeigeVah !== false,
    zeigeVal: given.zeigeVal !== false,
    zeigeVa: given.zeigeVa !== false,
  };
}

const within = (value: unknown, min: number, max: number) =>
  typeof value === "number" && value >= min && value <= max ? value : null;

const DEFAULTS: Readonly<ProfileOverlaySettings> = sanitizeProfileOverlayConfig({});

export const ProfileOverlayStore = createPanelStore(
  "brantel-profil-overlay-v1",
  DEFAULTS,
  sanitizeProfileOverlayConfig,
  (change) => ({
    setzen: (panelId: string, patch: Partial<ProfileOverlaySettings>) =>
      change(panelId, (entry) => sanitizeProfileOverlayConfig({ ...entry, ...patch })),
  }),
);

export const useProfileOverlaySettings = (panelId: string): Readonly<ProfileOverlaySettings> =>
  ProfileOverlayStore((state) => state.byPanel[panelId] ?? DEFAULTS);
