import { formatPrice } from "../../ui/format";

/** Rounds the price to seven digits, because an average price can have many more. */
export const formatUsdPrice = (price: number | null): string =>
  price !== null && price > 0 ? `$${formatPrice(Number(price.toPrecision(7)))}` : "—";
