import type { PriceLine } from "../../../chart/price-line";
import type { CryptoEntriesAnswer, Einstieg, EntriesOfSide } from "../../../state/server/crypto-types";
import type { Lookup } from "../../../texts";
import { formatTimeOfDay } from "../../../texts/times";
import { formatMoney, formatPrice, formatProfit, formatSize, plainNumber } from "../../../ui";
import { tranchePnl } from "../../crypto/entries/tranche-figures";
import { profitLoss } from "../../crypto/order-rules";
import type { TranchenView } from "../../crypto/tranchen-view-store";

/** One entry of a position (a purchase or sale that opened or enlarged it), as the lines and the list show it. */
export interface EntryLevel {
  id: string;
  seite: "long" | "short";
  menge: number;
  price: number;
  label: string;
  wert?: { text: string; positiv: boolean };
  title: string;
}

export interface TranchesInput {
  /** The current price, or 0 if there is none. */
  current: number;
  digits: number;
  quantityPrecision: number | undefined;
  /** The fee rate for closing this part of the position. 0.0006 means 0.06 %. */
  feeRate: number | null | undefined;
  view: TranchenView;
  /** The time in ms at which today began. See `useToday`. */
  today: number;
  t: Lookup;
}

export const tranchesOf = ({ seiten }: CryptoEntriesAnswer, input: TranchesInput): EntryLevel[] =>
  seiten.flatMap(({ seite, einstiege }) => einstiege.map((entry) => trancheOf(seite, entry, input)));

function trancheOf(seite: "long" | "short", entry: Einstieg, input: TranchesInput): EntryLevel {
  const { id, preis, menge, zeitMs, gebuehr } = entry;
  const { current, digits, feeRate, view, today, t } = input;
  const quantity = formatSize(menge, input.quantityPrecision ?? 4);
  const net = tranchePnl({ seite, kurs: current, preis, menge, gebuehrEin: gebuehr, satz: feeRate });
  const result = net?.netto ?? profitLoss(current, preis, menge, seite);
  const explained = net
    ? t("tranchen.nettoTitel", {
        brutto: formatProfit(net.brutto),
        netto: formatProfit(net.netto),
        ein: formatMoney(net.gebuehrEin),
        aus: formatMoney(net.gebuehrAus),
        satz: plainNumber(Number(((feeRate ?? 0) * 100).toFixed(4))),
        geschaetzt: net.gebuehrEinGeschaetzt ? t("tranchen.geschaetzt") : "",
      })
    : t("tranchen.bruttoTitel");
  const label = [
    !view.liste && formatTimeOfDay(zeitMs, today),
    t(`trade.sltp.${seite}`),
    view.groesse && quantity,
    !view.liste && `@ ${formatPrice(preis, digits)}`,
  ];
  return {
    id,
    seite,
    menge,
    price: preis,
    label: label.filter(Boolean).join(" "),
    ...(result !== null && { wert: { text: formatProfit(result), positiv: result >= 0 } }),
    title: `${t("tranchen.linieTitel", { menge: quantity })}\n${explained}`,
  };
}

export const trancheLines = (tranches: readonly EntryLevel[], onClose: (id: string) => void): PriceLine[] =>
  tranches.map(({ id, price, label, wert, title }) => ({
    id: `tranche-${id}`,
    price,
    kind: "tranche",
    source: "info",
    draggable: false,
    label,
    exactLabel: true,
    ...(wert && { wert }),
    titleText: title,
    onRemove: () => onClose(id),
    confirmRemove: true,
  }));

/** Returns the part of each position for which no entry is known. */
export const gapsOf = ({ seiten }: CryptoEntriesAnswer) =>
  seiten
    .filter(({ unerklaert }) => unerklaert > 0)
    .map(({ seite, unerklaert, historieVollstaendig }: EntriesOfSide) => ({
      seite,
      menge: unerklaert,
      vollstaendig: historieVollstaendig,
    }));
