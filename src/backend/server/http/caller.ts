import type { ConnectionRole } from '#common/server/access.ts'
import { isClientId } from '#common/server/http.ts'
import type { RequestContext } from '../request-context.ts'
import type { VerifiedRemoteSession } from './remote-session-token.ts'

/** The context of a request, which tells its handler who is calling. */
export function contextOf(
  { sessionId, role, userId }: VerifiedRemoteSession,
  clientId: unknown,
  connectedSessionIds: () => ReadonlySet<string>,
): RequestContext {
  return {
    role: role as ConnectionRole,
    ownerAccountDeviceUserId: userId,
    sessionId,
    connectedSessionIds,
    ...(isClientId(clientId) && { callerId: clientId, connection: connectionOf(clientId, sessionId) }),
  }
}

/**
 * Identifies a page by its own id and its session, equally for its requests and its socket. So a page of another
 * session can't pass for it.
 */
export const connectionOf = (clientId: string, sessionId: string) => ({
  connectionId: `ws:${sessionId}:${clientId}`,
  principal: `session:${sessionId}`,
})
