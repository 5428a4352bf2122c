import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { SessionStreams } from '#ui/foundation/events/session-streams.ts'
import { isAnswerOnItsWay } from '../requests/permissions/answers.ts'
import { moveWordsToComposer, storedDrafts } from '../requests/questions/question-draft.ts'
import { afterSessionStreamApplied } from './history/live-stream.ts'
import { forgetSessionReads } from './history/read-state.ts'
import { receiveSessionStreamFrame } from './receive-frame.ts'
import { createEmptySessionStream, type SessionStreamState } from './stream-state.ts'
import {
  dropUnlistedSessionStreams,
  isSessionStreamReceiving,
  startSessionStreamSubscriptions,
} from './subscriptions.ts'
import { sessionViewAnchor } from '../reading/reading-place.ts'

/** The functions with which the page's event bridge updates transcripts. */
export const sessionStreams: SessionStreams = {
  start(queryClient, channel) {
    startSessionStreamSubscriptions(queryClient, channel)
    const follow = dropUnlistedSessionStreams(queryClient)
    const cache = queryClient.getQueryCache()
    const sessionsHash = queryClient.defaultQueryOptions({ queryKey: queryKeys.agentSessions() }).queryHash
    cache.subscribe((event) => {
      const isNewList =
        event.type === 'updated' && event.action.type === 'success' && event.query.queryHash === sessionsHash
      if (isNewList) follow(event.query.state.data as readonly SessionRecord[])
    })
  },
  isReceiving: isSessionStreamReceiving,
  receiveFrame: receiveSessionStreamFrame,
  afterApplied: afterSessionStreamApplied,
  forgetHistory: forgetSessionReads,
  resetSession: (sessionId) => sessionViewAnchor.set(sessionId, null),
  createEmpty: createEmptySessionStream,
  canResume: (state) => (state as SessionStreamState | undefined)?.epoch != null,
  readAfterResume: (queryClient, _client, sessionId) =>
    queryClient.refetchQueries({ queryKey: queryKeys.sessionStream(sessionId), exact: true }, { cancelRefetch: false }),
  questionResolved(queryClient, sessionId, { requestId, outcome, answers }) {
    // The form of an abandoned question stays open, because its answer can still be sent as a prompt.
    if (outcome === 'abandoned' || isAnswerOnItsWay(queryClient, requestId)) return
    // Only the window in which the words were typed takes them over: it may just have declined to send them.
    if (storedDrafts.isOfThisWindow(requestId)) moveWordsToComposer(sessionId, requestId, answers)
  },
}
