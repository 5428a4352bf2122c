import { skipToken, useQuery, useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { FileWindowRequest, TranscriptFileWindow } from '#common/transcript-search/records.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { TranscriptEntry } from './entries.ts'
import { foldUpdates } from './reducer/reduce.ts'
import { shownRows } from './shown-rows.ts'
import { createEmptySessionStream } from './stream-state.ts'

/** A part of the transcript file that the agent program itself keeps, loaded window by window. */
export interface TranscriptFileWindowState {
  /** The loaded windows in the file's order. The updates of each are numbered from its `firstSeq`. */
  windows: readonly (TranscriptFileWindow & { firstSeq: number })[]
  anchorSeq: number | null
  /** A new id for each opening, by which a view notices that it shows another part. */
  openedAs: string
}

/** The number of the first window's first update. It leaves room on both sides for windows that are loaded later. */
const firstWindowSeq = 999_999_999

let openings = 0
/** The last requested opening of each session, for recognising answers that are out of date. */
const latestOpening = new Map<string, number>()

/** Loads a window. `stale`: the person has requested something else meanwhile, or the window is empty. */
export async function readTranscriptWindow(
  queryClient: QueryClient,
  agent: BackendClient['agent'],
  sessionId: string,
  request: FileWindowRequest,
): Promise<'read' | 'stale'> {
  const queryKey = queryKeys.transcriptFileWindows(sessionId)
  const write = (state: TranscriptFileWindowState | null) => void queryClient.setQueryData(queryKey, state)
  const { direction } = request

  if (direction === 'around') {
    const opening = ++openings
    latestOpening.set(sessionId, opening)
    const answer = await agent.readTranscriptFileWindow(sessionId, request)
    if (latestOpening.get(sessionId) !== opening) return 'stale'
    latestOpening.delete(sessionId)
    if (answer.history.updates.length === 0) {
      write(null)
      return 'stale'
    }
    const { anchorSeq } = answer
    write({
      windows: [{ ...answer, firstSeq: firstWindowSeq }],
      anchorSeq: anchorSeq === null ? null : firstWindowSeq + anchorSeq,
      openedAs: `${sessionId}:${opening}`,
    })
    return 'read'
  }

  const known = queryClient.getQueryData<TranscriptFileWindowState>(queryKey)
  const [first, last] = [known?.windows[0], known?.windows.at(-1)]
  if (!known || !first || !last) return 'stale'
  const answer = await agent.readTranscriptFileWindow(sessionId, request)
  if (queryClient.getQueryData(queryKey) !== known) return 'stale'
  const isBefore = direction === 'before'
  if (!(isBefore ? joins(answer, first) : joins(last, answer))) {
    write({
      windows: [{ ...answer, firstSeq: firstWindowSeq }],
      anchorSeq: null,
      openedAs: `${known.openedAs}~`,
    })
    return 'stale'
  }
  const firstSeq = isBefore
    ? first.firstSeq - answer.history.updates.length
    : last.firstSeq + last.history.updates.length
  if (firstSeq < 1) return 'read'
  const window = { ...answer, firstSeq }
  write({ ...known, windows: isBefore ? [window, ...known.windows] : [...known.windows, window] })
  return 'read'
}

/**
 * Whether two windows belong to the same version of the file: it may have been rewritten between the reads. That it has
 * grown doesn't matter.
 */
function joins(before: TranscriptFileWindow, after: TranscriptFileWindow): boolean {
  const [older, newer] = [before.identity, after.identity]
  const isSameFile = older.size !== newer.size || older.headHash === newer.headHash
  return (
    isSameFile &&
    before.later?.fileId === after.earlier?.fileId &&
    before.later?.afterOffset === after.earlier?.beforeOffset
  )
}

export interface OpenTranscriptFile {
  messages: readonly TranscriptEntry[]
  anchorSeq: number | null
  hasEarlier: boolean
  hasLater: boolean
  loadEarlier(): Promise<void>
  loadLater(): Promise<void>
  /** Returns to the live transcript. */
  leave(): void
  openedAs: string
}

export function useTranscriptFileWindow(sessionId: string): OpenTranscriptFile | null {
  const queryClient = useQueryClient()
  const { agent } = useBackendClient()
  const queryKey = queryKeys.transcriptFileWindows(sessionId)
  // Never removed from the cache, so that a person who comes back finds the part that they read.
  const { data: state } = useQuery<TranscriptFileWindowState | null>({ queryKey, queryFn: skipToken, gcTime: Infinity })

  return useMemo(() => {
    if (!state) return null
    const { windows, anchorSeq, openedAs } = state
    const earlier = windows[0]?.earlier
    const later = windows.at(-1)?.later
    const read = async (offset: number | undefined, fileId: number | undefined, direction: 'before' | 'after') => {
      if (offset === undefined || fileId === undefined) return
      await readTranscriptWindow(queryClient, agent, sessionId, { fileId, offset, direction })
    }
    return {
      messages: messagesOf(sessionId, state),
      anchorSeq,
      openedAs,
      hasEarlier: Boolean(earlier),
      hasLater: Boolean(later),
      loadEarlier: () => read(earlier?.beforeOffset, earlier?.fileId, 'before'),
      loadLater: () => read(later?.afterOffset, later?.fileId, 'after'),
      leave: () => leaveTranscriptFile(queryClient, sessionId),
    }
  }, [state, queryClient, agent, sessionId])
}

export const leaveTranscriptFile = (queryClient: QueryClient, sessionId: string): void =>
  void queryClient.setQueryData(queryKeys.transcriptFileWindows(sessionId), null)

function messagesOf(sessionId: string, { windows }: TranscriptFileWindowState): readonly TranscriptEntry[] {
  const updates = windows.flatMap(({ firstSeq, history }) =>
    history.updates.map((entry, place) => ({ ...entry, seq: firstSeq + place })),
  )
  return shownRows(foldUpdates(createEmptySessionStream(), sessionId, updates))
}
