import { useRef } from "react";
import {
  ArrowToolIcon,
  CrossIcon,
  FibonacciIcon,
  HorizontalLineIcon,
  KeepDrawingIcon,
  LockClosedIcon,
  LockOpenIcon,
  MagnetIcon,
  RayIcon,
  RectangleIcon,
  ToolbarIconButton,
  TrendlineIcon,
  VerticalLineIcon,
} from "../../controls/toolbar-icons";
import { type MagnetMode, SettingsStore } from "../../state/settings-store";
import { ChartToolsStore, DRAWING_TOOLS, type DrawingTool } from "../../state/workspace/chart-tools-store";
import { useT } from "../../texts";
import { Menu } from "../../ui";
import { DrawingsStore } from "../drawings/drawings-store";
import styles from "./ChartToolbar.module.css";
import { DropdownButton } from "./DropdownButton";

/** The drawing tools, in the order of their buttons. A title with a dot is the key of a translated text. */
const TOOLS: readonly (readonly [tool: DrawingTool, icon: typeof RayIcon, title: string])[] = [
  ["trendline", TrendlineIcon, "toolbar.drawTrendline"],
  ["ray", RayIcon, "Strahl"],
  ["arrow", ArrowToolIcon, "Pfeil"],
  ["horizontal", HorizontalLineIcon, "Horizontale Linie"],
  ["vertical", VerticalLineIcon, "Vertikale Linie"],
  ["fib", FibonacciIcon, "toolbar.drawFib"],
  ["rectangle", RectangleIcon, "toolbar.drawRect"],
];

/** The buttons for drawing. The chosen tool works on every chart. */
export function DrawingTools() {
  const t = useT();
  const active = ChartToolsStore((state) => state.drawingTool);
  const keeps = ChartToolsStore((state) => state.zeichenModusBehalten);
  const locked = DrawingsStore((state) => state.allLocked);
  const { setDrawingTool, setZeichenModusBehalten } = ChartToolsStore.getState();
  return (
    <>
      {TOOLS.map(([tool, Icon, title]) => (
        <ToolbarIconButton
          key={tool}
          title={title.includes(".") ? t(title) : title}
          active={active === tool}
          onClick={() => setDrawingTool(tool)}
        >
          <Icon />
        </ToolbarIconButton>
      ))}
      <ToolbarIconButton
        title={locked ? "Zeichnungen entsperren" : "Alle Zeichnungen sperren"}
        active={locked}
        onClick={() => DrawingsStore.getState().toggleLockAll()}
      >
        {locked ? <LockClosedIcon /> : <LockOpenIcon />}
      </ToolbarIconButton>
      <MagnetControl />
      <ToolbarIconButton
        title={`${t("toolbar.keepDrawing")} – ${t("toolbar.keepDrawingHint")}`}
        active={keeps}
        onClick={() => setZeichenModusBehalten(!keeps)}
      >
        <KeepDrawingIcon />
      </ToolbarIconButton>
    </>
  );
}

const MAGNET_TEXTS: readonly (readonly [MagnetMode, string])[] = [
  ["aus", "toolbar.magnetOff"],
  ["schwach", "toolbar.magnetWeak"],
  ["stark", "toolbar.magnetStrong"],
];

/**
 * Lets the user choose whether drawings snap to the prices of candles. With the strong magnet, the crosshair snaps too.
 */
function MagnetControl() {
  const t = useT();
  const mode = SettingsStore((state) => state.magnetModus);
  const { setMagnetModus } = SettingsStore.getState();
  const lastOn = useRef<MagnetMode>("stark");
  if (mode !== "aus") lastOn.current = mode;
  const text = t(MAGNET_TEXTS.find(([known]) => known === mode)?.[1] ?? "");
  return (
    <span className={styles.split}>
      <ToolbarIconButton
        title={`${t("toolbar.magnet")}: ${text}`}
        active={mode !== "aus"}
        onClick={() => setMagnetModus(mode === "aus" ? lastOn.current : "aus")}
      >
        <MagnetIcon />
        {mode === "stark" && <span className={styles.dot} />}
      </ToolbarIconButton>
      <Menu
        trigger={<DropdownButton title={t("toolbar.magnet")} />}
        items={MAGNET_TEXTS.map(([value, key]) => ({
          label: t(key),
          checked: value === mode,
          onSelect: () => setMagnetModus(value),
        }))}
      />
    </span>
  );
}

/** A button with the name of the active drawing tool. A click switches the tool off. */
export function ActiveToolChip() {
  const active = ChartToolsStore((state) => state.drawingTool);
  if (active === "none") return null;
  return (
    <button
      type="button"
      className={styles.chip}
      data-tooltip="Aktives Tool deaktivieren"
      onClick={() => ChartToolsStore.getState().setDrawingTool("none")}
    >
      {DRAWING_TOOLS.find(({ id }) => id === active)?.label ?? active}
      <CrossIcon />
    </button>
  );
}
