import { createStore } from "../../state/storage/create-store";
import { wallNow } from "../../state/when";

export type ProtokollKind = "klick" | "order" | "fuellung" | "storno" | "fehler" | "meldung";

export type ProtokollFigures = Readonly<Record<string, string | number>>;

export interface ProtokollEntry {
  /** Starts at 1 when the page is loaded, and continues after the log was cleared. */
  nr: number;
  zeitMs: number;
  art: ProtokollKind;
  wo: string;
  text: string;
  zahlen?: ProtokollFigures;
}

interface ProtokollState {
  /** The newest entry comes first. */
  eintraege: readonly ProtokollEntry[];
  schreib(entry: Omit<ProtokollEntry, "nr" | "zeitMs"> & { zeitMs?: number }): void;
  /** Removes the entries of one kind, or all entries if no kind is given. */
  leeren(art?: ProtokollKind): void;
  /** Returns the whole log as text. The oldest entry comes first. */
  alsText(): string;
}

export const PROTOKOLL_MAX_ENTRIES = 500;

let written = 0;

/** A log of what the terminal did with the user's orders since the page was loaded. */
export const ProtokollStore = createStore<ProtokollState>((set, get) => ({
  eintraege: [],
  schreib: ({ art, wo, text, zahlen, zeitMs = wallNow() }) => {
    written += 1;
    const entry: ProtokollEntry = { nr: written, zeitMs, art, wo, text, ...(zahlen && { zahlen }) };
    set(({ eintraege }) => ({ eintraege: [entry, ...eintraege].slice(0, PROTOKOLL_MAX_ENTRIES) }));
  },
  leeren: (art) => set(({ eintraege }) => ({ eintraege: art ? eintraege.filter((entry) => entry.art !== art) : [] })),
  alsText: () => get().eintraege.map(lineOf).reverse().join("\n"),
}));

export const logProtokoll = (art: ProtokollKind, wo: string, text: string, zahlen?: ProtokollFigures): void =>
  ProtokollStore.getState().schreib({ art, wo, text, ...(zahlen && { zahlen }) });

/** Returns text such as "preis=64000 rest=0.5". */
export const figuresText = (figures: ProtokollFigures, separator: string): string =>
  Object.entries(figures)
    .map(([name, value]) => `${name}=${value}`)
    .join(separator);

function lineOf({ zeitMs, art, wo, text, zahlen }: ProtokollEntry): string {
  const time = new Date(zeitMs).toISOString().slice(0, 19).replace("T", " ");
  return `${time}  ${art.padEnd(8)} ${wo.padEnd(24)} ${text}${zahlen ? `  ${figuresText(zahlen, " ")}` : ""}`;
}
