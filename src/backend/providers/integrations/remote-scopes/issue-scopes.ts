/**
 * Finds out where to look for an issue that a task names by its number alone, from the remotes of the task's
 * repositories.
 */
import { connectionBaseUrl, installationKey } from '#common/providers/addresses/base-urls.ts'
import { cloudProviderOfHost, isAzureSshHost, providerIdForHost } from '#common/providers/addresses/hosts.ts'
import { isSelfHostedProvider, providerHasTrait, type ProviderId } from '#common/providers/provider-ids.ts'
import {
  hostnameOf,
  type LinkRemote,
  type ListedProvider,
  parseHttpRemote,
  resolveLinkHosts,
} from '#common/providers/remotes/link-hosts.ts'
import { remoteRenameKey, type RenameMap } from '#common/providers/remotes/link-matching.ts'
import {
  connectionHostForRemote,
  normalizeLinkRepo,
  parseSelfHostedRemote,
  splitOwnerAndProject,
} from '#common/providers/remotes/link-repos.ts'
import { sameAzureName } from '#backend/providers/clients/azure/model/addresses.ts'
import { type KnownPullRequest, renamedRepoNameForRemote } from './branch-matching.ts'

/**
 * `host` is set for self-hosted providers only, and `project` for Azure and servers. `org` may
 * hold a path, as in `x/y` for a nested group.
 */
export interface IssueScope {
  providerId: ProviderId
  org: string
  repo?: string
  project?: string
  host?: string
}

type NamedRemote = LinkRemote & { host: string; owner: string; repoName: string }

/**
 * Empty strings fail as well as missing ones, so the code after this guard can use host, owner and
 * name unchecked.
 */
const isNamed = (remote: LinkRemote): remote is NamedRemote => Boolean(remote.host && remote.owner && remote.repoName)

export function issueScopeForRemote(
  remote: LinkRemote,
  pullRequests: readonly KnownPullRequest[],
  renames: RenameMap | undefined,
  providers: readonly ListedProvider[],
): IssueScope | undefined {
  const providerId = providerIdForHost(remote.host, providers)
  if (!isNamed(remote) || !providerId) return undefined
  // A remote that has a `baseUrl` counts as resolved. The empty list then makes the default apply,
  // which is the remote itself.
  const [resolved = remote] = remote.baseUrl ? [] : resolveLinkHosts([remote], providers)
  const { owner, repoName } = normalizeLinkRepo(resolved, providerId)
  const repo = renamedRepoNameForRemote(remote, pullRequests, renames) ?? repoName

  if (providerId === 'azure') {
    // Splits at the first slash: `acme/My Web` gives org `acme` and project `My Web`. An owner
    // without a slash names no project, so there is no scope.
    const [, org, project] = /^([^/]+)\/(.+)$/.exec(owner) ?? []
    return org && project ? { providerId, org, repo, project } : undefined
  }
  if (!isSelfHostedProvider(providerId)) return { providerId, org: owner, repo }
  const host = connectionHostForRemote(resolved, providerId)
  if (!host) return undefined
  if (!providerHasTrait(providerId, 'issueScopeCarriesRepo')) return { providerId, org: owner, repo, host }
  // An address may leave out the project when it is named like the repository. For owner `Team`
  // and repository `Web` the project becomes `Web`.
  const { org, project = repo } = splitOwnerAndProject(owner)
  return owner.endsWith('/') ? undefined : { providerId, org, repo, project, host }
}

/**
 * The places for an issue. A second repository of the same project on an Azure DevOps Server mostly has the same work
 * items, so it is asked last.
 */
export function issueScopesForRemotes(
  remotes: readonly LinkRemote[],
  pullRequests: readonly KnownPullRequest[],
  renames: RenameMap | undefined,
  providers: readonly ListedProvider[],
): IssueScope[] {
  // Maps keep the order of insertion, so each group follows the order of the remotes. Both are
  // checked for a key, because a scope may have landed in either.
  const main = new Map<string, IssueScope>()
  const deferred = new Map<string, IssueScope>()
  const seenOrganizations = new Set<string>()

  for (const remote of resolveLinkHosts(remotes, providers).filter(isNamed)) {
    const providerId = providerIdForHost(remote.host, providers)
    if (!providerId) continue
    const { key, scope, organizationKey } =
      (providerHasTrait(providerId, 'issueScopeCarriesRepo')
        ? serverProjectScope(remote, providerId, renames, providers)
        : providerId === 'azure'
          ? azureProjectScope(remote)
          : cloudRepositoryScope(remote, renamedRepoNameForRemote(remote, pullRequests, renames))) ?? {}
    if (!key || !scope || main.has(key) || deferred.has(key)) continue
    // Only `serverProjectScope` gives an `organizationKey`, so other scopes are never deferred.
    // With repositories a and b of one project and a GitLab remote after them, the answer is a,
    // GitLab, b.
    const comesLast = scope.repo && organizationKey && seenOrganizations.has(organizationKey)
    ;(comesLast ? deferred : main).set(key, scope)
    // Recorded after the check above; otherwise the first repository of a project would defer
    // itself.
    if (organizationKey) seenOrganizations.add(organizationKey)
  }
  return [...main.values(), ...deferred.values()]
}

type KeyedScope = { key: string; scope: IssueScope; organizationKey?: string } | undefined

function serverProjectScope(
  remote: NamedRemote,
  providerId: ProviderId,
  renames: RenameMap | undefined,
  providers: readonly ListedProvider[],
): KeyedScope {
  // A scope that is stored with the renames wins over one parsed from the address. The fallback
  // gets no pull requests and no renames, so the repository keeps the name it has in the remote.
  const known = renames?.get(remoteRenameKey(remote))?.issueScope
  const scope = known ? { providerId, ...known } : issueScopeForRemote(remote, [], undefined, providers)
  const host = connectionHostForRemote(remote, providerId)
  if (!scope || !host) return undefined
  const parsed = parseSelfHostedRemote({ url: host, baseUrl: remote.baseUrl }, providerId)
  const isAsParsed = parsed && sameAzureName(parsed.owner, scope.org) && sameAzureName(parsed.project, scope.project)
  const base = isAsParsed ? [new URL(host).origin, ...parsed.directory].join('/') : host
  const organizationKey = [
    providerId,
    installationKey(providerId, base),
    `${scope.org}:${scope.project ?? ''}`.toLowerCase(),
  ].join(':')
  return {
    key: scope.repo ? [host, organizationKey, scope.repo].join(':') : organizationKey,
    scope: { ...scope, host },
    organizationKey,
  }
}

function azureProjectScope(remote: NamedRemote): KeyedScope {
  const url = remote.url?.trim() ?? ''
  const isSsh = isAzureSshHost(remote.host) && /^(?:ssh:\/\/[^/]+\/|[^/:]+:)v3\//i.test(url)
  if (!isSsh && !/^https?:\/\//i.test(url)) return undefined
  const { org, project } = splitOwnerAndProject(normalizeLinkRepo(remote, 'azure').owner)
  if (!org || !project || org.includes('/')) return undefined
  // The repository is left out and the key is lowercased, so all repositories and spellings of a
  // project fall together. The scope keeps the spelling of the first remote.
  return { key: `azure:${org}:${project}`.toLowerCase(), scope: { providerId: 'azure', org, project } }
}

/**
 * The key keeps its case, so `acme/app` and `Acme/app` are two scopes. A host that belongs to no
 * cloud provider gives undefined.
 */
function cloudRepositoryScope({ host, owner, repoName }: NamedRemote, renamed: string | undefined): KeyedScope {
  const providerId = cloudProviderOfHost(host)
  const repo = renamed ?? repoName
  return providerId && { key: [providerId, owner, repo].join(':'), scope: { providerId, org: owner, repo } }
}

export function enterpriseIssueScopesForRemotes(
  remotes: readonly LinkRemote[],
  providers: readonly ListedProvider[],
  renames: RenameMap | undefined,
  resolveHost?: (remote: LinkRemote) => string | undefined,
): IssueScope[] {
  const scopes = new Map<string, IssueScope>()
  for (const remote of resolveLinkHosts(remotes, providers).filter(isNamed)) {
    if (providerIdForHost(remote.host, providers) !== 'githubEnterprise') continue
    const host = resolveHost?.(remote)
    // With a resolver, a remote whose host it can't tell is dropped. Without one, the scope is
    // kept and has no `host`.
    if (resolveHost && !host) continue
    const verdict = renames?.get(remoteRenameKey(remote))?.verdict
    const repo = typeof verdict === 'object' ? verdict.canonical : remote.repoName
    scopes.set(`${host ?? ''}:${remote.owner}/${repo}`, {
      providerId: 'githubEnterprise',
      org: remote.owner,
      repo,
      ...(host && { host }),
    })
  }
  return [...scopes.values()]
}

/**
 * Finds the integrations for remotes. With provider ids, only those of these providers, and GitHub Enterprise where a
 * working connection belongs to the host.
 */
export function matchRemotesToIntegrations(
  remotes: readonly LinkRemote[],
  pullRequests: readonly KnownPullRequest[],
  renames: RenameMap | undefined,
  providers: readonly ListedProvider[] = [],
  providerIds?: readonly ProviderId[],
): IssueScope[] {
  const scopes = issueScopesForRemotes(remotes, pullRequests, renames, providers)
  // Without provider ids the answer ends here, and the Enterprise lookup below isn't done.
  if (!providerIds) return scopes
  const connections = providers.find(({ id, connected }) => id === 'githubEnterprise' && connected)?.connections ?? []
  // A set, so that two connections to the same origin count as one and don't make the host
  // ambiguous below. Pending connections are left out.
  const origins = new Set(
    connections.flatMap((connection) =>
      connection.status === 'pending' ? [] : (parseHttpRemote(connectionBaseUrl(connection))?.origin ?? []),
    ),
  )
  const resolveHost = (remote: LinkRemote) => {
    const origin = parseHttpRemote(remote.url)?.origin
    const matching = [...origins].filter((each) =>
      origin ? each === origin : hostnameOf(new URL(each).host) === hostnameOf(remote.host),
    )
    return matching.length === 1 ? matching[0] : undefined
  }
  return [...scopes, ...enterpriseIssueScopesForRemotes(remotes, providers, renames, resolveHost)].filter(
    ({ providerId }) => providerIds.includes(providerId),
  )
}
