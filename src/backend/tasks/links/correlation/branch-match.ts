/** Finds out where to ask for the pull requests of a worktree's branch, and which of the answers belong to it. */
import { providerIdForHost } from '#common/providers/addresses/hosts.ts'
import { pullRequestIdentityKey } from '#common/providers/addresses/link-keys.ts'
import { isProjectScopedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ListedProvider } from '#common/providers/remotes/link-hosts.ts'
import {
  linkMatchesRepo,
  linkMatchesRepoIdentity,
  remoteRenameKey,
  repoListingMatchesRemotes,
  type RenameMap,
} from '#common/providers/remotes/link-matching.ts'
import {
  connectionHostForRemote,
  normalizeLinkRepo,
  splitOwnerAndProject,
} from '#common/providers/remotes/link-repos.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import { isSameText } from '#common/text/compare-text.ts'
import type { BranchLookup, BranchReadResult } from '../lookups/branch-reads.ts'
import type { CanonicalIdentities } from '../lookups/repository-identities.ts'
import type { CorrelationContext, HostedRemote } from './correlation-cache.ts'

interface Repository {
  providerId: ProviderId
  host: string | undefined
  owner: string
  repo: string
}

export interface BranchMatchPlan {
  targets: BranchLookup[]
  remotes: HostedRemote[]
  canonical: RenameMap
  /** The repositories of which the remotes are forks. A clone of a fork often has no remote for the original. */
  parents: Repository[]
  /**
   * Whether the branch lies in a repository that the connected account can't see. Finding no pull request there then
   * proves nothing.
   */
  isHidden: boolean
}

export type MergedPullRequestRow = ProviderPullRequestRow & { baseRemotes: string[] }

export interface BranchMatches {
  open: ProviderPullRequestRow[]
  merged: MergedPullRequestRow[]
}

export interface BranchMatchFacts extends CanonicalIdentities {
  providers: readonly ListedProvider[]
  /** The default branches by the remote's name. */
  defaultBranches: ReadonlyMap<string, string>
}

/** Whether a provider finds a fork's branch by its owner. */
const findsForkBranches = (providerId: ProviderId) =>
  !isProjectScopedProvider(providerId) && providerId !== 'bitbucketServer'

function toLookup({ providerId, host, owner, repo }: Repository, branch: string, headOwner?: string): BranchLookup {
  const { org, project } = isProjectScopedProvider(providerId) ? splitOwnerAndProject(owner) : { org: owner }
  return { providerId, host, target: { owner: org, repo, branch, ...(project && { project }), headOwner } }
}

export function planBranchMatch(
  { remotes, upstream }: Pick<CorrelationContext, 'remotes' | 'upstream'>,
  branches: readonly string[],
  { providers, canonical, forks, hidden, defaultBranches }: BranchMatchFacts,
): BranchMatchPlan {
  const named = remotes.flatMap((remote) => {
    const providerId = providerIdForHost(remote.host, providers)
    if (!providerId || !providers.some(({ id, connected }) => id === providerId && connected)) return []
    const { owner, repoName } = normalizeLinkRepo(remote, providerId)
    if (!owner || !repoName) return []
    const { verdict, movedTo } = canonical.get(remoteRenameKey(remote)) ?? {}
    const repo = typeof verdict === 'object' ? verdict.canonical : repoName
    return [{ providerId, host: connectionHostForRemote(remote, providerId), owner, repo, ...movedTo, remote }]
  })
  const parents = named.flatMap(({ providerId, host, remote }) => {
    const parent = forks.get(remoteRenameKey(remote))?.parent
    return parent && findsForkBranches(providerId) ? [{ providerId, host, owner: parent.owner, repo: parent.name }] : []
  })

  // A branch that was pushed without an upstream may lie on any remote.
  const isPublished = upstream && branches.some((branch) => isSameText(branch, upstream.branch))
  const heads = isPublished ? named.filter(({ remote }) => remote.name === upstream.remote) : named
  const targets = heads.flatMap((head) => {
    const bases = [...named, ...parents].filter(
      ({ providerId, host, owner }) =>
        providerId === head.providerId &&
        host === head.host &&
        findsForkBranches(providerId) &&
        !isSameText(owner, head.owner),
    )
    return branches.flatMap((branch) => {
      // What is merged out of a trunk, into a release branch for one, is nobody's work in a worktree.
      if (branch === defaultBranches.get(head.remote.name)) return []
      return [toLookup(head, branch), ...bases.map((base) => toLookup(base, branch, head.owner))]
    })
  })
  const isHidden = heads.some(({ remote }) => hidden.has(remoteRenameKey(remote)))
  return { targets, remotes, canonical, parents, isHidden }
}

/** The remotes that lead to the pull request's base repository. */
export function baseRemotesOf(
  { providerId, pullRequest }: ProviderPullRequestRow,
  { remotes, canonical }: Pick<BranchMatchPlan, 'remotes' | 'canonical'>,
): string[] {
  const { repoOwner: owner, repoName, baseRepoCloneHttps: cloneHttps, baseRepoCloneSsh: cloneSsh } = pullRequest
  const isBase = (remote: HostedRemote) =>
    linkMatchesRepo(pullRequest, [remote], providerId) ||
    linkMatchesRepoIdentity(pullRequest, [remote], canonical, providerId, { confirmedRenamesOnly: true }) ||
    repoListingMatchesRemotes({ owner, repoName, cloneHttps, cloneSsh }, [remote], providerId)
  return remotes.filter(isBase).map(({ name }) => name)
}

export function selectBranchMatchPullRequests(
  plan: BranchMatchPlan,
  results: ReadonlyMap<BranchLookup, BranchReadResult>,
  { includeMerged }: { includeMerged: boolean },
): BranchMatches {
  const rows = plan.targets.flatMap((target) => {
    const result = results.get(target)
    return result?.status === 'proven' ? result.pullRequests : []
  })
  const matches: BranchMatches = { open: [], merged: [] }
  for (const [row] of Map.groupBy(rows, (one) => pullRequestIdentityKey(one.providerId, one.pullRequest)).values()) {
    const { pullRequest } = row!
    const status = pullRequestStatus(pullRequest)
    if (status === 'closed' || (status === 'merged' && !includeMerged)) continue
    const baseRemotes = baseRemotesOf(row!, plan)
    const isOfParent = plan.parents.some(
      ({ owner, repo }) => isSameText(owner, pullRequest.repoOwner) && isSameText(repo, pullRequest.repoName),
    )
    if (baseRemotes.length === 0 && !isOfParent) continue
    if (status === 'merged') matches.merged.push({ ...row!, baseRemotes })
    else matches.open.push(row!)
  }
  return matches
}
