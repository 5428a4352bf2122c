import { integrationIdOf } from '#common/providers/integration-ids.ts'
import type { WriteTarget } from '#common/providers/write-requests.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { listProviders, type ConnectionAccess } from '../connections/access.ts'

export type WriteConnection = Omit<WriteTarget, 'owner' | 'repo'>

/**
 * Takes a lease for a named connection in its present state. Undefined when the connection doesn't exist, or the list
 * of connections can't be read.
 */
export async function takeWriteLease(access: ConnectionAccess, logger: ScopedLogger, target: WriteConnection) {
  const { connectionId, domain, expectedLogin } = target
  const providerId = integrationIdOf(target.providerId)!
  const isCredentialCurrent = access.watchCredential()
  const isCurrent = () =>
    isCredentialCurrent() && access.manager.getConfigured(providerId).some(({ id }) => id === connectionId)
  try {
    await listProviders(access)
  } catch (err) {
    logger.warn('a write found no provider connections', { err })
    return undefined
  }
  const route = { providerId, connectionId, domain, expectedLogin }
  return isCurrent() ? { route, isCurrent, isCredentialCurrent } : undefined
}
