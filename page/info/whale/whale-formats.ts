import { formatPrice } from "../../ui/format";

/** An average has more digits than anybody reads. */
export const formatUsdPrice = (price: number | null): string =>
  price !== null && price > 0 ? `$${formatPrice(Number(price.toPrecision(7)))}` : "—";
