import { matchRemoteUrlToConnections } from '#common/providers/addresses/match-remote.ts'
import { integrationIdOf } from '#common/providers/integration-ids.ts'
import { isGitHostProvider, isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { RepositoryResolution } from '#common/providers/read-answers.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { toRepositoryResolution } from '../records/repository-resolution.ts'
import { listProviders, type ConnectionAccess } from './access.ts'

/** The result when the host can't be asked: the caller must rely on the remote's address. */
const heuristicResolution: RepositoryResolution = { status: 'undetermined', identity: null }

/** Asks the host to which repository a git remote leads. Never fails. */
export async function resolveRepository(
  access: ConnectionAccess,
  logger: ScopedLogger,
  { providerId, remoteUrl, host }: { providerId: ProviderId; remoteUrl: string; host?: string },
): Promise<RepositoryResolution> {
  if (!isGitHostProvider(providerId)) return { status: 'unsupported_provider', identity: null }
  try {
    const isCurrent = access.watchCredential()
    await listProviders(access)
    const listed = access.catalogue.listedConnections(providerId)
    // The host of an SSH remote may be an alias, which the caller has looked up.
    const serving = isSelfHostedProvider(providerId)
      ? [remoteUrl, host]
          .map((address) => (address ? matchRemoteUrlToConnections(listed, address, providerId) : []))
          .find((found) => found.length > 0)
      : listed
    if (!serving && listed.length > 0) return { status: 'host_mismatch', identity: null }
    const connectionId = access.catalogue.readConnectionFor(providerId, serving ?? [])?.tokenId
    const request = { providerId: integrationIdOf(providerId)!, remoteUrl, host, connectionId }
    const { resolution } = await access.manager.resolveRepository(request)
    return isCurrent() ? toRepositoryResolution(resolution) : heuristicResolution
  } catch (err) {
    logger.warn('repo resolve failed; falling back to heuristic', { providerId, err })
    return heuristicResolution
  }
}
