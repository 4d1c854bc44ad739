import type { Explanations } from "./explanation";

export const AVERAGES: Explanations = {
  sma: {
    was: "Der einfache gleitende Durchschnitt zeigt den mittleren Schlusskurs der letzten Kerzen.",
    berechnung:
      "Die Schlusskurse der letzten N Kerzen (Standard 20) werden zusammengezählt und durch N geteilt. Jede Kerze zählt gleich viel.",
    lesen: [
      "Liegt der Preis über der Linie, gilt das Umfeld als eher steigend, darunter als eher fallend.",
      "Die Steigung der Linie zeigt, wie stark der Trend gerade ist.",
      "Kreuzt ein kurzer Durchschnitt einen langen, deuten das viele als möglichen Trendwechsel.",
      "Viel beachtete Längen wie 50 oder 200 wirken oft als Unterstützung oder Widerstand.",
    ],
    grenzen: "Er läuft dem Preis hinterher und gibt in Seitwärtsphasen viele Fehlsignale.",
  },
  ema: {
    was: "Der exponentielle Durchschnitt glättet den Preis und gewichtet die neuesten Kerzen stärker.",
    berechnung:
      "Der neue Preis zählt mit dem Gewicht 2 / (N + 1), der Rest kommt vom vorigen Wert der Linie. Der erste Wert ist der Mittelwert der ersten N Preise (Standard 20).",
    lesen: [
      "Preis über der Linie spricht für einen Aufwärtstrend, Preis darunter für einen Abwärtstrend.",
      "Im Trend wird die Linie oft als Zone für Rücksetzer beobachtet.",
      "Das Kreuzen einer schnellen und einer langsamen EMA gilt als Hinweis auf einen Richtungswechsel.",
    ],
    grenzen: "Er reagiert schneller als der einfache Durchschnitt, damit aber auch öfter auf blosses Rauschen.",
  },
  wma: {
    was: "Der gewichtete Durchschnitt glättet den Preis, wobei neuere Kerzen linear mehr zählen.",
    berechnung:
      "Der neueste der letzten N Preise (Standard 20) bekommt das Gewicht N, der älteste das Gewicht 1. Die Summe wird durch die Summe der Gewichte geteilt.",
    lesen: ["Gelesen wird er wie andere Durchschnitte: über Lage und Steigung der Linie zum Preis."],
    grenzen: "Auch er folgt dem Preis nur nach und schwankt ohne klaren Trend hin und her.",
  },
  hma: {
    was: "Der Hull-Durchschnitt will glatt sein und dem Preis trotzdem fast ohne Verzögerung folgen.",
    berechnung:
      "Vom doppelten WMA der halben Länge wird der WMA der ganzen Länge (Standard 20) abgezogen. Das Ergebnis glättet ein weiterer WMA über die Wurzel der Länge.",
    lesen: ["Dreht die Linie nach oben oder unten, gilt das als früher Hinweis auf eine neue Richtung."],
    grenzen: "Er kann bei scharfen Wenden über den Preis hinausschiessen und dreht in ruhigen Phasen oft.",
  },
  dema: {
    was: "Der doppelte EMA folgt dem Preis enger als ein gewöhnlicher EMA derselben Länge.",
    berechnung:
      "Zweimal der EMA minus der EMA dieses EMA, beide mit derselben Länge (Standard 20). So fällt ein Teil der Verzögerung weg.",
    lesen: ["Er wird wie ein EMA gelesen, zeigt Richtungswechsel aber meist einige Kerzen früher."],
    grenzen: "Weniger Verzögerung heisst auch weniger Glättung, und damit mehr Fehlsignale.",
  },
  tema: {
    was: "Der dreifache EMA verringert die Verzögerung des Durchschnitts noch weiter als der doppelte.",
    berechnung: "3 × EMA − 3 × EMA(EMA) + EMA(EMA(EMA)), alle mit derselben Länge (Standard 20).",
    lesen: ["Er dient vor allem dazu, kurze Trends und ihre Wenden früh zu erkennen."],
    grenzen: "Er folgt auch kleinen Ausschlägen und ist in Seitwärtsphasen sehr unruhig.",
  },
};
