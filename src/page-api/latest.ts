/**
 * Helps to ignore outdated answers, because answers may arrive in another order than their requests were sent. Call
 * `const begin = latest()` once, and `const isNewest = begin()` before each request. When the answer arrives,
 * `isNewest()` returns false if a newer request has been sent.
 */
export function latest(): () => () => boolean {
  let newest = 0;
  return () => {
    const own = ++newest;
    return () => own === newest;
  };
}
