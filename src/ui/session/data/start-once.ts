import type { StartSessionRequest } from '#common/session/start-request.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'

/** Starts the session with this id, unless an earlier attempt whose answer was lost has started it. */
export async function startOnce(
  agent: Pick<BackendClient['agent'], 'startSession'>,
  request: StartSessionRequest & { sessionId: string },
): Promise<{ sessionId: string }> {
  try {
    return await agent.startSession(request)
  } catch (err) {
    // Ids are random, so a session with this id is the one that an earlier try has started.
    if (errorCodeOf(err) === 'session_id_taken') return { sessionId: request.sessionId }
    throw err
  }
}
