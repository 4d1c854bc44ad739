/**
 * Makes a text from the whale service safe to read. Characters that are invisible, that cover other characters or that
 * change the reading direction are replaced by escapes such as "\u202e".
 */
export const visible = (text: string): string =>
  text.replace(/[\p{C}\p{M}\p{Zl}\p{Zp}\u115f\u1160\u3164\uffa0]/gu, (sign) =>
    Array.from({ length: sign.length }, (_, at) => `\\u${sign.charCodeAt(at).toString(16).padStart(4, "0")}`).join(""),
  );
