/*
 * Passes each pushed frame to the subagent panels and then to the session's cached stream, or to a
 * buffer while that session's history is being read.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { SessionStreamFrame } from '#common/session/stream.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { applySessionStreamFrame } from './apply-frame.ts'
import { cachedStream, requestSessionStreamRefetch } from './history/live-stream.ts'
import { isReadingHistory, readStateOf } from './history/read-state.ts'
import { receiveSubagentPanelFrame } from './history/subagent-panels.ts'

/** Applies a pushed frame to its session's stream. When updates are missing before it, they are read. */
export function receiveSessionStreamFrame(queryClient: QueryClient, frame: SessionStreamFrame): { applied: boolean } {
  const { sessionId } = frame
  // This comes before the early return, so the panels get the frame even while the history is
  // being read.
  receiveSubagentPanelFrame(queryClient, frame)
  if (isReadingHistory(sessionId)) {
    readStateOf(sessionId).buffer.push(frame)
    return { applied: false }
  }
  const stream = cachedStream({ queryClient, sessionId })
  const applied = stream && applySessionStreamFrame(stream, frame)
  // Without a cached stream `applied` is undefined, which leads to a refetch just like a frame
  // that doesn't fit. A duplicate changes nothing.
  if (applied?.kind === 'applied') queryClient.setQueryData(queryKeys.sessionStream(sessionId), applied.state)
  else if (applied?.kind !== 'duplicate') requestSessionStreamRefetch(queryClient, sessionId, frame)
  return { applied: applied?.kind === 'applied' }
}
