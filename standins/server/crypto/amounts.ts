/** Removes the tiny errors that sums of decimal numbers have. */
export const tidy = (amount: number) => rounded(amount, 10);

export const cents = (amount: number) => rounded(amount, 2);

export const rounded = (value: number, digits: number) => Number(value.toFixed(digits));

/** Returns the data with all numbers as strings, because the server may send amounts in either form. */
export const withStrings = (data: object): unknown =>
  JSON.parse(JSON.stringify(data, (_, value) => (typeof value === "number" ? String(value) : value)));
