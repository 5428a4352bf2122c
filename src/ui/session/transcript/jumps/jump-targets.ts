import { useQueryClient } from '@tanstack/react-query'
import { useCallback, useMemo, useRef, useState } from 'react'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import type { ListEntry } from '../rows/entries/list-entries.ts'
import { findRowOfUpdate, type TranscriptStart } from '../rows/list/transcript-list.tsx'
import { leaveTranscriptFile, readTranscriptWindow, type TranscriptFileWindowState } from '../stream/file-window.ts'
import { openSessionHistoryAround, seqInEpoch, type HistoryTarget } from '../stream/history/anchored-view.ts'
import { isFileAnchor, useJumpRequests, type JumpRequest, type TranscriptFileAnchor } from '../stream/jump-requests.ts'
import { useHistoryReader } from '../stream/use-history-pages.ts'
import { sessionViewAnchor } from '../stream/view-anchor.ts'

/** `isCurrent()` is false as soon as somebody has asked for something else. */
function useNewest(): () => () => boolean {
  const newest = useRef(0)
  return useCallback(() => {
    const own = ++newest.current
    return () => newest.current === own
  }, [])
}

/** Shows the part of an agent program's own file around a place. Null when something else was asked for meanwhile. */
export function useFileWindowJump(
  sessionId: string,
): (anchor: TranscriptFileAnchor, query: string) => Promise<TranscriptStart | null> {
  const queryClient = useQueryClient()
  const { agent } = useBackendClient()
  const begin = useNewest()
  return useCallback(
    async (anchor, query) => {
      const isCurrent = begin()
      const reading = readTranscriptWindow(queryClient, agent, sessionId, { ...anchor, direction: 'around' })
      const answer = await withoutFailure('reading a transcript file', reading)
      if (!isCurrent()) return null
      const state = queryClient.getQueryData<TranscriptFileWindowState>(queryKeys.transcriptFileWindows(sessionId))
      return { query, anchorSeq: answer === 'read' ? (state?.anchorSeq ?? null) : null }
    },
    [begin, queryClient, agent, sessionId],
  )
}

/** Whoever looks for something sees that the conversation stays where it is. */
async function withoutFailure<Answer>(what: string, work: Promise<Answer>): Promise<Answer | 'stale'> {
  logFailure(what, work)
  return await work.catch(() => 'stale' as const)
}

interface ChatJumpOptions {
  /** The row that the view was asked to show before it was there. */
  anchorSeq: number | null
  /** Whether parts of the agent program's own file can be shown. */
  usesFileWindows?: boolean
  onRequest?: (request: JumpRequest) => void
  entries: readonly ListEntry[]
}

/** Where the conversation opens when somebody has asked for a place in it, with `openAt` or `jumpRequests`. */
export function useChatJumpTargets(
  sessionId: string,
  { anchorSeq, usesFileWindows = false, onRequest, entries }: ChatJumpOptions,
) {
  const queryClient = useQueryClient()
  const reader = useHistoryReader(sessionId)
  const jumpInFile = useFileWindowJump(sessionId)
  const begin = useNewest()
  const [pending, setPending] = useState<TranscriptStart | null>(null)
  /** The view may come to a place before the one who has asked for it hears that it is there. */
  const lastShown = useRef<number | null>(null)

  const openAt = useCallback(
    async (anchor: HistoryTarget, query: string) => {
      const isCurrent = begin()
      lastShown.current = null
      if (usesFileWindows) leaveTranscriptFile(queryClient, sessionId)
      const opening = openSessionHistoryAround(reader, anchor, isCurrent)
      const answer = await withoutFailure('opening earlier history', opening)
      const seq = sessionViewAnchor.get(sessionId) ?? lastShown.current
      if (isCurrent()) setPending({ query, anchorSeq: answer === 'stale' ? null : seq })
    },
    [begin, usesFileWindows, queryClient, sessionId, reader],
  )
  const openFileAt = async (anchor: TranscriptFileAnchor, query: string) => {
    const isCurrent = begin()
    const start = usesFileWindows ? await jumpInFile(anchor, query) : { query, anchorSeq: null }
    if (start && isCurrent()) setPending(start)
  }
  useJumpRequests(sessionId, (request) => {
    onRequest?.(request)
    const { anchor, query } = request
    void (isFileAnchor(anchor) ? openFileAt(anchor, query) : openAt(anchor, query))
  })

  /** A place is shown once, though the view goes on knowing it. */
  const [shownAnchor, setShownAnchor] = useState<number | null>(null)
  const start = useMemo<TranscriptStart | null>(() => {
    const wanted = pending ?? (anchorSeq !== null && anchorSeq !== shownAnchor ? { query: '', anchorSeq } : null)
    const isThere = wanted?.anchorSeq === null || findRowOfUpdate(entries, wanted?.anchorSeq ?? null) !== undefined
    return isThere ? wanted : null
  }, [pending, anchorSeq, shownAnchor, entries])
  const onStartApplied = useCallback(() => {
    setPending(null)
    setShownAnchor(anchorSeq)
    lastShown.current = anchorSeq
    sessionViewAnchor.set(sessionId, null)
  }, [anchorSeq, sessionId])
  return { start, onStartApplied, openAt }
}

interface WindowJumpOptions {
  epoch: string | null
  isLoaded: boolean
  /** Of the part of the agent program's own file that is shown. */
  fileAnchorSeq?: number | null
}

/** The same for a transcript that is shown as it was read: older history is only in the agent program's own file. */
export function useWindowJumpTargets(
  sessionId: string,
  { epoch, isLoaded, fileAnchorSeq = null }: WindowJumpOptions,
): { start: TranscriptStart | null; onStartApplied: () => void } {
  const jumpInFile = useFileWindowJump(sessionId)
  const begin = useNewest()
  const [pending, setPending] = useState<{ target: HistoryTarget; query: string } | null>(null)
  const [inFile, setInFile] = useState<TranscriptStart | null>(null)
  const openFileAt = async (anchor: TranscriptFileAnchor, query: string) => {
    const isCurrent = begin()
    setPending(null)
    const start = await jumpInFile(anchor, query)
    if (start && isCurrent()) setInFile(start)
  }
  useJumpRequests(sessionId, ({ anchor, query }) => {
    if (isFileAnchor(anchor)) return void openFileAt(anchor, query)
    begin()
    setInFile(null)
    setPending({ target: anchor, query })
  })

  const start = useMemo<TranscriptStart | null>(() => {
    if (inFile) return { ...inFile, anchorSeq: fileAnchorSeq }
    if (!pending || !isLoaded) return null
    const { target, query } = pending
    return { query, anchorSeq: seqInEpoch(target, epoch) }
  }, [inFile, fileAnchorSeq, pending, isLoaded, epoch])
  const onStartApplied = useCallback(() => {
    setPending(null)
    setInFile(null)
  }, [])
  return { start, onStartApplied }
}
