/** The names of Bitget's markets that charts and price streams use. */
export type BitgetMarket = "spot" | "usdt-futures";
