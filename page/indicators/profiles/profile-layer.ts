import { timeToX } from "../../chart/drawings/time-to-x";
import type { Pane } from "../../chart/pane";
import { SeriesLayer } from "../../chart/series-layer";
import { textBox } from "../../chart/texts/paint-texts";
import type { TextRoom } from "../../chart/texts/text-room";
import type { OverlayProfile, SessionProfile } from "./overlay-profiles";
import type { ProfileOverlaySettings } from "./profile-store";

/** Either one profile at the side of the chart, or one profile at each session, with the newest last. */
export type ShownProfiles = Look & ({ single: OverlayProfile | null } | { sessions: readonly SessionProfile[] });

interface Look {
  settings: ProfileOverlaySettings;
  colours: { text: string };
}

const BAR_RGB = "124,58,237";
const VALUE_AREA_RGB = "167,139,250";

interface LineLook {
  color: string;
  width: number;
  dash: number[];
}
const POC_LINE: LineLook = { color: "rgba(244,186,52,0.95)", width: 1.5, dash: [] };
const EDGE_LINE: LineLook = { color: "rgba(167,139,250,0.9)", width: 1, dash: [4, 3] };
const FONT = '10px Consolas, "SF Mono", Menlo, monospace';
const LABEL_GAP = 4;
const LABEL_HEIGHT = 12;

/** Creates the layer that paints the profiles behind the candles. */
export const createProfileLayer = () =>
  new SeriesLayer<ShownProfiles>({ paint: { bottom: paint }, texts: { rank: "profiles", write: writeLevels } });

/** Where a profile is drawn. Its lines go from `left` to `right`, and its bars start at one of the two. */
interface Place {
  left: number;
  right: number;
  growsFrom: "left" | "right";
  /** The length of the longest bar in px. */
  length: number;
  label: { x: number; align: "left" | "right" } | null;
}

function paint(pane: Pane, shown: ShownProfiles): void {
  for (const { profile, place } of placedProfiles(pane, shown)) {
    paintSteps(pane, profile, place, shown.settings);
    for (const { price, line } of levelsOf(profile, shown.settings)) paintLine(pane, place, price, line);
  }
}

function placedProfiles(pane: Pane, shown: ShownProfiles): { profile: OverlayProfile; place: Place }[] {
  const { settings } = shown;
  if ("single" in shown)
    return shown.single ? [{ profile: shown.single, place: placeAtSide(pane.width, settings) }] : [];
  const newest = shown.sessions.at(-1);
  return shown.sessions.flatMap((profile) => {
    const place = placeOfSession(pane, profile, settings, profile === newest);
    return place ? [{ profile, place }] : [];
  });
}

/** Returns the lines of a profile. The POC comes first, so that its label is kept if two lines are close. */
function levelsOf({ maxStufe, poc, vah, val }: OverlayProfile, settings: ProfileOverlaySettings) {
  if (!(maxStufe > 0)) return [];
  return [
    ...(settings.zeigePoc ? [{ name: "POC", price: poc, line: POC_LINE }] : []),
    ...(settings.zeigeVah ? [{ name: "VAH", price: vah, line: EDGE_LINE }] : []),
    ...(settings.zeigeVal ? [{ name: "VAL", price: val, line: EDGE_LINE }] : []),
  ];
}

function writeLevels(room: TextRoom, pane: Pane, shown: ShownProfiles): void {
  const look = { font: FONT, colour: shown.colours.text };
  for (const { profile, place } of placedProfiles(pane, shown))
    for (const { name, price } of place.label ? levelsOf(profile, shown.settings) : []) {
      const y = pane.series.priceToCoordinate(price);
      if (y === null) continue;
      const text = `${name} ${pane.series.priceFormatter().format(price)}`;
      const away = name === "VAL" ? LABEL_HEIGHT / 2 : -LABEL_HEIGHT / 2;
      const places = [place.label, { x: place.right, align: "left" } as const].flatMap((at) =>
        [y + away, y - away].map((middle) =>
          textBox(pane.context, text, look, { x: 0, ...at, y: middle, height: LABEL_HEIGHT }),
        ),
      );
      room.write(text, look, places);
    }
}

function placeAtSide(width: number, { seite, breitePct }: ProfileOverlaySettings): Place {
  const isRight = seite === "rechts";
  const align = isRight ? "right" : "left";
  const label = { x: isRight ? width - LABEL_GAP : LABEL_GAP, align } as const;
  return { left: 0, right: width, growsFrom: align, length: (width * breitePct) / 100, label };
}

function placeOfSession(
  { chart, width }: Pane,
  { von, bis }: SessionProfile,
  { breitePct }: ProfileOverlaySettings,
  isNewest: boolean,
): Place | null {
  const scale = chart.timeScale();
  const [first, last] = [timeToX(scale, von), timeToX(scale, bis)];
  if (first === null || last === null) return null;
  const halfBar = Math.max(0.5, scale.options().barSpacing / 2);
  const [left, right] = [first - halfBar, last + halfBar];
  if (right < 0 || left > width) return null;
  const share = Math.min(1, Math.max(0.2, (breitePct * 2) / 100));
  const label = isNewest ? ({ x: Math.min(width - LABEL_GAP, right), align: "right" } as const) : null;
  return { left, right, growsFrom: "left", length: Math.max(2, (right - left) * share), label };
}

function paintSteps(
  { context, series, height }: Pane,
  { stufen, stufe, maxStufe }: OverlayProfile,
  { left, right, growsFrom, length }: Place,
  { deckkraft, zeigeVa }: ProfileOverlaySettings,
): void {
  if (!(maxStufe > 0)) return;
  const inside = `rgba(${VALUE_AREA_RGB},${Math.min(1, deckkraft)})`;
  const outside = `rgba(${BAR_RGB},${Math.min(1, deckkraft * 0.75)})`;
  for (const { preis, volumen, inVa } of stufen) {
    const top = series.priceToCoordinate(preis + stufe);
    const bottom = series.priceToCoordinate(preis);
    if (top === null || bottom === null || bottom < -2 || top > height + 2) continue;
    const size = Math.max(1, (volumen / maxStufe) * length);
    context.fillStyle = inVa && zeigeVa ? inside : outside;
    context.fillRect(growsFrom === "left" ? left : right - size, top, size, Math.max(1, bottom - top - 0.5));
  }
}

function paintLine(
  { context, series, height }: Pane,
  { left, right }: Place,
  price: number,
  { color, width, dash }: LineLook,
): void {
  const y = series.priceToCoordinate(price);
  if (y === null || y < 0 || y > height) return;
  context.strokeStyle = color;
  context.lineWidth = width;
  context.setLineDash(dash);
  context.beginPath();
  context.moveTo(left, y);
  context.lineTo(right, y);
  context.stroke();
  context.setLineDash([]);
}
