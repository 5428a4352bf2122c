import { queryOptions, type QueryClient } from '@tanstack/react-query'
import type { SessionHistorySince, SessionStreamFrame } from '#common/session/stream.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { applySessionStreamFrame, isMessageChunk } from '../apply-frame.ts'
import { createEmptySessionStream, type SessionStreamState } from '../stream-state.ts'
import { foldHistoryPage } from './fold-history.ts'
import { readStateOf } from './read-state.ts'

/** What reading a session's history needs. */
export interface HistoryReader {
  queryClient: QueryClient
  agent: BackendClient['agent']
  sessionId: string
}

/** The size of a page of history: about as much as somebody scrolls through at once, and quickly loaded. */
export const historyBudget = { budgetBytes: 512 * 1024 }

const maxPasses = 4
const readAgainMs = 1000

export const cachedStream = ({ queryClient, sessionId }: Pick<HistoryReader, 'queryClient' | 'sessionId'>) =>
  queryClient.getQueryData<SessionStreamState>(queryKeys.sessionStream(sessionId))

export interface StreamApplied {
  sessionId: string
  foldedMessageChunk: boolean
  state: SessionStreamState
}

/** Notifies of each frame and each read that was applied to a stream. */
export const streamApplied = new ListenerSet<StreamApplied>()

export function afterSessionStreamApplied(
  queryClient: QueryClient,
  sessionId: string,
  foldedMessageChunk: boolean,
  state = cachedStream({ queryClient, sessionId }),
): void {
  if (state) streamApplied.call({ sessionId, foldedMessageChunk, state })
}

export const sessionStreamQuery = (reader: HistoryReader) =>
  queryOptions({
    queryKey: queryKeys.sessionStream(reader.sessionId),
    queryFn: () => fetchSessionStream(reader),
    // Frames keep the stream current, and a page that misses some reads it again.
    staleTime: Infinity,
  })

/** Reads a session's log from where the page's stream ends, and applies the frames that come meanwhile. */
export async function fetchSessionStream(reader: HistoryReader): Promise<SessionStreamState> {
  const { agent, sessionId } = reader
  const { promise: done, resolve: finish } = Promise.withResolvers<void>()
  const read = readStateOf(sessionId)
  const token = (read.token = {})
  read.running = done
  const isCurrent = () => readStateOf(sessionId) === read && read.token === token

  try {
    let known = cachedStream(reader)
    let since = placeOf(known)
    let foldedMessageChunk = false
    for (let pass = 1; ; pass++) {
      const page = await agent.getSessionHistory(sessionId, since, historyBudget)
      if (!isCurrent()) return cachedStream(reader) ?? createEmptySessionStream()

      const folded = foldHistoryPage(pass === 1 ? cachedStream(reader) : known, page, sessionId)
      const { demanded } = read
      read.demanded = null
      if (folded.wipedLog) {
        read.buffer = []
        if (!read.isDoubted) {
          // A frame may come before its update is stored. The frames that were dropped here are read again in a moment.
          read.isDoubted = true
          readAgainSoon(reader)
          known = folded.state
          break
        }
        known = undefined
      } else {
        read.isDoubted = false
        const caughtUp = foldBufferedFrames(sessionId, folded.state)
        known = caughtUp.state
        foldedMessageChunk ||= caughtUp.foldedMessageChunk
        const reachesDemanded = !demanded || (known.epoch === demanded.epoch && known.lastSeq >= demanded.seq)
        if (!folded.needsRefetch && !caughtUp.needsRefetch && reachesDemanded) break
      }
      if (pass === maxPasses) {
        readAgainSoon(reader)
        break
      }
      since = placeOf(known)
    }
    const state = known ?? createEmptySessionStream()
    afterSessionStreamApplied(reader.queryClient, sessionId, foldedMessageChunk, state)
    return state
  } finally {
    if (read.token === token) read.running = null
    finish()
  }
}

/** Repeats a read after a pause. Without one, a back end that never catches up would be asked endlessly. */
const readAgainSoon = ({ queryClient, sessionId }: HistoryReader) =>
  void setTimeout(() => requestSessionStreamRefetch(queryClient, sessionId), readAgainMs)

const placeOf = (state: SessionStreamState | undefined): SessionHistorySince | undefined =>
  state?.epoch ? { epoch: state.epoch, sinceSeq: state.lastSeq } : undefined

/** Applies the frames that came while the history was read. Those after a gap wait until the gap is closed. */
export function foldBufferedFrames(sessionId: string, before: SessionStreamState) {
  const read = readStateOf(sessionId)
  let state = before
  let needsRefetch = false
  let foldedMessageChunk = false
  const behindGap: SessionStreamFrame[] = []
  for (const frame of read.buffer.toSorted((one, other) => one.seq - other.seq)) {
    const applied = applySessionStreamFrame(state, frame)
    if (applied.kind === 'applied') {
      ;({ state } = applied)
      foldedMessageChunk ||= isMessageChunk(frame)
    } else if (applied.kind !== 'duplicate') {
      needsRefetch = true
      if (applied.kind === 'gap') behindGap.push(frame)
    }
  }
  read.buffer = behindGap
  return { state, needsRefetch, foldedMessageChunk }
}

/** Reads the session's stream again. With a frame, it is repeated until that frame is reached. */
export function requestSessionStreamRefetch(
  queryClient: QueryClient,
  sessionId: string,
  frame?: SessionStreamFrame,
): void {
  if (frame) readStateOf(sessionId).demanded = frame
  const queryKey = queryKeys.sessionStream(sessionId)
  const readAgain = () => void queryClient.invalidateQueries({ queryKey, exact: true }, { cancelRefetch: false })
  const query = queryClient.getQueryCache().find({ queryKey })
  // A read that is under way may have missed the reason for this one, so another one follows.
  if (query?.state.fetchStatus === 'fetching' && query.promise) query.promise.then(readAgain, readAgain)
  else readAgain()
}

/** Waits until a running read has ended and its result is in the cache. */
export async function waitForSessionStreamRead({ queryClient, sessionId }: HistoryReader): Promise<void> {
  for (let time = 0; time < 3; time++) {
    const { running } = readStateOf(sessionId)
    if (!running) return
    await running
    const query = queryClient.getQueryCache().find({ queryKey: queryKeys.sessionStream(sessionId) })
    if (query?.state.fetchStatus === 'fetching') await query.promise?.catch(() => {})
  }
}
