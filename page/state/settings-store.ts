import { isRecord } from "../../src/page-api/is-record";
import type { Language } from "../texts";
import { createPersistedStore, layOver } from "./storage/create-store";
import { isSame } from "./storage/join";
import { DARK_THEME, LIGHT_THEME, type ThemePalette } from "./theme/theme-palettes";
import { worldTime } from "./when";

export type ThemeName = "dark" | "light" | "custom";
export type Density = "compact" | "normal" | "large" | "extra-large" | "xxl";
export type TradeMode = "risk" | "classic";
export type ExperienceLevel = "beginner" | "intermediate" | "pro";
export type MagnetMode = "aus" | "schwach" | "stark";
export type PositionLabelPlace = "links" | "rechts" | "beide";

export interface PositionLabelFields {
  menge: boolean;
  /** Profit or loss. */
  gv: boolean;
  hebel: boolean;
  einstieg: boolean;
}

export interface SavedTheme {
  id: string;
  name: string;
  theme: ThemePalette;
}

export interface SettingsData {
  locale: Language;
  theme: ThemeName;
  density: Density;
  hasSeenTour: boolean;
  tradeMode: TradeMode;
  experienceLevel: ExperienceLevel;
  hotkeys: Record<string, string>;
  watermarkVisible: boolean;
  magnetModus: MagnetMode;
  /** True if `magnetModus` isn't "aus". Stored for older versions, which know only this field. */
  magnetSnapEnabled: boolean;
  cryptoOrderMoveConfirm: boolean;
  formationsFarbe: string;
  brokenChannelsVisible: boolean;
  newsAuchKleine: boolean;
  positionsSchildOrt: PositionLabelPlace;
  positionsSchildFelder: PositionLabelFields;
  formationenFeldSichtbar: boolean;
  formationenFeldMinimiert: boolean;
  /** The version of the risk notice that the user no longer wants to see, by "<user id>|<exchange id>". */
  leverageAckDismissed: Record<string, number>;
  customTheme: ThemePalette;
  savedThemes: SavedTheme[];
}

interface SettingsState extends SettingsData {
  setLocale(locale: Language): void;
  setTheme(theme: ThemeName): void;
  setDensity(density: Density): void;
  setHasSeenTour(seen: boolean): void;
  setTradeMode(mode: TradeMode): void;
  setExperienceLevel(level: ExperienceLevel): void;
  setHotkey(commandId: string, keys: string): void;
  resetHotkeys(): void;
  setWatermarkVisible(visible: boolean): void;
  setMagnetModus(mode: MagnetMode): void;
  setCryptoOrderMoveConfirm(ask: boolean): void;
  setFormationsFarbe(colour: string): void;
  setBrokenChannelsVisible(visible: boolean): void;
  setNewsAuchKleine(also: boolean): void;
  setPositionsSchildOrt(place: PositionLabelPlace): void;
  setPositionsSchildFeld(field: keyof PositionLabelFields, shown: boolean): void;
  setFormationenFeldSichtbar(visible: boolean): void;
  setFormationenFeldMinimiert(minimised: boolean): void;
  setLeverageAckDismissed(key: string, version: number): void;
  resetLeverageAckDismissed(): void;
  setCustomThemeColor(key: Exclude<keyof ThemePalette, "base">, colour: string): void;
  setCustomThemeBase(base: ThemePalette["base"]): void;
  resetCustomTheme(base: string): void;
  setCustomTheme(palette: ThemePalette): void;
  saveCustomTheme(name: string): void;
  loadSavedTheme(id: string): void;
  deleteSavedTheme(id: string): void;
}

/**
 * The default of the stored setting `hotkeys`: keyboard shortcuts by command id. The setting has no effect, because the
 * native menu defines the shortcuts.
 */
export const DEFAULT_HOTKEYS: Readonly<Record<string, string>> = {
  "trade.quickBuy": "Ctrl+B",
  "trade.quickSell": "Ctrl+Shift+B",
  "trade.closeAll": "Ctrl+W",
  "chart.new": "Ctrl+N",
  "chart.symbolPicker": "Ctrl+L",
  "chart.indicatorAdd": "Ctrl+I",
  "workspace.save": "Ctrl+S",
  "workspace.load": "Ctrl+O",
  "tools.commandPalette": "Ctrl+K",
  "settings.open": "Ctrl+,",
};

export const DEFAULT_FORMATIONS_COLOUR = "#22d3ee";

const DEFAULTS: SettingsData = {
  locale: "de",
  theme: "dark",
  density: "large",
  hasSeenTour: false,
  tradeMode: "risk",
  experienceLevel: "beginner",
  hotkeys: { ...DEFAULT_HOTKEYS },
  watermarkVisible: true,
  magnetModus: "stark",
  magnetSnapEnabled: true,
  cryptoOrderMoveConfirm: true,
  formationsFarbe: DEFAULT_FORMATIONS_COLOUR,
  brokenChannelsVisible: true,
  newsAuchKleine: true,
  positionsSchildOrt: "links",
  positionsSchildFelder: { menge: true, gv: true, hebel: true, einstieg: true },
  formationenFeldSichtbar: true,
  formationenFeldMinimiert: true,
  leverageAckDismissed: {},
  customTheme: { ...DARK_THEME },
  savedThemes: [],
};

export const SettingsStore = createPersistedStore<SettingsState>(
  { key: "brantel-terminal-settings-v1", merge: repairSettings },
  (set) => ({
    ...DEFAULTS,
    setLocale: (locale) => set({ locale }),
    setTheme: (theme) => set({ theme }),
    setDensity: (density) => set({ density }),
    setHasSeenTour: (hasSeenTour) => set({ hasSeenTour }),
    setTradeMode: (tradeMode) => set({ tradeMode }),
    setExperienceLevel: (experienceLevel) => set({ experienceLevel }),
    setHotkey: (commandId, keys) => set((state) => ({ hotkeys: { ...state.hotkeys, [commandId]: keys } })),
    resetHotkeys: () => set({ hotkeys: { ...DEFAULT_HOTKEYS } }),
    setWatermarkVisible: (watermarkVisible) => set({ watermarkVisible }),
    setMagnetModus: (magnetModus) => set({ magnetModus, magnetSnapEnabled: magnetModus !== "aus" }),
    setCryptoOrderMoveConfirm: (cryptoOrderMoveConfirm) => set({ cryptoOrderMoveConfirm }),
    setFormationsFarbe: (formationsFarbe) => set({ formationsFarbe }),
    setBrokenChannelsVisible: (brokenChannelsVisible) => set({ brokenChannelsVisible }),
    setNewsAuchKleine: (newsAuchKleine) => set({ newsAuchKleine }),
    setPositionsSchildOrt: (positionsSchildOrt) => set({ positionsSchildOrt }),
    setPositionsSchildFeld: (field, shown) =>
      set((state) => ({ positionsSchildFelder: { ...state.positionsSchildFelder, [field]: shown } })),
    setFormationenFeldSichtbar: (formationenFeldSichtbar) => set({ formationenFeldSichtbar }),
    setFormationenFeldMinimiert: (formationenFeldMinimiert) => set({ formationenFeldMinimiert }),
    setLeverageAckDismissed: (key, version) =>
      set((state) => ({ leverageAckDismissed: { ...state.leverageAckDismissed, [key]: version } })),
    resetLeverageAckDismissed: () => set({ leverageAckDismissed: {} }),
    setCustomThemeColor: (key, colour) => set((state) => ({ customTheme: { ...state.customTheme, [key]: colour } })),
    setCustomThemeBase: (base) => set((state) => ({ customTheme: { ...state.customTheme, base } })),
    resetCustomTheme: (base) => set((state) => withPalette(state, base === "light" ? LIGHT_THEME : DARK_THEME)),
    setCustomTheme: (palette) => set((state) => withPalette(state, palette)),
    saveCustomTheme: (name) =>
      set(({ savedThemes, customTheme }) => ({
        savedThemes: [
          ...savedThemes,
          { id: `thm-${worldTime()}-${savedThemes.length}`, name, theme: { ...customTheme } },
        ],
      })),
    loadSavedTheme: (id) =>
      set((state) => {
        const saved = state.savedThemes.find((entry) => entry.id === id);
        return saved ? { ...withPalette(state, saved.theme), theme: "custom" } : state;
      }),
    deleteSavedTheme: (id) => set((state) => ({ savedThemes: state.savedThemes.filter((entry) => entry.id !== id) })),
  }),
);

/** The id of the saved theme that keeps the last replaced custom colours, so that the user can restore them. */
export const FORMER_THEME_ID = "former";

function withPalette({ customTheme, savedThemes }: SettingsData, palette: ThemePalette): Partial<SettingsData> {
  const saved = savedThemes.filter(({ id }) => id !== FORMER_THEME_ID);
  const known = [DARK_THEME, LIGHT_THEME, palette, ...saved.map(({ theme }) => theme)];
  const isKnown = known.some((theme) => isSame(theme, customTheme));
  const former = { id: FORMER_THEME_ID, name: "", theme: customTheme };
  return { customTheme: { ...palette }, ...(!isKnown && { savedThemes: [...saved, former] }) };
}

function repairSettings(stored: unknown, initial: SettingsState): SettingsState {
  const settings = layOver(stored, initial);
  const own = isRecord(stored) ? stored : {};
  return {
    ...settings,
    magnetModus: isMagnetMode(own.magnetModus) ? own.magnetModus : own.magnetSnapEnabled === false ? "aus" : "stark",
    positionsSchildOrt:
      own.positionsSchildOrt === "rechts" || own.positionsSchildOrt === "beide" ? own.positionsSchildOrt : "links",
    positionsSchildFelder: { ...initial.positionsSchildFelder, ...settings.positionsSchildFelder },
    // Remove damaged entries, because a list that shows an entry without a name or a palette would throw.
    savedThemes: settings.savedThemes.filter(
      (entry) => isRecord(entry) && typeof entry.name === "string" && isRecord(entry.theme),
    ),
  };
}

function isMagnetMode(value: unknown): value is MagnetMode {
  return value === "aus" || value === "schwach" || value === "stark";
}
