import { useCallback, useMemo, useState } from 'react'
import type { ListEntry } from '../rows/entries/list-entries.ts'
import { searchTranscript, type TranscriptSearchMatch } from '../search/search-transcript.ts'

interface FindState {
  isOpen: boolean
  query: string
  /** The match that the person has stepped to. */
  selected: TranscriptSearchMatch | null
  /** The row at which a search begins that nobody has stepped in yet. */
  fromRowId: string | undefined
  /** Counts what the person does, so that a match is shown again when they come back to it. */
  steps: number
  /** Counts how often somebody has opened the search, or led it elsewhere. */
  openings: number
}

const closed: FindState = { isOpen: false, query: '', selected: null, fromRowId: undefined, steps: 0, openings: 0 }

export type TranscriptFind = ReturnType<typeof useFind>

interface FindOptions {
  entries: readonly ListEntry[]
  /** The session's, from which paths on screen begin. */
  folder: string | undefined
  /** The first row that the person sees. */
  readVisibleRow: () => string | undefined
}

/** What a person looks for in a conversation, and how far they have come. */
export function useFind({ entries, folder, readVisibleRow }: FindOptions) {
  const [{ isOpen, query, selected, fromRowId, steps, openings }, setState] = useState(closed)
  const { matches, truncated } = useMemo(
    () => searchTranscript(entries, isOpen ? query : '', folder),
    [entries, isOpen, query, folder],
  )
  const index = useMemo(
    () => findCurrent(matches, selected, entries, fromRowId),
    [matches, selected, entries, fromRowId],
  )
  const current = matches[index] ?? null

  const open = useCallback(
    () =>
      setState((state) => ({
        ...state,
        isOpen: true,
        selected: null,
        fromRowId: readVisibleRow(),
        steps: state.steps + 1,
        openings: state.openings + 1,
      })),
    [readVisibleRow],
  )
  const goTo = (match: TranscriptSearchMatch | undefined) =>
    match && setState((state) => ({ ...state, selected: match, steps: state.steps + 1 }))
  return {
    isOpen,
    query,
    matches,
    truncated,
    current,
    /** Of `current` among the matches; -1 without one. */
    index,
    steps,
    openings,
    open,
    close: useCallback(() => setState((state) => ({ ...closed, query: state.query, openings: state.openings })), []),
    setQuery: (next: string) => {
      const from = current?.itemId ?? readVisibleRow()
      setState((state) => ({ ...state, query: next, selected: null, fromRowId: from }))
    },
    step: (direction: 1 | -1) => goTo(matches.at((index + direction) % matches.length)),
    /** The search goes on from a row that somebody has jumped to. */
    startFrom: useCallback(
      (rowId: string | undefined, next: string) =>
        setState((state) => ({
          isOpen: true,
          query: next,
          selected: null,
          fromRowId: rowId,
          steps: state.steps + 1,
          openings: state.openings + 1,
        })),
      [],
    ),
  }
}

const isSameMatch = (one: TranscriptSearchMatch, other: TranscriptSearchMatch) =>
  one.itemId === other.itemId && one.openId === other.openId && one.occurrence === other.occurrence

/** The match that was chosen; else the first one from the given row on, or the last one before it. */
function findCurrent(
  matches: readonly TranscriptSearchMatch[],
  selected: TranscriptSearchMatch | null,
  entries: readonly ListEntry[],
  fromRowId: string | undefined,
): number {
  if (matches.length === 0) return -1
  const chosen = selected ? matches.findIndex((match) => isSameMatch(match, selected)) : -1
  if (chosen !== -1) return chosen
  const rowId = selected?.itemId ?? fromRowId
  const from = rowId === undefined ? 0 : entries.findIndex(({ id }) => id === rowId)
  const next = matches.findIndex(({ itemIndex }) => itemIndex >= from)
  return next === -1 ? matches.length - 1 : next
}
