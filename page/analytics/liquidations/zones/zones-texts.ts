import { marketDigits } from "../../../feeds/use-known-accounts";
import { formatPrice } from "../../../ui/format";

/** The texts about the estimated liquidation zones. They are only available in German and English. */
const GERMAN = {
  title: "Liquidationszonen",
  info: "Info: was zeigt diese Ansicht?",
  note:
    "Die Zonen sind eine Modellschätzung aus dem Open Interest grosser Börsen und angenommenen Hebeln, keine gemeldeten " +
    "Ereignisse. Long-Liquidationen liegen unter dem Kurs, Short-Liquidationen darüber; je heller, desto mehr geschätztes " +
    "Volumen. Mausrad: Preis zoomen, mit Umschalttaste oder über der Zeitachse: Zeit zoomen. Ziehen verschiebt, zwei " +
    "Finger zoomen, Doppeltippen setzt zurück. Keine Gewähr und kein Kursziel.",
  price: "Kurs",
  closeRange: "Nahbereich",
  closeRangeHint: "Modell um den Kurs 5x feiner rechnen (±4 %, bis 48 h)",
  zoomIn: "Preisbereich vergrössern",
  zoomOut: "Preisbereich verkleinern",
  reset: "Zurücksetzen",
  loading: "Lade …",
  tooFew: (coin: string) =>
    `Für ${coin} liegen noch nicht genug Stunden mit Open Interest und Kerzen vor (mindestens 24).`,
  estimate: "Schätzung · Stundenkerzen",
  active: "jetzt aktiv · Long lila / Short orange",
  sums: (longs: string, shorts: string) => `Aktiv: Long-Zonen ${longs} unter dem Kurs, Short-Zonen ${shorts} darüber.`,
  largestBelow: "Grösster Cluster unten",
  above: "oben",
  largestAbove: "Grösster Cluster oben",
  time: "Zeit (UTC)",
  estimated: "Geschätzt",
};

const ENGLISH: typeof GERMAN = {
  title: "Liquidation zones",
  info: "Info: what does this view show?",
  note:
    "The zones are a model estimate from the open interest of major exchanges and assumed leverage, not reported events. " +
    "Long liquidations lie below the price, short ones above; brighter means more estimated volume. Wheel: zoom the price, " +
    "with Shift or over the time axis: zoom the time. Drag to move, pinch to zoom, double-tap to reset. No guarantee and no " +
    "price target.",
  price: "Price",
  closeRange: "Close range",
  closeRangeHint: "Compute the model 5x finer around the price (±4 %, up to 48 h)",
  zoomIn: "Zoom in",
  zoomOut: "Zoom out",
  reset: "Reset",
  loading: "Loading …",
  tooFew: (coin) => `Not enough hours with open interest and candles for ${coin} yet (at least 24).`,
  estimate: "Estimate · hourly candles",
  active: "active now · long purple / short orange",
  sums: (longs, shorts) => `Active: long zones ${longs} below price, short zones ${shorts} above.`,
  largestBelow: "Largest cluster below",
  above: "above",
  largestAbove: "Largest cluster above",
  time: "Time (UTC)",
  estimated: "Estimated",
};

export interface ZonesWords {
  words: typeof GERMAN;
  price(value: number): string;
}

export const zonesWords = (language: string, symbol: string): ZonesWords => ({
  words: language.startsWith("de") ? GERMAN : ENGLISH,
  price: (value) => formatPrice(value, marketDigits(symbol, value)),
});

/** Formats a time in UTC, for example as "09-16 14:00". */
export const hourText = (seconds: number): string =>
  new Date(seconds * 1000).toISOString().slice(5, 16).replace("T", " ");
