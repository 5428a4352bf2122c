/*
 * Holds a search as plain values and computes the next state from the last: which match becomes
 * current after a new result, where a step leads, and which number to show. applySearch merges a
 * fresh result into the state before it; stepFind walks matches and items without text as one ring
 * of stops. Both compare places by the item's place in the view, then the unit, then the column. A
 * step onto an item without text leaves a heading, which a later applySearch turns into a match
 * once the text has come.
 */
import type { CodePosition, DocumentReference } from '../code-documents.ts'
import type { FindCorpus } from './find-corpus.ts'
import type { SearchResult, TextMatch } from './find-matches.ts'

/** An item whose text isn't there, though it is known to have matches. */
export interface UnheldItem {
  itemId: string
  count: number
}

export interface FindState {
  corpus: FindCorpus
  matches: readonly TextMatch[]
  capped: boolean
  /** -1 for none. */
  current: number
  /** In the order of the view. */
  unheld: readonly UnheldItem[]
  /** Find rests on an item whose text isn't there yet. */
  heading?: { itemId: string; edge: 'first' | 'last' }
}

export const emptyCorpus: FindCorpus = { units: [], firstUnits: new Map(), places: new Map() }
export const noFind: FindState = { corpus: emptyCorpus, matches: [], capped: false, current: -1, unheld: [] }

export interface CodePlace {
  doc: DocumentReference
  position: CodePosition
}

/** A place in the order of the view. */
type Order = readonly [place: number, unit: number, column: number]

const compareOrders = (one: Order, other: Order) => one[0] - other[0] || one[1] - other[1] || one[2] - other[2]

export const itemIdOfMatch = ({ corpus }: Pick<FindState, 'corpus'>, { unit }: TextMatch): string =>
  corpus.units[unit]!.doc.itemId

const orderOfMatch = (state: Pick<FindState, 'corpus'>, match: TextMatch): Order => [
  state.corpus.places.get(itemIdOfMatch(state, match))!,
  match.unit,
  match.start,
]

function orderOfPlace({ units, firstUnits, places }: FindCorpus, { doc, position }: CodePlace): Order {
  const place = places.get(doc.itemId) ?? -1
  let unit = firstUnits.get(doc.itemId) ?? 0
  for (; units[unit]?.doc.itemId === doc.itemId; unit++) {
    const { doc: own, line } = units[unit]!
    if (own.side !== doc.side || line < position.line) continue
    return [place, unit, line === position.line ? position.column : 0]
  }
  return [place, unit, 0]
}

const placeOfMatch = ({ corpus }: FindState, { unit, start }: TextMatch): CodePlace => {
  const { doc, line } = corpus.units[unit]!
  return { doc, position: { line, column: start } }
}

interface NewSearch {
  corpus: FindCorpus
  result: SearchResult
  unheld: readonly UnheldItem[]
  /** Where to begin; without one, the current match keeps its place. */
  from?: CodePlace | undefined
}

export function applySearch(before: FindState, { corpus, result, unheld, from }: NewSearch): FindState {
  const { matches, capped } = result
  const next: FindState = {
    corpus,
    matches,
    capped,
    current: -1,
    unheld: unheld
      .filter(({ itemId }) => corpus.places.has(itemId))
      .toSorted((one, other) => corpus.places.get(one.itemId)! - corpus.places.get(other.itemId)!),
  }
  const { heading } = before
  if (heading && !from) {
    const firstUnit = corpus.units[corpus.firstUnits.get(heading.itemId) ?? -1]
    // Its text may be on the way: then it is neither among the items without text nor among the lines.
    const isTextMissing = corpus.places.has(heading.itemId) && firstUnit?.doc.itemId !== heading.itemId
    // Nothing can be chosen in the item yet, so the heading is handed on and the current match
    // stays at -1.
    if (isTextMissing || next.unheld.some(({ itemId }) => itemId === heading.itemId)) return { ...next, heading }
    const isInItem = (match: TextMatch) => itemIdOfMatch(next, match) === heading.itemId
    // A step back enters an item from its end, so it lands on the item's last match.
    const index = heading.edge === 'first' ? matches.findIndex(isInItem) : matches.findLastIndex(isInItem)
    if (index >= 0) return { ...next, current: index }
  }
  const held = before.matches[before.current]
  const start = from ?? (held && placeOfMatch(before, held))
  const order = start && orderOfPlace(corpus, start)
  const index = order ? matches.findIndex((match) => compareOrders(orderOfMatch(next, match), order) >= 0) : 0
  // When all matches lie before the start, findIndex gives -1 and the search goes on from the
  // first one.
  return { ...next, current: matches.length === 0 ? -1 : Math.max(index, 0) }
}

/** `from`: the person's own selection, when the current match isn't where they are. */
export function stepFind(state: FindState, direction: 1 | -1, from?: { start: CodePlace; end: CodePlace }): FindState {
  const { corpus, matches, unheld, current, heading } = state
  // An item without text is a single stop, however many matches it counts. Its unit of -1 sorts it
  // before any line of the same item.
  const stops: { order: Order; match?: number; item?: UnheldItem }[] = [
    ...matches.map((match, index) => ({ order: orderOfMatch(state, match), match: index })),
    ...unheld.map((item) => ({ order: [corpus.places.get(item.itemId)!, -1, 0] as const, item })),
  ].toSorted((one, other) => compareOrders(one.order, other.order))
  if (stops.length === 0) return state

  let index: number
  // The item may have left the unheld list while its text is on the way. It is then no stop to
  // count from, and the step goes by its place in the view instead.
  const isAtStop = !heading || unheld.some(({ itemId }) => itemId === heading.itemId)
  if (from || !isAtStop) {
    // Going forward starts at the selection's end and going back at its start, so a match that is
    // itself selected isn't found again.
    const order: Order = from
      ? orderOfPlace(corpus, direction === 1 ? from.end : from.start)
      : [corpus.places.get(heading!.itemId)!, -1, 0]
    index =
      direction === 1
        ? stops.findIndex((stop) => compareOrders(stop.order, order) >= 0)
        : stops.findLastIndex((stop) => compareOrders(stop.order, order) < 0)
    if (index < 0) index = direction === 1 ? 0 : stops.length - 1
  } else {
    const here = stops.findIndex(({ match, item }) =>
      heading ? item?.itemId === heading.itemId : match !== undefined && match === current,
    )
    // From stop 0 of 4, a step back gives (0 - 1 + 4) % 4 = 3. With no current stop, `here` is -1:
    // forward then gives 0 unaided, but back would give 2, so the last stop is named outright.
    index = here < 0 && direction === -1 ? stops.length - 1 : (here + direction + stops.length) % stops.length
  }
  const { match, item } = stops[index]!
  // Landing on a match must end the rest on an item, so the old heading is never carried over.
  const { heading: _left, ...rest } = state
  if (item) return { ...rest, current, heading: { itemId: item.itemId, edge: direction === 1 ? 'first' : 'last' } }
  return { ...rest, current: match! }
}

export const totalOf = ({ matches, unheld }: FindState): number =>
  matches.length + unheld.reduce((sum, { count }) => sum + count, 0)

/** From 1; 0 without a current place. */
export function ordinalOf(state: FindState): number {
  const { corpus, matches, unheld, current, heading } = state
  const countBefore = (place: number) =>
    unheld.reduce((sum, { itemId, count }) => sum + (corpus.places.get(itemId)! < place ? count : 0), 0)
  // Take one match in a, two counted in unread b and one in c. Resting on b gives 1 + 1 = 2 when
  // reached from above and 1 + 2 = 3 from below; the match in c is then 1 + 1 + 2 = 4.
  if (heading) {
    const place = corpus.places.get(heading.itemId)!
    const held = matches.filter((match) => corpus.places.get(itemIdOfMatch(state, match))! < place).length
    const count = unheld.find(({ itemId }) => itemId === heading.itemId)?.count ?? 0
    return countBefore(place) + held + (heading.edge === 'first' ? 1 : count)
  }
  const match = matches[current]
  return match ? current + 1 + countBefore(corpus.places.get(itemIdOfMatch(state, match))!) : 0
}
