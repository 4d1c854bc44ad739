import type { Explanations } from "./explanation";

export const TREND: Explanations = {
  bb: {
    was: "Die Bollinger-Bänder zeigen, wie weit der Preis für seine Verhältnisse vom Mittel entfernt ist.",
    berechnung:
      "Die Mittellinie ist der einfache Durchschnitt (SMA) der letzten 20 Kerzen. Die Bänder liegen 2 Standardabweichungen derselben 20 Preise darüber und darunter.",
    lesen: [
      "Enge Bänder ('Squeeze') zeigen eine ruhige Phase, auf die oft eine stärkere Bewegung folgt.",
      "Berührt der Preis ein Band, ist er im Vergleich zu zuletzt weit gelaufen; ein Signal für sich ist das nicht.",
      "Im starken Trend kann der Preis lange am äusseren Band entlanglaufen.",
    ],
    grenzen: "Die Bänder sagen nichts über die Richtung, und ein Ausbruch daraus kann sofort wieder scheitern.",
  },
  bbw: {
    was: "Die Bandbreite zeigt als eine Linie, wie weit die Bollinger-Bänder gerade auseinanderliegen.",
    berechnung: "(oberes Band − unteres Band) / Mittellinie der Bollinger-Bänder.",
    lesen: [
      "Sehr tiefe Werte zeigen einen 'Squeeze': Der Markt ist ruhig, eine grössere Bewegung wird wahrscheinlicher.",
    ],
    grenzen: "Sie zeigt nur die Schwankung, nicht die Richtung, und eine ruhige Phase kann lange dauern.",
  },
  donchian: {
    was: "Der Donchian-Kanal zeigt die Spanne, in der sich der Preis zuletzt bewegt hat.",
    berechnung:
      "Die obere Linie ist das höchste Hoch, die untere das tiefste Tief der letzten N Kerzen (Standard 20). Die Mittellinie liegt genau dazwischen.",
    lesen: [
      "Ein neues Hoch oder Tief des Kanals gilt als Ausbruch in diese Richtung.",
      "Die Gegenseite oder die Mittellinie wird oft als nachgezogene Marke für den Stop benutzt.",
    ],
    grenzen:
      "Ohne Trend folgen auf viele Ausbrüche keine Bewegungen, und ein einzelner Ausreisser prägt den Kanal lange.",
  },
  keltner: {
    was: "Der Keltner-Kanal legt um einen Durchschnitt ein Band, das der üblichen Schwankung folgt.",
    berechnung:
      "Die Mittellinie ist ein EMA über 20 Kerzen. Die Bänder liegen 2 × ATR (10 Kerzen) darüber und darunter.",
    lesen: [
      "Schlusskurse ausserhalb des Kanals zeigen eine ungewöhnlich starke Bewegung.",
      "Im Trend wird die Mittellinie oft als Zone für Rücksetzer beobachtet.",
    ],
    grenzen: "Ein Kurs ausserhalb des Kanals kann den Beginn eines Trends oder sein Ende bedeuten.",
  },
  ichimoku: {
    was: "Ichimoku zeigt Trend, Schwung sowie mögliche Unterstützung und Widerstand in einem Bild.",
    berechnung:
      "Tenkan (blau) und Kijun (rot): Mitte der Spanne von 9 und 26 Kerzen. Wolke: Linie A = Mitte beider, Linie B = Mitte der letzten 52 Kerzen, beide 25 Kerzen nach vorn verschoben. Chikou (grün): Schlusskurs, 25 Kerzen zurück.",
    lesen: [
      "Preis über der Wolke gilt als Aufwärtstrend, darunter als Abwärtstrend, in der Wolke als unentschieden.",
      "Kreuzt Tenkan die Kijun nach oben oder unten, gilt das als Signal in diese Richtung.",
      "Die Ränder der Wolke dienen als Unterstützung oder Widerstand, eine dicke Wolke als stärkere.",
      "Liegt Chikou über den damaligen Kursen, bestätigt das einen Aufwärtstrend, darunter einen Abwärtstrend.",
    ],
    grenzen: "Das Bild ist dicht, reagiert langsam und hilft in Seitwärtsphasen wenig.",
  },
  psar: {
    was: "Der Parabolic SAR setzt Punkte, die dem Trend folgen und wie ein nachgezogener Stop wirken.",
    berechnung:
      "Die Punkte beginnen mit dem Faktor 0.02 und folgen dem Preis mit jedem neuen Extrem schneller (Schritt 0.02, höchstens 0.2). Berührt der Preis sie, wechseln sie die Seite. Vorgaben wie in Chart-Programmen üblich.",
    lesen: [
      "Punkte unter dem Preis stehen für einen Aufwärtstrend, Punkte darüber für einen Abwärtstrend.",
      "Wechseln die Punkte die Seite, gilt der bisherige Trend als beendet.",
      "Viele ziehen ihren Stop von Punkt zu Punkt nach.",
    ],
    grenzen: "In Seitwärtsphasen wechseln die Punkte ständig die Seite und liefern Fehlsignale.",
  },
  supertrend: {
    was: "SuperTrend zeigt mit einer farbigen Linie, ob der Markt eher steigt oder eher fällt.",
    berechnung:
      "Die Linie liegt 3 × ATR (10 Kerzen) neben der Mitte der Kerze. Sie wird nur in Richtung des Trends nachgezogen und springt auf die andere Seite, wenn der Preis sie bricht. Vorgaben wie in Chart-Programmen üblich.",
    lesen: [
      "Grün unter dem Preis steht für einen Aufwärtstrend, rot darüber für einen Abwärtstrend.",
      "Die Linie wird oft als nachgezogener Stop benutzt.",
    ],
    grenzen: "Ohne klaren Trend springt die Linie oft hin und her, und jeder Wechsel kommt spät.",
  },
  pivots: {
    was: "Pivot-Punkte zeigen Preise, die viele Händler aus der vorigen Periode als Marken ableiten.",
    berechnung:
      "P = (Hoch + Tief + Schluss) / 3 der Vorperiode, R1 bis R3 darüber, S1 bis S3 darunter, M-Linien in der Mitte dazwischen. Auto: bis 15-Minuten-Kerzen je Tag, sonst je Woche, bei Tageskerzen je Monat, darüber je Jahr, wie in Charts üblich.",
    lesen: [
      "Preis über P gilt als eher stark, Preis darunter als eher schwach.",
      "R-Linien werden als mögliche Widerstände beobachtet, S-Linien als mögliche Unterstützungen.",
      "Wird eine Linie klar gebrochen, gilt die nächste als mögliches Ziel.",
    ],
    grenzen: "Die Linien wirken vor allem, weil viele sie beachten; starke Nachrichten laufen einfach hindurch.",
  },
  eroeffnung: {
    was: "Diese Linien zeigen, zu welchem Preis der Tag, die Woche und der Monat begonnen haben.",
    berechnung: "Der Eröffnungspreis der ersten Kerze des Tages, der Woche oder des Monats, gerechnet in UTC.",
    lesen: [
      "Preis über der Eröffnung heisst, dass die Periode bisher im Plus liegt, darunter im Minus.",
      "Kehrt der Preis zur Eröffnung zurück, wird dort oft eine Reaktion beobachtet.",
    ],
    grenzen: "Der Beginn in UTC kann vom Handelsbeginn deines Brokers oder deiner Börse abweichen.",
  },
};
