import type { SequencedUpdate, SessionHistoryPage, SessionHistorySince } from '#common/session/stream.ts'
import type { DetailLevel, ProjectedMessage } from './transcript-pages.ts'

export type ReadHistory = (
  sessionId: string,
  since?: SessionHistorySince,
) => Promise<Pick<SessionHistoryPage, 'epoch' | 'lastSeq' | 'updates' | 'transcriptStatus' | 'transcriptTruncated'>>

export interface CachedHistory {
  /** Names the log; null when there is none. */
  epoch: string | null
  lastSeq: number
  /** The log's entries, oldest first. */
  updates: readonly SequencedUpdate[]
  /** The messages that these updates make, by level of detail. */
  projections: Map<DetailLevel, ProjectedMessage[]>
}

export interface LoadedHistory {
  history: CachedHistory
  transcriptStatus?: string
  transcriptTruncated?: boolean
}

/** Remembers what was read of each session's log, and reads only what came since. */
export function createHistoryCache(readHistory: ReadHistory): (sessionId: string) => Promise<LoadedHistory> {
  const entries = new Map<string, CachedHistory>()

  return async (sessionId) => {
    const known = entries.get(sessionId)
    let answer = await readHistory(
      sessionId,
      known?.epoch ? { epoch: known.epoch, sinceSeq: known.lastSeq } : undefined,
    )
    let history = known && answer.epoch === known.epoch ? goOnFrom(known, answer) : toHistory(answer)
    if (!history) {
      answer = await readHistory(sessionId)
      history = toHistory(answer)
    }
    if (history.epoch === null) entries.delete(sessionId)
    else entries.set(sessionId, history)
    const { transcriptStatus, transcriptTruncated } = answer
    return { history, transcriptStatus, transcriptTruncated }
  }
}

type Answer = Awaited<ReturnType<ReadHistory>>

const toHistory = ({ epoch, lastSeq, updates }: Answer): CachedHistory => ({
  epoch,
  lastSeq,
  updates,
  projections: new Map(),
})

/**
 * The known log with the entries of the answer added. Undefined when the answer leaves a gap, so that the whole log
 * must be read.
 */
function goOnFrom(known: CachedHistory, answer: Answer): CachedHistory | undefined {
  const { updates, lastSeq } = answer
  const [first, last] = [updates[0], updates.at(-1)]
  if (!first && lastSeq === known.lastSeq) return known
  if (first?.seq === known.lastSeq + 1 && last!.seq === lastSeq) {
    return { ...toHistory(answer), updates: [...known.updates, ...updates] }
  }
  return first?.seq === 1 ? toHistory(answer) : undefined
}
