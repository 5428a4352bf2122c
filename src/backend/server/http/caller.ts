import type { ConnectionRole } from '#common/server/access.ts'
import { isClientId } from '#common/server/http.ts'
import type { RequestContext } from '../request-context.ts'
import type { VerifiedRemoteSession } from './remote-session-token.ts'

/** The caller of a request, as its handler sees it. */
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

/** The same for a page's requests and its socket. Another session's page can't pass for it, whatever id it gives. */
export const connectionOf = (clientId: string, sessionId: string) => ({
  connectionId: `ws:${sessionId}:${clientId}`,
  principal: `session:${sessionId}`,
})
