export interface AnchoringFacts {
  /** The person moves through the list by keyboard, so their row is never lost. */
  leased: boolean
  moved: boolean
  wasInView: boolean
  /** The row is still in the list that asks. */
  sameRun: boolean
  /** The list would have to be scrolled past one of its ends. */
  clamps: boolean
}

/** `anchor`: the list scrolls so that the row stays where it is on the screen. `reveal`: as little as shows the row. */
export function decideAnchoring({ leased, moved, wasInView, sameRun, clamps }: AnchoringFacts) {
  // A row that was answered by mouse goes to another group. The list stays, for whoever is about to press the next one.
  if (!moved || !leased) return null
  return wasInView && sameRun && !clamps ? 'anchor' : 'reveal'
}

/** Less than this is no move: browsers round. */
export const leastMovePx = 0.5
