import type { PairedDevice } from '#common/remote-access/tunnel.ts'
import type { ConnectionRole } from '#common/server/access.ts'
import type { RemoteSession } from '#backend/storage/tables/remote-sessions.ts'

/** Lists every session that still has access, also those of browsers that were signed in by the printed address. */
export function listPairedDevices(
  sessions: readonly RemoteSession[],
  callerSessionId: string | null,
  connectedSessionIds: ReadonlySet<string>,
): PairedDevice[] {
  return sessions
    .filter(({ revokedAt, expiresAt, forDesktops }) => !forDesktops && !revokedAt && Date.parse(expiresAt) > Date.now())
    .map(({ sessionId, role, label, userAgent, ipAddress, issuedAt, lastConnectedAt }) => ({
      id: sessionId,
      role: role as ConnectionRole,
      label,
      userAgent,
      ipAddress,
      pairedAt: issuedAt,
      lastConnectedAt,
      current: sessionId === callerSessionId,
      connected: connectedSessionIds.has(sessionId),
    }))
}
