/** What the stack of files shows, and why it is another part than before. */
export interface VisibleWindow {
  paths: readonly string[]
  /** `rested`: the person stopped scrolling. `landed`: the view jumped. `aimed`: it is about to. */
  reason: 'rested' | 'moved' | 'landed' | 'aimed'
  /** 1 goes down. */
  direction: 1 | -1 | 0
}

export interface WindowInput {
  /** The files below each other. */
  order: readonly string[]
  indexOf: ReadonlyMap<string, number>
  /** Undefined until the stack was drawn. */
  window: Pick<VisibleWindow, 'paths'> | undefined
  /** Only what lies ahead is read, and both sides of a view that doesn't move. */
  ahead: 1 | -1 | 0
  /** Files that something else needs, such as an unsaved edit. */
  pinned: readonly string[]
}

const leastMargin = 8
const initialFiles = 12

/** Chooses the files whose lines are to be read: a few around what is seen, of however many there are. */
export function readsOfWindow({ order, indexOf, window, ahead, pinned }: WindowInput): Set<string> {
  const reads = new Set<string>()
  const places = window?.paths.flatMap((path) => indexOf.get(path) ?? []) ?? []
  if (places.length > 0) {
    const [first, last] = [Math.min(...places), Math.max(...places)]
    const margin = Math.max(leastMargin, last - first + 1)
    const from = Math.max(0, first - (ahead === 1 ? 0 : margin))
    for (const path of order.slice(from, last + (ahead === -1 ? 0 : margin) + 1)) reads.add(path)
  } else if (!window || window.paths.length > 0) {
    for (const path of order.slice(0, initialFiles)) reads.add(path)
  }
  for (const path of pinned) if (indexOf.has(path)) reads.add(path)
  return reads
}

export const aheadOf = ({ reason, direction }: Pick<VisibleWindow, 'reason' | 'direction'>): 1 | -1 | 0 =>
  reason === 'landed' || reason === 'aimed' ? direction : 0

/** The reads only grow while one list is scrolled, so that nothing is read twice on the way; they shrink when it rests. */
export function nextReads(
  inForce: ReadonlySet<string>,
  computed: ReadonlySet<string>,
  { isRested, isNewList }: { isRested: boolean; isNewList: boolean },
): ReadonlySet<string> {
  if (isRested || isNewList) return isSameSet(inForce, computed) ? inForce : computed
  return computed.isSubsetOf(inForce) ? inForce : inForce.union(computed)
}

const isSameSet = (one: ReadonlySet<string>, other: ReadonlySet<string>) =>
  one.size === other.size && one.isSubsetOf(other)
