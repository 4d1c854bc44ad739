import { createStore } from "../../state/storage/create-store";
import { wallNow } from "../../state/when";

export type ProtokollKind = "klick" | "order" | "fuellung" | "storno" | "fehler" | "meldung";

export type ProtokollFigures = Readonly<Record<string, string | number>>;

export interface ProtokollEntry {
  /** From 1 over the life of the page, also after the log was cleared. */
  nr: number;
  zeitMs: number;
  art: ProtokollKind;
  wo: string;
  text: string;
  zahlen?: ProtokollFigures;
}

interface ProtokollState {
  /** Newest first. */
  eintraege: readonly ProtokollEntry[];
  schreib(entry: Omit<ProtokollEntry, "nr" | "zeitMs"> & { zeitMs?: number }): void;
  /** Of one kind, or all. */
  leeren(art?: ProtokollKind): void;
  /** The whole log, oldest first, to be sent on. */
  alsText(): string;
}

export const PROTOKOLL_MAX_ENTRIES = 500;

let written = 0;

/** What the terminal did for the user with an exchange, for as long as the page lives. */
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

/** Such as "preis=64000 rest=0.5". */
export const figuresText = (figures: ProtokollFigures, separator: string): string =>
  Object.entries(figures)
    .map(([name, value]) => `${name}=${value}`)
    .join(separator);

function lineOf({ zeitMs, art, wo, text, zahlen }: ProtokollEntry): string {
  const time = new Date(zeitMs).toISOString().slice(0, 19).replace("T", " ");
  return `${time}  ${art.padEnd(8)} ${wo.padEnd(24)} ${text}${zahlen ? `  ${figuresText(zahlen, " ")}` : ""}`;
}
