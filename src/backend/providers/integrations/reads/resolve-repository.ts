/*
 * Works out which repository a git remote leads to and what its host calls it now. `resolve`
 * parses the URL, opens a connection, checks that the remote belongs to the connected host and
 * extracts owner, name and project before it asks for the repository. An answer goes through
 * `toIdentity`, an error through `explainFailure`. The order matters: a remote of another host
 * must be turned away before its path is looked up through this connection, where it could name a
 * different repository.
 */
import { parseAzureDevOpsPath } from '#backend/git/providers/remotes/azure-devops-path.ts'
import {
  builtInRemoteProviders,
  loadCustomRemoteProviders,
  matchRemoteProvider,
} from '#backend/git/providers/remotes/provider-matchers.ts'
import { parseGitUrl } from '#backend/git/records/git-url.ts'
import { toError } from '#common/async/cancellation.ts'
import { isSelfHostedIntegration, type IntegrationId } from '#common/providers/integration-ids.ts'
import { completenessWarnings, type IntegrationWarning } from '#common/providers/reads/integration-warnings.ts'
import { remoteKindsByIntegration } from '#common/providers/remote-kinds.ts'
import { AuthenticationError, ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import type { GitHostIntegration } from '../git-host/git-host-integration.ts'
import type { RepositoryInfo, RepositoryReference } from '../git-host/hook-types.ts'
import { openGitHostRead, type ReadContext, type ReadTarget } from './read-context.ts'
import { failureWarning, notConnectedWarning, type ReadOrigin } from './read-warnings.ts'
import { remoteConfigsForProvider } from './remote-configs.ts'

/** The repository's present name at its host. `renamed` is set when the remote has another one. */
export interface RepositoryIdentity {
  providerId: IntegrationId
  domain: string
  owner: string
  name: string
  project?: string
  renamed: boolean
  /**
   * Absent when the host's answer doesn't tell, which is not the same as false.
   */
  isFork?: boolean
  parent?: { owner: string; name: string; project?: string }
}

/** The result. `undetermined`: the host could not be asked, which says nothing about the repository. */
export type IntegrationResolution =
  | { status: 'resolved'; identity: RepositoryIdentity }
  | { status: 'not-found' | 'host-mismatch' | 'invalid-remote-url' | 'unsupported-provider' }
  | { status: 'unauthorized' | 'undetermined'; warning?: IntegrationWarning }

export interface ResolveRepositoryOptions extends ReadTarget {
  remoteUrl: string
  /** The host that belongs to the remote, as the caller found out. It may differ from the one for SSH. */
  host?: string
}

/** Asks the host to which repository a git remote leads, so that a renamed repository or a fork is recognised. */
export async function resolveRepository(
  context: ReadContext,
  options: ResolveRepositoryOptions,
): Promise<{ resolution: IntegrationResolution }> {
  return { resolution: await resolve(context, options) }
}

async function resolve(context: ReadContext, options: ResolveRepositoryOptions): Promise<IntegrationResolution> {
  const { providerId, connectionId, remoteUrl } = options
  const kind = remoteKindsByIntegration[providerId]
  if (!kind) return { status: 'unsupported-provider' }
  const remote = parseGitUrl(remoteUrl.trim())
  if (!remote.domain || !remote.path) return { status: 'invalid-remote-url' }

  const isSelfHosted = isSelfHostedIntegration(providerId)
  // Without a connection id, a self-hosted connection has to be found by its domain, so the best
  // known host stands in for a missing one. In other cases just the caller's own `domain` is
  // passed on.
  const domain =
    isSelfHosted && connectionId === undefined ? (options.domain ?? options.host ?? remote.domain) : options.domain
  const { integration, report } = await openGitHostRead(context, { ...options, domain }, 'repository resolution', true)
  if (!integration) return { status: 'unauthorized', warning: report.warnings[0] }
  // Compares bare hostnames, so a different port or scheme is no mismatch.
  if (isSelfHosted && hostnameOf(options.host ?? remote.domain) !== hostnameOf(integration.domain))
    return { status: 'host-mismatch' }

  // Passing the remote's domain as the host assigns it to this provider, even when no configured
  // remote mentions it.
  const custom = isSelfHosted
    ? loadCustomRemoteProviders(remoteConfigsForProvider(context, { providerId }, remote.domain))
    : []
  const installationPath = isSelfHosted ? installationPathOf(context, integration, connectionId) : ''
  // A server below a context path has that path in its HTTP remotes, and it must go before the
  // owner is read. With the path 'scm', 'scm/team/app' loses 3 + 1 characters and becomes
  // 'team/app'. Other schemes keep their path. Azure DevOps keeps it too, because its virtual
  // directory is parsed from the path further down.
  const isBelow =
    kind !== 'azure-devops' && remote.scheme.startsWith('http') && remote.path.startsWith(`${installationPath}/`)
  const path = isBelow ? remote.path.slice(installationPath.length + 1) : remote.path
  const findProvider = (domain: string) =>
    matchRemoteProvider([...builtInRemoteProviders, ...custom], remoteUrl, domain, path)
  // A remote of a cloud provider may use a host that matches nothing, as with SSH, so the caller's
  // host gets a second try. Self-hosted providers don't need it, as their remote's domain was
  // assigned above.
  const provider = findProvider(remote.domain) ?? (isSelfHosted ? undefined : findProvider(options.host ?? ''))
  // Built-in matchers must go with cloud providers and custom ones with self-hosted providers. A
  // remote at a public host is thus not resolved through a self-hosted connection of the same
  // kind.
  if (provider?.id !== kind || provider.custom !== isSelfHosted) return { status: 'host-mismatch' }
  // The host fits, but the path doesn't describe a repository.
  if (!provider.repoDesc) return { status: 'invalid-remote-url' }

  const { owner, name, project } = provider.repoDesc
  const virtualDirectory =
    kind === 'azure-devops' && isSelfHosted ? parseAzureDevOpsPath(path)?.virtualDirectory : undefined
  const reference = { connectionId, owner, name, project, virtualDirectory }
  try {
    const repository = await integration.getRepoInfo(reference)
    // No answer is not the same as a missing repository: 'not-found' is reserved for a
    // `ProviderNotFoundError`.
    if (!repository) return { status: 'undetermined', warning: notConnectedWarning(report.origin) }
    return { status: 'resolved', identity: toIdentity(integration, reference, repository) }
  } catch (error) {
    return explainFailure(integration, report.origin, reference, toError(error))
  }
}

const hostnameOf = (address: string) => URL.parse(address.includes('://') ? address : `https://${address}`)?.hostname

/** The context path of the connection's server, without the slashes around it. */
function installationPathOf(
  context: ReadContext,
  { id, domain }: GitHostIntegration,
  connectionId: string | undefined,
): string {
  // A connection id selects exactly that connection. Without one, several may share the domain,
  // and the primary one wins over the first.
  const connections = context
    .getConfigured(id)
    .filter((connection) => (connectionId ? connection.id === connectionId : connection.domain === domain))
  const { baseUrl = '' } = connections.find(({ primary }) => primary) ?? connections[0] ?? {}
  return URL.parse(baseUrl)?.pathname.replace(/^\/+|\/+$/g, '') ?? ''
}

function toIdentity(
  { id: providerId, domain }: GitHostIntegration,
  reference: RepositoryReference,
  repository: RepositoryInfo,
): RepositoryIdentity {
  const { namespace: owner, name, project, isFork, parent } = repository
  // If the host's answer says at which name it was read, that name is the one to compare with, not
  // the reference.
  const asked = repository.readAt ?? reference
  // Projects are compared only if both sides have one. Otherwise a remote without a project would
  // look renamed as soon as the host reports one.
  const keptProject = project === undefined || asked.project === undefined || namesEqual(project, asked.project)
  return {
    providerId,
    domain,
    owner,
    name,
    ...(project !== undefined && { project }),
    renamed: !(namesEqual(owner, asked.owner) && namesEqual(name, asked.name) && keptProject),
    ...(isFork !== undefined && { isFork }),
    ...(parent && {
      parent: { owner: parent.namespace, name: parent.name, ...(parent.project && { project: parent.project }) },
    }),
  }
}

/**
 * Separates what the host said about the repository from what merely went wrong: a missing
 * repository is a definite answer, a refusal is 'unauthorized', and the rest stays 'undetermined'.
 */
async function explainFailure(
  integration: GitHostIntegration,
  origin: ReadOrigin,
  reference: RepositoryReference,
  error: Error,
): Promise<IntegrationResolution> {
  if (ProviderNotFoundError.is(error)) return { status: 'not-found' }
  // Must run before the error is sorted further, because it throws on a caller's abort, which
  // would otherwise be returned as 'undetermined'.
  const warning = failureWarning(origin, error)
  if (!AuthenticationError.is(error)) return { status: 'undetermined', warning }
  // When it fails too, the refusal concerns the credential as a whole, and the plain warning says just that.
  const failure = await integration.settleRepositoryRefusal(reference, error).catch(() => undefined)
  // Wrapped as the metadata of a partial read, so that `completenessWarnings` words this refusal
  // as it does those of other reads.
  const metadata = failure && { completeness: 'partial' as const, failures: [failure] }
  const [scoped] = completenessWarnings(origin.providerId, origin.domain, origin.connectionId, metadata).warnings
  return { status: 'unauthorized', warning: scoped ?? warning }
}
