/**
 * For requests whose answers may arrive in the wrong order. Call the returned function for each request: it returns a
 * function that tells whether this request is still the newest.
 */
export function latest(): () => () => boolean {
  let newest = 0;
  return () => {
    const own = ++newest;
    return () => own === newest;
  };
}
