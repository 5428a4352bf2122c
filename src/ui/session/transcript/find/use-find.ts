import { useCallback, useMemo, useState } from 'react'
import { findRowAgain } from '../rows/entries/find-row.ts'
import type { ListEntry } from '../rows/entries/list-entries.ts'
import { searchTranscript, type SearchOrigin, type TranscriptSearchMatch } from '../search/search-transcript.ts'

/** The ids of the visible rows, the best place for a match first. */
export type RowsInSight = readonly string[]

interface FindState {
  isOpen: boolean
  query: string
  /** The match to which the person was led. It stays selected while the agent writes. */
  selected: TranscriptSearchMatch | null
  /**
   * Where the search begins: the visible rows, or a match. When there are too many matches, those around it are kept.
   */
  from: RowsInSight | TranscriptSearchMatch | 'start' | 'end'
  /**
   * The first row of the conversation when nothing was found. A match in what the agent writes later moves nobody
   * there.
   */
  fruitlessFrom: string | null
  /** Grows with each action of the person: only then does the view scroll to a match. */
  steps: number
  /** Grows each time the search is opened, or started from another place. */
  openings: number
}

const closed: FindState = {
  isOpen: false,
  query: '',
  selected: null,
  from: 'end',
  fruitlessFrom: null,
  steps: 0,
  openings: 0,
}
/** The state after an action that starts a new search. */
const searchAnew = ({ steps }: FindState) => ({ selected: null, fruitlessFrom: null, steps: steps + 1 })

export type TranscriptFind = ReturnType<typeof useFind>

interface FindOptions {
  entries: readonly ListEntry[]
  /** The session's folder, to which shown paths are relative. */
  folder: string | undefined
  readSight: () => RowsInSight
}

/** The state of the search in a conversation. */
export function useFind({ entries, folder, readSight }: FindOptions) {
  const [{ isOpen, query, selected, from, fruitlessFrom, steps, openings }, setState] = useState(closed)
  const sight = useMemo(() => placeInSight(entries, from), [entries, from])
  const { matches, before, truncated } = useMemo(
    () => searchTranscript(entries, isOpen ? query : '', folder, sight.origin),
    [entries, isOpen, query, folder, sight],
  )
  const nearest = useMemo(
    () => findCurrent(matches, selected, selected ? placeInSight(entries, [selected.itemId]) : sight),
    [matches, selected, entries, sight],
  )
  const beginning = entries[0]?.id ?? ''
  const isLeftAlone = !selected && fruitlessFrom === beginning
  const index = isLeftAlone ? -1 : nearest
  const current = matches[index] ?? null
  if (isOpen && query.trim() !== '' && !isLeftAlone) {
    if (!current) setState((state) => ({ ...state, selected: null, fruitlessFrom: beginning }))
    // A match has come with earlier messages, which were loaded after a search without a result.
    else if (!selected)
      setState((state) => ({ ...state, selected: current, steps: steps + Number(fruitlessFrom !== null) }))
  }

  const open = useCallback(
    () =>
      setState((state) => ({
        ...state,
        ...searchAnew(state),
        isOpen: true,
        from: readSight(),
        openings: state.openings + 1,
      })),
    [readSight],
  )
  const step = (direction: 1 | -1) => {
    if (matches.length === 0) return
    const isCut = before > 0 || truncated
    const place = isLeftAlone ? nearest : index + direction
    const next = isCut ? matches[place] : matches.at(place % matches.length)
    const isAtCut = isCut && (next === matches[0] || next === matches.at(-1))
    const around = next ?? (direction === 1 ? 'start' : 'end')
    setState((state) => ({
      ...state,
      ...searchAnew(state),
      selected: next ?? null,
      from: isAtCut || !next ? around : state.from,
    }))
  }
  return {
    isOpen,
    query,
    matches,
    current,
    /** The index of `current` among all matches; -1 when there is none. */
    index: index === -1 ? -1 : before + index,
    count: before + matches.length,
    /** There are more matches than `count`. */
    truncated,
    steps,
    openings,
    open,
    close: useCallback(() => setState((state) => ({ ...closed, query: state.query, openings: state.openings })), []),
    setQuery: (next: string) => {
      const rows = readSight()
      // While the person types on, the match that they see stays selected, though others may stand above it.
      const seen = rows.filter((rowId) => rowId === current?.itemId)
      setState((state) => ({
        ...state,
        ...searchAnew(state),
        query: next,
        from: rows.length === 0 ? state.from : [...seen, ...rows],
      }))
    },
    step,
    /** Continues the search from a row that was jumped to. */
    startFrom: useCallback(
      (rowId: string | undefined, next: string) =>
        setState((state) => ({
          ...searchAnew(state),
          isOpen: true,
          query: next,
          from: rowId === undefined ? readSight() : [rowId],
          openings: state.openings + 1,
        })),
      [readSight],
    ),
  }
}

interface Sight {
  /** When there are too many matches, those around this place are kept. */
  origin: SearchOrigin
  /** The indexes of the visible rows, the best place for a match first. */
  rows: readonly number[]
}

/** The place from which to search. When the visible rows are no longer there, it is the end of the conversation. */
function placeInSight(entries: readonly ListEntry[], from: FindState['from']): Sight {
  const indexOf = (rowId: string | undefined) => {
    const row = rowId === undefined ? undefined : findRowAgain(entries, rowId)
    return row ? entries.indexOf(row) : entries.length
  }
  if (typeof from === 'object' && 'itemId' in from) {
    const itemIndex = indexOf(from.itemId)
    return { origin: { ...from, itemIndex }, rows: [itemIndex] }
  }
  const rows = from === 'start' ? [0] : from === 'end' || from.length === 0 ? [entries.length] : from.map(indexOf)
  return { origin: { itemIndex: Math.min(...rows) }, rows }
}

const isSameMatch = (one: TranscriptSearchMatch, other: TranscriptSearchMatch) =>
  one.itemId === other.itemId && one.openId === other.openId && one.occurrence === other.occurrence

/** The selected match, else one in a visible row, else the nearest one. */
function findCurrent(
  matches: readonly TranscriptSearchMatch[],
  selected: TranscriptSearchMatch | null,
  { rows }: Sight,
): number {
  const chosen = selected ? matches.findIndex((match) => isSameMatch(match, selected)) : -1
  if (chosen !== -1) return chosen
  for (const row of rows) {
    const seen = matches.findIndex(({ itemIndex }) => itemIndex === row)
    if (seen !== -1) return seen
  }
  const [first, last] = [Math.min(...rows), Math.max(...rows)]
  const next = matches.findIndex(({ itemIndex }) => itemIndex > last)
  if (next === -1) return matches.length - 1
  const [above, below] = [matches[next - 1], matches[next]!]
  return above && first - above.itemIndex < below.itemIndex - last ? next - 1 : next
}
