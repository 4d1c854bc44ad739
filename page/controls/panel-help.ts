import type { Lookup } from "../texts";

export interface PanelHelpSection {
  heading: string;
  items: string[];
}

export interface PanelHelp {
  title: string;
  intro: string;
  sections: PanelHelpSection[];
}

const READING = "Wie liest man es";
const PATTERNS = "Typische Muster";
const LIMITS = "Grenzen — kein Signal für sich";

/** The German help for panels whose help isn't in the translation files yet. */
export const PANEL_HELP_FALLBACK: ReadonlyMap<string, PanelHelp> = new Map([
  [
    "dom",
    {
      title: "Orderbuch (DOM)",
      intro:
        "Das Orderbuch zeigt die wartenden Kauf- und Verkaufsaufträge je Preisstufe. Du siehst, wo im Moment viel oder wenig Menge liegt.",
      sections: [
        {
          heading: READING,
          items: [
            "Oben stehen die Verkaufsangebote (Asks), unten die Kaufgebote (Bids).",
            "Je länger der Balken, desto mehr Menge wartet auf dieser Stufe; die Linie zählt die Menge vom Kurs aus zusammen.",
            "Die mittlere Zeile zeigt den Abstand zwischen bestem Gebot und Angebot (Spread) und den mittleren Preis.",
            "Mausrad: gröbere oder feinere Preisstufen. Strg und Mausrad: höhere oder flachere Zeilen.",
            "Mit Ziehen blätterst du durch die Leiter, der Knopf bringt dich zurück zur Mitte.",
          ],
        },
        {
          heading: PATTERNS,
          items: [
            "Deutlich mehr Menge auf der Kaufseite: Rücksetzer treffen auf Nachfrage.",
            "Deutlich mehr Menge auf der Verkaufsseite: Anstiege treffen auf Angebot.",
            "Eine auffallend grosse Stufe (Wand) kann den Kurs aufhalten, solange sie stehen bleibt.",
            "Aufblinkende Zellen zeigen, wo sich die Menge gerade ändert.",
          ],
        },
        {
          heading: LIMITS,
          items: [
            "Aufträge können jederzeit zurückgezogen werden, auch grosse Wände.",
            "Versteckte Mengen (Iceberg-Orders) stehen nicht im Buch.",
            "Das Buch ist eine Momentaufnahme und für sich allein kein Handelssignal.",
          ],
        },
      ],
    },
  ],
  [
    "liquidation",
    {
      title: "Liquidationen",
      intro:
        "Eine Liquidation ist die Zwangsschliessung einer gehebelten Position, deren Sicherheit nicht mehr reicht. Gezeigt werden die USDT-Perpetuals von OKX.",
      sections: [
        {
          heading: READING,
          items: [
            "Die Kacheln fassen die letzte Stunde zusammen: Long- und Short-Liquidationen und ihr Verhältnis.",
            "Die Preis-Heatmap zeigt, auf welchen Stufen liquidiert wurde: Longs rot, Shorts türkis.",
            "Der Feed zeigt den ganzen Markt; Beträge ab 100k USDT sind hervorgehoben.",
          ],
        },
        {
          heading: PATTERNS,
          items: [
            "Welle von Long-Liquidationen: fallender Kurs, Zwangsverkäufe beschleunigen ihn.",
            "Welle von Short-Liquidationen: steigender Kurs, Zwangskäufe beschleunigen ihn.",
            "Kaskade: eine Liquidation löst die nächste aus, oft endet sie abrupt.",
          ],
        },
        {
          heading: LIMITS,
          items: [
            "Gezeigt wird ein Referenzmarkt, nicht alle Börsen.",
            "Liquidationen sind bereits geschehen: sie erklären eine Bewegung im Nachhinein.",
            "Für sich allein sind sie kein Handelssignal.",
          ],
        },
      ],
    },
  ],
  [
    "footprint",
    {
      title: "Footprint Chart",
      intro:
        "Der Footprint zeigt in jeder Kerze, wie viel je Preisstufe am Ask gekauft und am Bid verkauft wurde. So siehst du, wer eine Bewegung getragen hat.",
      sections: [
        {
          heading: READING,
          items: [
            "Links steht das verkaufte, rechts das gekaufte Volumen der Preisstufe.",
            "Das Delta ist der Überschuss der Käufe über die Verkäufe.",
            "Preisstufen mit besonders viel Volumen sind stärker hinterlegt.",
          ],
        },
        {
          heading: PATTERNS,
          items: [
            "Ungleichgewicht: eine Seite handelt mindestens dreimal so viel; fett und umrandet.",
            "Mehrere Ungleichgewichte übereinander zeigen eine entschlossene Seite.",
            "Kommt der Kurs dorthin zurück, reagiert er oft an dieser Zone.",
            "Absorption: viel Volumen, aber der Kurs kommt nicht weiter.",
            "Auffallendes Volumen am Hoch oder Tief einer Kerze kann eine Bewegung beenden.",
          ],
        },
        {
          heading: LIMITS,
          items: [
            "Dasselbe Muster kann Fortsetzung oder Umkehr bedeuten, der Zusammenhang entscheidet.",
            "Gezählt werden nur die Geschäfte der verbundenen Quelle.",
            "Für sich allein ist der Footprint kein Handelssignal.",
          ],
        },
      ],
    },
  ],
  [
    "liquidityHeatmap",
    {
      title: "Liquiditäts-Heatmap",
      intro:
        "Die Heatmap zeigt den Verlauf des Orderbuchs: helle oder warme Zonen sind Preise, an denen viel Volumen wartet. Du siehst, welche Zonen bleiben und welche verschwinden.",
      sections: [
        {
          heading: READING,
          items: [
            "Waagrechte Bänder sind Preisstufen, an denen über längere Zeit Aufträge liegen.",
            "Je heller das Band, desto mehr Volumen wartet dort.",
            "Endet ein Band, wurden die Aufträge ausgeführt oder zurückgezogen.",
          ],
        },
        {
          heading: PATTERNS,
          items: [
            "Magnet: der Kurs läuft oft auf grosse Liquidität zu.",
            "Ein beständiges Band ist aussagekräftiger als eines, das nur kurz aufblitzt.",
            "Weicht die Liquidität vor dem Kurs zurück, fehlt der Widerstand.",
          ],
        },
        {
          heading: LIMITS,
          items: [
            "Aufträge können jederzeit zurückgezogen werden.",
            "Versteckte Mengen sind nicht sichtbar.",
            "Das volle Binance-Buch braucht einige Minuten, bis es auch weit entfernte Stufen kennt.",
            "Die Quelle Bitget zeigt nur die 50 Stufen, die dem Kurs am nächsten sind.",
            "Für sich allein ist die Heatmap kein Handelssignal.",
          ],
        },
      ],
    },
  ],
]);

const MAX_SECTIONS = 8;
const MAX_ITEMS = 10;

export function resolvePanelHelp(t: Lookup, helpId: string): PanelHelp {
  const base = `panelHelp.${helpId}`;
  const fallback = PANEL_HELP_FALLBACK.get(helpId);
  return {
    title: t(`${base}.title`, fallback?.title ?? helpId),
    intro: t(`${base}.intro`, fallback?.intro ?? ""),
    sections: readHelpSections(t, base, fallback?.sections ?? []),
  };
}

export function readHelpSections(t: Lookup, base: string, defaults: readonly PanelHelpSection[]): PanelHelpSection[] {
  const sections: PanelHelpSection[] = [];
  for (let section = 0; section < Math.max(MAX_SECTIONS, defaults.length); section += 1) {
    const known = defaults[section];
    const heading = t(`${base}.sections.${section}.heading`, known?.heading ?? "");
    if (!heading) break;
    const items: string[] = [];
    for (let item = 0; item < Math.max(MAX_ITEMS, known?.items.length ?? 0); item += 1) {
      const text = t(`${base}.sections.${section}.items.${item}`, known?.items[item] ?? "");
      if (!text) break;
      items.push(text);
    }
    if (items.length > 0) sections.push({ heading, items });
  }
  return sections;
}
