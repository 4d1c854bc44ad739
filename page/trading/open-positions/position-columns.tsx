import type { Ref } from "react";
import { priceDigits } from "../../state/accounts/symbols/price-digits";
import { finiteOrNull, positiveOrNull } from "../../state/numbers";
import type { CryptoPosition } from "../../state/server/crypto-types";
import type { Lookup } from "../../texts";
import { type Column, Cut, classes, formatProfit, gainClass, type Room, symbolWidth, textSizeIn } from "../../ui";
import { formatCryptoPrice, formatCryptoSize, formatFee, netRealizedPnl } from "../crypto/figures";
import type { Share } from "./CloseQuestion";
import { PositionButtons } from "./PositionButtons";
import styles from "./Section.module.css";

/**
 * The columns that are hidden first when the panel is narrow, in this order. Even the size can be hidden, because the
 * user sees it again in the question before a position is closed.
 */
export const HIDDEN_FIRST = [
  "kontoFunding",
  "kontoGebuehren",
  "kontoRealisiert",
  "kontoNetto",
  "spTp",
  "spSl",
  "spEinstieg",
  "spMark",
  "spLiq",
  "spMenge",
  "spUnreal",
];
const TINY_WIDTH = 400;

interface ColumnOptions {
  t: Lookup;
  exchange: string;
  room: Room;
  /** The number of letters of the longest symbol. */
  longest: number;
  /** Measures the buttons of a row (see `useButtonsWidth`). */
  buttons: Ref<HTMLSpanElement>;
  buttonsWidth: number;
  onAsk: (position: CryptoPosition, share: Share) => void;
}

export function positionColumns(options: ColumnOptions): Column<CryptoPosition>[] {
  const { t, exchange, room, longest, buttons, buttonsWidth, onAsk } = options;
  const text = textSizeIn(room);
  const isTiny = room.width < TINY_WIDTH;
  const column = (id: string, width: number, cell: Column<CryptoPosition>["cell"]): Column<CryptoPosition> => ({
    id,
    header: t(`positions.${id}`),
    align: "right",
    width: width * text,
    cell,
  });
  const price = (id: string, field: "openPriceAvg" | "markPrice" | "stopLoss" | "takeProfit") =>
    column(id, 78, (position) => priceText(position, position[field]));
  const result = (id: string, width: number, of: (position: CryptoPosition) => unknown) =>
    column(id, width, (position) => <Result value={finiteOrNull(of(position))} />);
  return [
    {
      ...column("spSymbol", isTiny ? 70 : Math.max(78, symbolWidth(longest)), ({ symbol }) => (
        <Cut>
          <b>{symbol}</b>
        </Cut>
      )),
      align: "left",
    },
    { ...column("spSeite", isTiny ? 66 : 76, (position) => <Side {...position} />), align: "left" },
    column("spMenge", 62, ({ size }) => formatCryptoSize(size)),
    price("spEinstieg", "openPriceAvg"),
    price("spMark", "markPrice"),
    { ...result("spUnreal", isTiny ? 68 : 78, ({ unrealizedPL }) => unrealizedPL), title: t("positions.spUnrealHint") },
    result("kontoRealisiert", 70, ({ achievedProfits }) => achievedProfits),
    column("kontoGebuehren", 68, ({ deductedFee }) => <Result value={finiteOrNull(deductedFee)} isFee />),
    result("kontoFunding", 62, ({ totalFee }) => totalFee),
    result("kontoNetto", 66, netRealizedPnl),
    price("spSl", "stopLoss"),
    price("spTp", "takeProfit"),
    {
      ...column("spLiq", 98, (position) => {
        const price = positiveOrNull(position.liquidationPrice);
        return price && `${t("positions.kryptoLiqKurz")} ${priceText(position, price)}`;
      }),
      title: t("positions.kryptoLiq"),
    },
    {
      id: "actions",
      header: t("positions.spAktionen"),
      align: "right",
      width: buttonsWidth,
      fixed: true,
      cell: (position) => (
        <PositionButtons
          ref={buttons}
          exchange={exchange}
          position={position}
          isTiny={isTiny}
          onAsk={(share) => onAsk(position, share)}
        />
      ),
    },
  ];
}

const priceText = ({ symbol }: CryptoPosition, price: number | undefined) =>
  formatCryptoPrice(price, priceDigits(symbol, null, price));

const Side = ({ holdSide, leverage }: CryptoPosition) => (
  <span className={classes(styles.side, gainClass(holdSide === "long"))}>
    {holdSide.toUpperCase()} {leverage > 0 && `${leverage}x`}
  </span>
);

/** Shows a profit or a loss. A fee is a loss, although its value is positive. */
function Result({ value, isFee = false }: { value: number | null; isFee?: boolean }) {
  const gain = isFee ? -(value ?? 0) : (value ?? 0);
  return (
    <span className={gain === 0 ? undefined : gainClass(gain > 0)}>
      {isFee ? formatFee(value) : formatProfit(value)}
    </span>
  );
}
