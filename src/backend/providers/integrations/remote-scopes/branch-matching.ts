import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { LinkRemote } from '#common/providers/remotes/link-hosts.ts'
import {
  type LinkedItem,
  linkMatchesRepo,
  linkMatchesRepoIdentity,
  pullRequestRepositoryIdentities,
  remoteRenameKey,
  type RenameMap,
  sameRepositoryApartFromName,
} from '#common/providers/remotes/link-matching.ts'

export interface KnownPullRequest {
  providerId: ProviderId
  pullRequest: LinkedItem & { headBranch?: string | null }
}

export type BranchMatchDiagnostic =
  | { kind: 'none' | 'exact' }
  | { kind: 'rename-rescued'; canonicalRepo: string | undefined }
  | { kind: 'rename-ambiguous'; identities: number }

/**
 * Finds the pull requests of a branch in the repositories of some remotes. If there are none, those in a repository
 * under its new name, if that is clear.
 */
export function matchPullRequestsByBranch<Known extends KnownPullRequest>(
  pullRequests: readonly Known[],
  branch: string | null | undefined,
  remotes: readonly LinkRemote[],
  renames?: RenameMap,
): { matches: Known[]; diagnostic: BranchMatchDiagnostic } {
  const ofBranch = branch
    ? pullRequests.filter(({ pullRequest }) => pullRequest.headBranch?.toLowerCase() === branch.toLowerCase())
    : []
  const exact = ofBranch.filter(({ pullRequest, providerId }) => linkMatchesRepo(pullRequest, remotes, providerId))
  if (exact.length > 0) return { matches: exact, diagnostic: { kind: 'exact' } }

  const renamed = ofBranch.filter(({ pullRequest, providerId }) =>
    linkMatchesRepoIdentity(pullRequest, remotes, renames, providerId),
  )
  const identities = pullRequestRepositoryIdentities(renamed).size
  if (identities === 0) return { matches: [], diagnostic: { kind: 'none' } }
  if (identities > 1) return { matches: [], diagnostic: { kind: 'rename-ambiguous', identities } }
  return { matches: renamed, diagnostic: { kind: 'rename-rescued', canonicalRepo: renamed[0]?.pullRequest.repoName } }
}

/**
 * The present name of a remote's repository: what the host said, or else the only other name that occurs in its owner's
 * pull requests.
 */
export function renamedRepoNameForRemote(
  remote: LinkRemote,
  pullRequests: readonly KnownPullRequest[],
  renames: RenameMap | undefined,
): string | undefined {
  const verdict = renames?.get(remoteRenameKey(remote))?.verdict
  if (verdict === 'keep-literal') return undefined
  if (typeof verdict === 'object') return verdict.canonical
  if (pullRequests.some(({ pullRequest, providerId }) => linkMatchesRepo(pullRequest, [remote], providerId)))
    return undefined
  const candidates = pullRequests.filter(({ pullRequest, providerId }) =>
    sameRepositoryApartFromName(pullRequest, remote, providerId),
  )
  return pullRequestRepositoryIdentities(candidates).size === 1 ? candidates[0]?.pullRequest.repoName : undefined
}
