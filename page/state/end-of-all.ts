/** One function that ends what all of these do, in their order. */
export const endOfAll = (ends: readonly ((() => unknown) | undefined)[]) => (): void => {
  for (const end of ends) end?.();
};
