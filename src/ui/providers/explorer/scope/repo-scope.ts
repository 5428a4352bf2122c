/*
 * Keeps track of where a provider is searched and through which connection that was chosen. Stored
 * scopes and identities are read back with checks, and `needsConfirmation` compares the stored
 * connection key with the one that `scopeConnectionKey` works out now. The rest turns scopes and
 * git remotes into named repositories and gives them labels. Repositories are held as text keys,
 * which `parseRepositoryKey` has to be able to read again.
 */
import { recordOf, textOf, textsOf } from '#common/json/read.ts'
import type { RepoRemote } from '#common/git/network.ts'
import { installationKey } from '#common/providers/addresses/base-urls.ts'
import { cloudProviderOfHost } from '#common/providers/addresses/hosts.ts'
import { matchRemoteUrlToConnections } from '#common/providers/addresses/match-remote.ts'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { normalizeLinkRepo } from '#common/providers/remotes/link-repos.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { connectionFingerprint } from '#ui/foundation/providers/connections.ts'
import { parseRepositoryKey, repositoryKey, type NamedRepository } from './repository-key.ts'

/**
 * Both the type of `mode` and the check of stored values come from this list, so a mode taken out
 * of it makes stored scopes of that mode fall back to `anyRepository`.
 */
const scopeModes = ['any', 'orvane', 'custom'] as const

/** The repositories in which a provider is searched: any, those of this machine, or chosen ones. */
export interface RepoScope {
  mode: (typeof scopeModes)[number]
  /** The repositories by their `repositoryKey`. */
  repos: ReadonlySet<string>
  /** Any repository of that organization. */
  org?: string
}

/** The connection under which somebody chose repositories. Another one may not see them, or see others of their names. */
export interface SelectionIdentity {
  providerId: ProviderId
  /**
   * Compared as a whole with what `scopeConnectionKey` gives. If the form of that key changes,
   * identities stored earlier no longer match and the person is asked to confirm again.
   */
  connectionKey: string
}

export const anyRepository: RepoScope = { mode: 'any', repos: new Set() }

export function readRepoScope(stored: unknown): RepoScope {
  const { mode, repos, org: named } = recordOf(stored) ?? {}
  // An unknown mode discards the stored repositories as well, since without it nothing tells how
  // they were meant.
  const known = scopeModes.find((each) => each === mode)
  // An organization counts only together with `any`; in the other modes it is dropped.
  const org = known === 'any' ? textOf(named) : undefined
  return known ? { mode: known, repos: new Set(textsOf(repos)), ...(org && { org }) } : anyRepository
}

export function readSelectionIdentity(stored: unknown, providerId: ProviderId): SelectionIdentity | undefined {
  const record = recordOf(stored)
  const connectionKey = textOf(record?.connectionKey)
  return connectionKey && record?.providerId === providerId ? { providerId, connectionKey } : undefined
}

/**
 * The fixed locale keeps the order, and with it the connection key, independent of the person's
 * language.
 */
const byText = (one = '', other = '') => one.localeCompare(other, 'en')

/** What reads the scope now. Nothing when that can't be told. */
export function scopeConnectionKey(scope: RepoScope, provider: ProviderSummary): string | undefined {
  if (!provider.connected) return undefined
  // Here a single connection serves every repository, so the key does not depend on the scope.
  if (!isSelfHostedProvider(provider.id)) {
    const key = connectionFingerprint(provider)
    return key ? JSON.stringify({ kind: 'connection', key }) : undefined
  }
  // At self-hosted providers the key is made up from the installations of the chosen repositories,
  // so there is none for the other modes.
  if (scope.mode !== 'custom') return undefined
  const keyOf = (address: string | undefined) => installationKey(provider.id, address)
  const installations = [...scope.repos].map((key) => keyOf(parseRepositoryKey(key)?.installation))
  // One entry for each installation, however many repositories lie there. Three repositories on
  // two installations give two entries.
  const owners = [...new Set(installations)].map((key) => {
    // A repository key without a readable installation matches no connection, instead of matching
    // those that lack an installation too.
    const serving = provider.connections.filter(({ installation }) => key && keyOf(installation) === key)
    // Exactly one connection has to serve the installation. With none, or with two, it is open
    // which one would read the repositories.
    return serving.length === 1 ? JSON.stringify([key, [serving[0]!.tokenId]]) : undefined
  })
  // A single unclear installation leaves the whole scope without a key.
  return owners.includes(undefined)
    ? undefined
    : JSON.stringify({ kind: 'installations', owners: owners.toSorted(byText) })
}

/** Chosen repositories are searched only through the connection that the person saw them with. */
export function needsConfirmation(
  scope: RepoScope,
  identity: SelectionIdentity | undefined,
  provider: ProviderSummary,
): boolean {
  if (scope.mode !== 'custom' || identity === undefined) return false
  // An undefined key differs from the stored one too, so a provider that is not connected also
  // needs confirmation.
  return identity.connectionKey !== scopeConnectionKey(scope, provider)
}

/**
 * Keys that cannot be parsed are passed over. An empty result can therefore mean any repository as
 * well as none chosen.
 */
export const repositoriesOfScope = ({ mode, repos }: RepoScope): NamedRepository[] =>
  mode === 'any' ? [] : [...repos].flatMap((key) => parseRepositoryKey(key) ?? [])

/** The provider's repositories that are on this machine. */
export function localRepositories(remotes: readonly RepoRemote[], provider: ProviderSummary): NamedRepository[] {
  const { connections, id } = provider
  const found = remotes.flatMap((remote) => {
    const { host, owner, repoName: name } = normalizeLinkRepo(remote, id)
    if (!owner || !name || !host) return []
    // A cloud provider is recognized by the remote's host alone; a self-hosted one needs a
    // connection that matches the remote's address.
    if (!isSelfHostedProvider(id)) return cloudProviderOfHost(host) === id ? { owner, name } : []
    const [connection] = matchRemoteUrlToConnections(connections, remote.url, id)
    return connection ? { owner, name, ...(connection.installation && { installation: connection.installation }) } : []
  })
  // Remotes that differ only in upper and lower case become one repository. It keeps the position
  // of the first and the spelling of the last.
  return [...new Map(found.map((each) => [repositoryKey(each).toLowerCase(), each])).values()]
}

/**
 * The order of the checks decides. A pending confirmation hides everything else, and an
 * organization has to come before `any`, the mode it is stored with.
 */
export function repoScopeLabel(t: Translator, { mode, repos, org }: RepoScope, isToConfirm: boolean): string {
  if (isToConfirm) return t('launcher.explorer.repos.confirm')
  if (org) return t('launcher.explorer.repos.ofOrganization', { org })
  if (mode === 'any') return t('taskDetail.addDialog.provider.anyRepo')
  const [first, ...others] = repos
  // Comes before the check for `orvane`, so that mode also asks for a choice as long as it has no
  // repositories.
  if (first === undefined) return t('launcher.explorer.repos.pick')
  if (mode === 'orvane') return t('launcher.explorer.repos.orvane')
  if (others.length > 0) return t('launcher.explorer.repos.countLabel', { count: repos.size })
  const named = parseRepositoryKey(first)
  // A key that cannot be parsed is shown as it is.
  return named ? repositoryLabel(named) : first
}

/**
 * The installation is shown without its scheme, and only if there is one, so that repositories of
 * the same name on two installations can be told apart.
 */
export const repositoryLabel = ({ owner, name, installation }: NamedRepository): string =>
  `${owner}/${name}${installation ? ` · ${installation.replace(/^https?:\/\//i, '')}` : ''}`
