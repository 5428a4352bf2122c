import { useQueryClient } from '@tanstack/react-query'
import { useCallback, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { findRowAgain, findRowOfUpdate } from '../rows/entries/find-row.ts'
import type { ListEntry } from '../rows/entries/list-entries.ts'
import { useScrollControls } from '../rows/scroll-controls.ts'
import { useWantedRow, wantedRow, type TranscriptStart } from '../reading/reading-place.ts'
import { leaveTranscriptFile, readTranscriptWindow, type TranscriptFileWindowState } from '../stream/file-window.ts'
import {
  openSessionHistoryAgain,
  openSessionHistoryAround,
  seqInEpoch,
  type HistoryTarget,
} from '../stream/history/anchored-view.ts'
import { isFileAnchor, useJumpRequests, type JumpRequest, type TranscriptFileAnchor } from '../stream/jump-requests.ts'
import type { TranscriptViewModel } from '../stream/stream-state.ts'
import { useHistoryReader } from '../stream/use-history-pages.ts'
import { useReadingPlace } from './stored-view.ts'

/** Answers a function that begins a request. `isCurrent()` turns false when another one has begun. */
function useNewest(): () => () => boolean {
  const newest = useRef(0)
  return useCallback(() => {
    const own = ++newest.current
    return () => newest.current === own
  }, [])
}

/** Shows a part of the agent program's own transcript file. Answers null when another place was requested meanwhile. */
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

/** Turns a failure into an answer. The person sees that the conversation hasn't moved, so there is no message. */
async function withoutFailure<Answer>(what: string, work: Promise<Answer>): Promise<Answer | 'stale'> {
  logFailure(what, work)
  return await work.catch(() => 'stale' as const)
}

interface ChatJumpOptions {
  transcript: Pick<TranscriptViewModel, 'anchored' | 'baseSeq' | 'epoch'>
  entries: readonly ListEntry[]
  /** Parts of the agent program's own transcript file can be shown. */
  usesFileWindows?: boolean
  onRequest?: (request: JumpRequest) => void
}

/** Shows the places of a live conversation that are requested with `openAt` or `jumpRequests`. */
export function useChatJumpTargets(
  sessionId: string,
  { transcript: { anchored, baseSeq, epoch }, entries, usesFileWindows = false, onRequest }: ChatJumpOptions,
) {
  const queryClient = useQueryClient()
  const reader = useHistoryReader(sessionId)
  const jumpInFile = useFileWindowJump(sessionId)
  const begin = useNewest()
  /** The running load of the history that the person read last. */
  const [returning, setReturning] = useState<Promise<unknown> | null>(null)

  const openAt = useCallback(
    async (anchor: HistoryTarget, query: string) => {
      const isCurrent = begin()
      setReturning(null)
      if (usesFileWindows) leaveTranscriptFile(queryClient, sessionId)
      wantedRow.set(sessionId, { query })
      const opening = openSessionHistoryAround(reader, anchor, isCurrent)
      const answer = await withoutFailure('opening earlier history', opening)
      if (answer === 'stale' && isCurrent()) wantedRow.set(sessionId, { query, anchorSeq: null })
    },
    [begin, usesFileWindows, queryClient, sessionId, reader],
  )
  const openFileAt = async (anchor: TranscriptFileAnchor, query: string) => {
    const isCurrent = begin()
    const start = usesFileWindows ? await jumpInFile(anchor, query) : { query, anchorSeq: null }
    if (start && isCurrent()) wantedRow.set(sessionId, start)
  }
  useJumpRequests(sessionId, (request) => {
    onRequest?.(request)
    const { anchor, query } = request
    void (isFileAnchor(anchor) ? openFileAt(anchor, query) : openAt(anchor, query))
  })

  const wanted = useWantedRow(sessionId)
  const start = useMemo(() => {
    const seq = wanted?.anchorSeq ?? null
    // The rows on the page may still be those of another part of the history.
    const isThere = seq === null || (seq > baseSeq && (!anchored || seq <= anchored.state.lastSeq))
    return isThere && (seq === null || findRowOfUpdate(entries, seq) !== undefined) ? wanted : null
  }, [wanted, entries, anchored, baseSeq])
  const onStartApplied = useCallback(() => wantedRow.forget(sessionId), [sessionId])

  const place = useReadingPlace(sessionId)
  const { leaveFor } = useScrollControls()
  const readOn = useEffectEvent(async () => {
    const row = place.read()
    // A row may also be gone from what is loaded, as an answered request is.
    if (!row || row === 'end' || row.seq === undefined || row.seq > baseSeq) return
    if (wanted || findRowAgain(entries, row.rowId)) return
    const isCurrent = begin()
    const opening = openSessionHistoryAgain(reader, row.seq, () => {
      if (isCurrent()) leaveFor(row)
      return isCurrent()
    })
    setReturning(opening)
    await withoutFailure('opening what was read before', opening)
    setReturning((latest) => (latest === opening ? null : latest))
  })
  const isLive = !anchored
  const liveBase = useRef<number | null>(null)
  // A layout effect, because in the next frame the list would store another place of reading.
  useLayoutEffect(() => {
    if (epoch === null) return
    const before = liveBase.current
    liveBase.current = isLive ? baseSeq : Infinity
    // After a long time out of sight, only the latest page is read again, and the place of reading may lie before it.
    if (isLive && (before === null || baseSeq > before)) void readOn()
  }, [epoch, baseSeq, isLive])
  return { start, onStartApplied, openAt, isReturning: returning !== null && isLive }
}

interface WindowJumpOptions {
  epoch: string | null
  isLoaded: boolean
  /** The anchor in the shown part of the agent program's own transcript file. */
  fileAnchorSeq?: number | null
}

/**
 * Shows the requested places of a transcript that was read once, such as an archived session's. Its older history is
 * only in the agent program's own file.
 */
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
