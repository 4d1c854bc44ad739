/** Returns one function that calls all the given functions in order. */
export const endOfAll = (ends: readonly ((() => unknown) | undefined)[]) => (): void => {
  for (const end of ends) end?.();
};
