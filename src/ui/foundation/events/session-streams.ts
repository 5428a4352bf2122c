import type { QueryClient } from '@tanstack/react-query'
import type { SessionStreamFrame } from '#common/session/stream.ts'
import type { ElicitationResolvedUpdate } from '#common/session/updates.ts'
import { cancelRead } from '../cache/query-client.ts'
import { queryKeys } from '../cache/query-keys.ts'
import type { BackendClient, SessionStreamChannel } from '../client/backend-client.ts'
import { logFailure } from '../diagnostics/page-log.ts'

/** What the event bridge asks of the transcripts that the page keeps. */
export interface SessionStreams {
  /** Keeps the channel's sessions in step with the transcripts that are shown. */
  start(queryClient: QueryClient, channel: SessionStreamChannel): void
  isReceiving(sessionId: string): boolean
  receiveFrame(queryClient: QueryClient, frame: SessionStreamFrame): { applied: boolean }
  afterApplied(queryClient: QueryClient, sessionId: string, foldedMessageChunk: boolean): void
  /** Frames that wait, and a read that is under way, belong to a history that is no longer true. */
  forgetHistory(sessionId: string): void
  resetSession(sessionId: string): void
  createEmpty(): unknown
  /** Whether the transcript can be read on from its last frame. */
  canResume(state: unknown): boolean
  readAfterResume(queryClient: QueryClient, client: BackendClient, sessionId: string): Promise<unknown>
  /** Comes for all sessions. */
  questionResolved(queryClient: QueryClient, sessionId: string, update: ElicitationResolvedUpdate): void
}

export function wireSessionStreamEvents(
  { events }: Pick<BackendClient, 'events'>,
  queryClient: QueryClient,
  streams: SessionStreams,
): void {
  events.onSessionUpdate((frame) => {
    const { sessionId, update } = frame
    if (update.type === 'elicitation_resolved') streams.questionResolved(queryClient, sessionId, update)
    if (!streams.isReceiving(sessionId) || !streams.receiveFrame(queryClient, frame).applied) return
    const foldedMessageChunk = update.type === 'session_update' && update.update.sessionUpdate === 'agent_message_chunk'
    streams.afterApplied(queryClient, sessionId, foldedMessageChunk)
  })

  events.onSessionHistoryChanged(({ sessionId }) => {
    streams.forgetHistory(sessionId)
    const readAgain = async () => {
      await cancelRead(queryClient, queryKeys.sessionStream(sessionId))
      await queryClient.invalidateQueries({ queryKey: queryKeys.sessionStream(sessionId), exact: true })
    }
    logFailure('event-bridge.sessionHistoryChanged', readAgain())
  })

  events.onSessionReset(({ sessionId, reason }) => {
    streams.resetSession(sessionId)
    streams.forgetHistory(sessionId)
    const queryKey = queryKeys.sessionStream(sessionId)
    // All at once: the first frames of the new stream may come right behind this event.
    void cancelRead(queryClient, queryKey)
    if (reason === 'reconnect') void queryClient.invalidateQueries({ queryKey: queryKeys.subagentPanels(sessionId) })
    if (streams.isReceiving(sessionId)) {
      if (reason === 'reconnect') void queryClient.invalidateQueries({ queryKey, exact: true })
      else queryClient.setQueryData(queryKey, streams.createEmpty())
    } else if (reason === 'clear') void queryClient.resetQueries({ queryKey, exact: true })
    else void queryClient.invalidateQueries({ queryKey, exact: true, refetchType: 'none' })
  })
}
