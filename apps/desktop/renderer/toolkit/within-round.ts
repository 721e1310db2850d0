/** How far two places of something that repeats are apart, where one of both may have turned back already. */
export const withinRound = (distance: number, { start, end }: { readonly start: number; readonly end: number }): number =>
  distance - (end - start) * Math.round(distance / (end - start))
