/*
 * Translates the outcome of resolving a repository into the answer that callers read. Only a
 * resolved outcome carries an identity; the others have null and a status spelled with
 * underscores.
 */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { isAzureIntegration } from '#common/providers/integration-ids.ts'
import type { RepositoryResolution } from '#common/providers/read-answers.ts'
import { joinOwnerAndProject } from '#common/providers/remotes/link-repos.ts'
import type { IntegrationResolution } from '#backend/providers/integrations/reads/resolve-repository.ts'
import { toProviderWarnings } from './warnings.ts'

const statuses = {
  'not-found': 'not_found',
  'host-mismatch': 'host_mismatch',
  'invalid-remote-url': 'invalid_remote_url',
  'unsupported-provider': 'unsupported_provider',
  undetermined: 'undetermined',
} as const

export function toRepositoryResolution(resolution: IntegrationResolution): RepositoryResolution {
  if (resolution.status === 'unauthorized') {
    // The warning is optional. Without one the list is empty, refusal is undefined and the member
    // is left out of the answer.
    const [refusal] = toProviderWarnings(resolution.warning ? [resolution.warning] : [])
    return { status: 'unauthorized', identity: null, ...(refusal && { refusal }) }
  }
  if (resolution.status !== 'resolved') return { status: statuses[resolution.status], identity: null }
  const { providerId, domain: host, name: repo, project, renamed, isFork, parent } = resolution.identity
  // The project becomes part of the owner only for Azure integrations; for others it is dropped,
  // even if the identity has one.
  const owner = joinOwnerAndProject(resolution.identity.owner, isAzureIntegration(providerId) ? project : undefined)
  return {
    status: 'resolved',
    identity: withoutUndefined({ host, owner, repo, renamed, isFork, parent: parent && withoutUndefined(parent) }),
  }
}
