/**
 * Finds outdated answers, because answers may arrive in another order than their requests were sent. Call the returned
 * function for each request. It returns a function that returns true as long as no newer request was sent.
 */
export function latest(): () => () => boolean {
  let newest = 0;
  return () => {
    const own = ++newest;
    return () => own === newest;
  };
}
