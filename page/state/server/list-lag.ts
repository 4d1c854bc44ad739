/**
 * The longest time until the server's answers contain a change that the server has already confirmed or reported. This
 * applies to the user's own data at the server and to that of an exchange account.
 */
export const LIST_LAG_MS = 3000;
