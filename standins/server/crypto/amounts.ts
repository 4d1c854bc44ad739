/** Removes the tiny errors that sums of decimal numbers have. */
export const tidy = (amount: number) => rounded(amount, 10);

export const cents = (amount: number) => rounded(amount, 2);

export const rounded = (value: number, digits: number) => Number(value.toFixed(digits));
