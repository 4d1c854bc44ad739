/**
 * A text of the service as it is, with nothing hidden: signs that can't be seen, lie over others or turn the order of what is
 * read around stand there as JSON may write them too.
 */
export const visible = (text: string): string =>
  text.replace(/[\p{C}\p{M}\p{Zl}\p{Zp}\u115f\u1160\u3164\uffa0]/gu, (sign) =>
    Array.from({ length: sign.length }, (_, at) => `\\u${sign.charCodeAt(at).toString(16).padStart(4, "0")}`).join(""),
  );
