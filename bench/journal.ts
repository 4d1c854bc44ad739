import { Terminal } from "../e2e/terminal";
import type { Row } from "./row";
import { meanOf, scrolledFrames } from "./scroll";

const SECONDS = 4;
const YEAR_MS = 365 * 86_400_000;
const SYMBOLS = ["EURUSD", "XAUUSD", "GBPUSD", "BTCUSD"];

interface Figures {
  /** The mean time between two frames while the list scrolls, in ms. */
  scrolling: number;
  /** The longest time between two frames while the user types into the filter, in ms. */
  typing: number;
}

let measured: Promise<{ value: Figures; baseline: Figures }> | undefined;

const rowOf = (name: string, figure: keyof Figures): Row => ({
  name,
  unit: "ms",
  against: "a journal of 20 positions",
  async measure() {
    measured ??= (async () => ({ baseline: await useJournal(20), value: await useJournal(5000) }))();
    const { value, baseline } = await measured;
    return { value: value[figure], baseline: baseline[figure] };
  },
});

export const row = [
  rowOf("Time between frames while a year's journal of 5,000 positions scrolls", "scrolling"),
  rowOf("Longest frame while its filter is typed", "typing"),
];

async function useJournal(count: number): Promise<Figures> {
  const terminal = await Terminal.prepare();
  try {
    await terminal.start();
    const { page, shell } = terminal;
    await terminal.usable();
    fill(terminal, count);
    await shell.clickMenu("panels.toggleTagebuch");
    const journal = page.getByRole("tabpanel", { name: "Tagebuch" });
    await journal.getByRole("combobox").first().selectOption({ label: "365 Tage" });
    await journal.getByText(`abgeschlossen ${count}`).waitFor();
    await page.waitForTimeout(3000);
    const frames = (ms: number) => scrolledFrames(page, '[role="grid"][aria-label="Tagebuch"]', ms);
    // Don't measure the first second, because it includes loading what is drawn for the first time.
    await frames(1000);
    const scrolled = await frames(SECONDS * 1000);
    const typed = frames(SECONDS * 500);
    await journal.getByRole("textbox").pressSequentially("xauusd geduld", { delay: 80 });
    return {
      scrolling: meanOf(scrolled),
      typing: Math.max(...(await typed)),
    };
  } finally {
    await terminal.close();
  }
}

/** Fills the journal. Each position has two pictures, and every third one has a note. */
function fill({ world }: Terminal, count: number): void {
  const journal = world.server.journal();
  const now = world.clock.now();
  journal.positions = Array.from({ length: count }, (_, at) => {
    const eroeffnetMs = now - ((at + 1) / (count + 1)) * YEAR_MS;
    const geschlossenMs = eroeffnetMs + 3_600_000;
    const instrument = SYMBOLS[at % SYMBOLS.length] as string;
    const of = { kontoId: "mt5-1", symbol: instrument, quelle: "mt5" };
    for (const [zeitMs, ereignis] of [
      [eroeffnetMs, "offen"],
      [geschlossenMs, "geschlossen"],
    ] as const)
      journal.pictures.push({ ...of, id: `${at} ${ereignis}`, zeitMs, ereignis });
    if (at % 3 === 0)
      journal.notes.push({
        ...of,
        id: `${at}`,
        positionKey: `${at}`,
        zeitMs: eroeffnetMs,
        notiz: "Auf den Schlusskurs gewartet",
        tags: ["long", "geduld"],
      });
    return {
      schluessel: `${at}`,
      instrument,
      richtung: "long",
      eroeffnetMs,
      geschlossenMs,
      ergebnis: { betrag: (at % 7) * 12.5 - 30, waehrung: "USD" },
      kontoId: "mt5-1",
      quelle: "mt5",
    };
  });
}
