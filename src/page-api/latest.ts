/**
 * For questions whose answers may overtake each other. Each call is a new question; what it gives back tells whether it is
 * still the newest.
 */
export function latest(): () => () => boolean {
  let newest = 0;
  return () => {
    const own = ++newest;
    return () => own === newest;
  };
}
