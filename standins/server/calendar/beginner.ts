/** Returns an event's description for beginners. */
export function anfaengerOf(
  title: string,
  figures: { erwartet: string | null; vorher: string | null; ist: string | null },
  markets: readonly string[],
) {
  // Each of the three may be null, for example `ist` before the figure is out.
  const { erwartet, vorher, ist } = figures;
  // The figures appear twice: `zahlen` is for display and shows a dash for a missing one, while
  // the fields ending in `Basis` keep the null. `einordnung` also stays null until `ist` has a
  // value. Only the title, the figures and the markets vary; the other texts are the same for
  // every event.
  return {
    zahlen: { erwartet: erwartet ?? "—", vorher: vorher ?? "—", ist: ist ?? "—" },
    kontosymbole: markets,
    quellenMaerkte: markets,
    kontosymboleHinweis: "Diese Märkte der Plattform können sich bewegen.",
    quelleHinweis: "Die Termine stammen aus einem lizenzierten Kalender.",
    artHinweis: "Ein regelmässiger Termin.",
    erklaerung: {
      version: 3,
      titelEinfach: `Was ${title} bedeutet`,
      wasPassiert: "Eine Behörde veröffentlicht eine Zahl zur Wirtschaft.",
      wer: "Das Statistikamt des Landes.",
      warumWichtig: "Zentralbanken richten ihre Zinsen danach.",
      tendenz: { hoeher: "Die Währung kann steigen.", niedriger: "Die Währung kann fallen." },
      einordnung: ist && "Die Zahl liegt im üblichen Rahmen.",
      begriffe: [{ begriff: "Prognose", erklaerung: "Was Fachleute im Mittel erwarten." }],
      istBasis: ist,
      erwartetBasis: erwartet,
      vorherBasis: vorher,
      erzeugtUtc: "2026-09-10T08:00:00.000Z",
      modell: null,
    },
  };
}
