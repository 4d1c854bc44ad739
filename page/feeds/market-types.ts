/** A Bitget market as charts and prices name it. */
export type BitgetMarket = "spot" | "usdt-futures";
