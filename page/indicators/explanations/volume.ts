import type { Explanations } from "./explanation";

export const VOLATILITY_AND_VOLUME: Explanations = {
  atr: {
    was: "Die ATR zeigt, wie stark sich der Preis je Kerze im Durchschnitt bewegt, ohne Richtung.",
    berechnung:
      "True Range ist der grösste Wert aus Hoch − Tief, |Hoch − voriger Schluss| und |Tief − voriger Schluss|. Die ATR ist ihr Wilder-Durchschnitt über 14 Kerzen, wie in Chart-Programmen üblich.",
    lesen: [
      "Steigt die ATR, schwankt der Markt stärker, fällt sie, wird er ruhiger.",
      "Viele bemessen damit den Abstand ihres Stops, etwa 1.5 bis 3 × ATR.",
    ],
    grenzen: "Sie sagt nichts darüber, wohin der Preis läuft, und sieht einen Sprung erst, wenn er da ist.",
  },
  vwap: {
    was: "Der VWAP zeigt den Durchschnittspreis, zu dem seit dem Anker tatsächlich gehandelt wurde.",
    berechnung:
      "Summe aus typischem Preis × Volumen, geteilt durch die Summe des Volumens ab dem Anker: neu je Tag, Woche oder Monat, ab dem Allzeithoch oder Allzeittief, selbst im Chart gesetzt, oder über alle geladenen Kerzen.",
    lesen: [
      "Preis über dem VWAP heisst: Die Käufer seit dem Anker liegen im Schnitt im Gewinn, darunter im Verlust.",
      "Die Linie wird oft als Unterstützung oder Widerstand beobachtet.",
      "Grosse Händler messen daran, ob sie günstiger oder teurer als der Durchschnitt gehandelt haben.",
    ],
    grenzen: "Er hängt ganz vom Anker ab, und bei Devisen und CFDs ist das Volumen nur das des Brokers.",
  },
  vwap_bands: {
    was: "Die Bänder zeigen, wie weit der Preis vom VWAP entfernt ist, gemessen an der Schwankung.",
    berechnung:
      "Die Mitte ist der VWAP. Die Bänder liegen 1 mit dem Volumen gewichtete Standardabweichung seit dem Anker darüber und darunter. Band 2 und 3 sind zuschaltbar.",
    lesen: [
      "Am äusseren Band ist der Preis weit vom Durchschnitt entfernt, eine Rückkehr zur Mitte wird oft beobachtet.",
      "Läuft der Preis am Band entlang, zeigt das einen starken Trend.",
    ],
    grenzen: "Kurz nach dem Anker sind die Bänder sehr eng und sagen noch wenig aus.",
  },
  obv: {
    was: "Das OBV zeigt, ob mehr Volumen auf steigende oder auf fallende Kerzen entfallen ist.",
    berechnung:
      "Schliesst die Kerze höher als die vorige, wird ihr Volumen dazugezählt, schliesst sie tiefer, abgezogen. Die Linie ist die laufende Summe.",
    lesen: ["Steigt das OBV mit dem Preis, stützt das Volumen den Trend; läuft es dagegen, gilt das als Warnung."],
    grenzen: "Die Höhe der Linie sagt nichts, nur ihr Verlauf, und eine einzige grosse Kerze kann sie prägen.",
  },
  mfi: {
    was: "Der MFI zeigt wie der RSI, wer überwiegt, berücksichtigt dabei aber auch das Volumen.",
    berechnung:
      "Der Geldfluss (typischer Preis × Volumen) steigender Kerzen wird dem Geldfluss fallender Kerzen gegenübergestellt, über 14 Kerzen und auf 0 bis 100 gebracht.",
    lesen: ["Über 80 gilt er als 'überkauft', unter 20 als 'überverkauft'."],
    grenzen: "Ohne verlässliches Volumen ist er wenig wert, und im Trend bleibt er lange in einer Zone.",
  },
  cmf: {
    was: "Der CMF zeigt, ob das Volumen eher bei Schlusskursen nahe am Hoch oder nahe am Tief lag.",
    berechnung:
      "Die Lage des Schlusskurses in der Kerze wird mit dem Volumen multipliziert, über 20 Kerzen summiert und durch das Volumen dieser Kerzen geteilt.",
    lesen: ["Über null gilt als Kaufdruck, unter null als Verkaufsdruck, und je weiter weg, desto deutlicher."],
    grenzen: "Kurslücken zwischen den Kerzen sieht er nicht, und um null herum ist er ohne Aussage.",
  },
  wellenankerVolumen: {
    was: "Diese Welle zeigt, wann der Druck der Käufer oder der Verkäufer ungewöhnlich gross ist.",
    berechnung:
      "Dieselbe Formel wie beim Wellenanker, aber auf dem aufsummierten Volumen der Käufer minus dem der Verkäufer (von Binance, sonst eine Näherung aus der Form der Kerze).",
    lesen: ["Über +60 gilt der Kaufdruck als 'überdehnt', unter −60 der Verkaufsdruck."],
    grenzen: "Die Näherung ist grob, und Binance zeigt nur einen Teil des ganzen Marktes.",
  },
};
