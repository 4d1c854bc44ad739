import type { Explanations } from "./explanation";

export const OSCILLATORS: Explanations = {
  rsi: {
    was: "Der RSI zeigt, ob zuletzt eher die Gewinne oder eher die Verluste der Kerzen überwogen.",
    berechnung:
      "Die mittleren Gewinne werden durch die mittleren Verluste der letzten 14 Kerzen geteilt (Glättung nach Wilder) und auf 0 bis 100 gebracht. Die gelbe Linie ist der Durchschnitt des RSI über 14 Kerzen.",
    lesen: [
      "Über 70 gilt er als 'überkauft', unter 30 als 'überverkauft'.",
      "Über 50 überwiegen die Käufer, unter 50 die Verkäufer.",
      "Divergenzen (in den Einstellungen zuschaltbar) deuten auf nachlassenden Schwung; sie erscheinen erst 5 Kerzen nach dem Wendepunkt, weil sie diese Bestätigung brauchen.",
    ],
    grenzen: "Im starken Trend kann er lange 'überkauft' oder 'überverkauft' bleiben, ohne dass der Preis dreht.",
  },
  stochastic: {
    was: "Der Stochastik zeigt, wo der Schlusskurs in der Spanne der letzten Kerzen liegt.",
    berechnung:
      "%K = (Schluss − tiefstes Tief) / (höchstes Hoch − tiefstes Tief) der letzten 14 Kerzen × 100, %D = Durchschnitt von %K über 3. Vorgaben 14, 1, 3 wie in Chart-Programmen üblich.",
    lesen: [
      "Über 80 gilt er als 'überkauft', unter 20 als 'überverkauft'.",
      "Kreuzt %K die %D in einer dieser Zonen, gilt das als Hinweis auf eine Wende.",
    ],
    grenzen: "Er reagiert sehr schnell und gibt in Trends viele Signale gegen die Richtung.",
  },
  williams_r: {
    was: "Williams %R zeigt, wie weit der Schlusskurs unter dem höchsten Hoch der letzten Kerzen liegt.",
    berechnung: "(höchstes Hoch − Schluss) / (höchstes Hoch − tiefstes Tief) der letzten 14 Kerzen × −100.",
    lesen: ["Werte über −20 gelten als 'überkauft', Werte unter −80 als 'überverkauft'."],
    grenzen: "Im Trend bleibt er lange in einer der Zonen, ohne dass eine Wende folgt.",
  },
  cci: {
    was: "Der CCI zeigt, wie ungewöhnlich weit der Preis von seinem Durchschnitt entfernt ist.",
    berechnung:
      "(typischer Preis − SMA 20) / (0.015 × mittlere Abweichung). Der typische Preis ist das Mittel aus Hoch, Tief und Schluss.",
    lesen: ["Über +100 gilt die Bewegung als ungewöhnlich stark nach oben, unter −100 nach unten."],
    grenzen: "Er hat keine feste Ober- oder Untergrenze, ein Extrem kann also noch extremer werden.",
  },
  adx: {
    was: "Der ADX zeigt, wie stark ein Trend ist, ganz gleich ob der Markt steigt oder fällt.",
    berechnung:
      "Aus den Bewegungen nach oben (+DM) und nach unten (−DM) und der ATR über 14 Kerzen entsteht ein Wert für die Einseitigkeit des Marktes, der anschliessend geglättet wird.",
    lesen: [
      "Unter etwa 20 gilt der Markt als trendlos, über etwa 25 als Markt mit Trend.",
      "Steigt die Linie, wird der Trend stärker, fällt sie, wird er schwächer.",
    ],
    grenzen: "Er nennt keine Richtung und reagiert spät, weil er mehrfach geglättet ist.",
  },
  di: {
    was: "Die beiden Linien zeigen, ob zuletzt die Bewegung nach oben oder die nach unten überwog.",
    berechnung: "Die gerichtete Bewegung nach oben (+DI) und nach unten (−DI) im Verhältnis zur ATR, über 14 Kerzen.",
    lesen: ["Liegt +DI über −DI, überwiegen die Käufer, sonst die Verkäufer; Kreuzungen gelten als Richtungswechsel."],
    grenzen: "Ohne Trend kreuzen sich die Linien oft; viele beachten sie deshalb nur zusammen mit dem ADX.",
  },
  macd: {
    was: "Der MACD zeigt, ob der Schwung des Preises zunimmt oder nachlässt, und in welche Richtung.",
    berechnung:
      "MACD (blau) = EMA 12 − EMA 26, Signal (orange) = EMA 9 des MACD, Balken = MACD − Signal. Die vier Farben der Balken (über oder unter null, steigend oder fallend) sind wie in Chart-Programmen üblich.",
    lesen: [
      "Kreuzt der MACD sein Signal nach oben, gilt das als positiv, nach unten als negativ.",
      "Über null überwiegt der Aufwärtstrend, unter null der Abwärtstrend.",
      "Werden die Balken kürzer, lässt der Schwung nach.",
    ],
    grenzen: "Er besteht aus Durchschnitten und kommt deshalb spät; seitwärts kreuzen sich die Linien ständig.",
  },
  momentum: {
    was: "Das Momentum zeigt, wie weit der Preis seit einer festen Zahl von Kerzen gelaufen ist.",
    berechnung: "Schlusskurs minus Schlusskurs vor N Kerzen (Standard 10).",
    lesen: ["Über null steigt der Preis, unter null fällt er; kommt die Linie zurück, lässt die Bewegung nach."],
    grenzen: "Ein Sprung vor N Kerzen verändert den Wert heute, auch wenn der Preis gerade stillsteht.",
  },
  ttm_squeeze: {
    was: "TTM Squeeze zeigt ruhige Phasen vor möglichen Ausbrüchen und den Schwung in eine Richtung.",
    berechnung:
      "Ein roter Punkt auf der Nulllinie heisst: Die Bollinger-Bänder liegen im Keltner-Kanal ('Squeeze' an). Grün heisst aus. Die Balken zeigen das geglättete Momentum in vier Farben.",
    lesen: [
      "Wechseln die Punkte von Rot zu Grün, endet die ruhige Phase und oft beginnt eine Bewegung.",
      "Balken über null sprechen für eine Bewegung nach oben, unter null nach unten.",
    ],
    grenzen: "Nicht auf jeden 'Squeeze' folgt eine grosse Bewegung, und die erste Richtung kann täuschen.",
  },
  wellenanker: {
    was: "Der Wellenanker zeigt in Wellen, wann der Preis weit von seinem Durchschnitt entfernt ist.",
    berechnung:
      "Der Abstand des typischen Preises von seinem Durchschnitt wird auf die übliche Schwankung bezogen und geglättet (Längen 10, 21, 4). Linien liegen bei ±60 und ±53.",
    lesen: [
      "Über +60 gilt der Preis als 'überdehnt' nach oben, unter −60 nach unten.",
      "Kreuzt die Welle ihr Signal in diesen Zonen, gilt das als Hinweis auf eine Wende.",
      "Divergenzlinien zeigen, dass der Preis ein neues Hoch oder Tief macht, die Welle aber nicht mehr.",
    ],
    grenzen: "In starken Trends bleibt die Welle lange in der Zone, und Divergenzen können sich wiederholen.",
  },
};
