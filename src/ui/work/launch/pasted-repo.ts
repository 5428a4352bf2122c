import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { RepoRemote } from '#common/git/network.ts'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import { parseItemLink, providerIdForUrl } from '#common/providers/addresses/link-keys.ts'
import { cloneAddressOf } from '#common/providers/addresses/repository-pages.ts'
import { linkMatchesRepo } from '#common/providers/remotes/link-matching.ts'
import type { ProviderPullRequest } from '#common/providers/rows.ts'
import type { BranchChoice } from '#ui/foundation/links/launch-strategy.ts'
import type { Paste, PasteTarget } from '../composer/paste-record.ts'

export interface LaunchRepoState {
  repos: readonly (Pick<RepoRecord, 'id' | 'path'> & { remotes: readonly RepoRemote[] })[]
  /** The list of repositories is still being read. */
  reposLoading: boolean
  hasCodeHostingProvider: boolean
}

export type PastedRepoClass =
  | { kind: 'none' }
  | { kind: 'repo'; repoId: string; repoPath: string }
  | { kind: 'resolving'; name: string }
  | { kind: 'clone'; cloneUrl: string; name: string }

/** The default place: a new worktree, on a new branch from the default branch. */
export const defaultBranchChoice: BranchChoice = {
  strategy: 'new-branch',
  branch: null,
  worktree: true,
  branchName: '',
}

export const nameOfCloneUrl = (url: string): string => /([^/:]+?)(?:\.git)?\/*$/.exec(url)?.[1] ?? url

function isIn(paste: Paste, remotes: readonly RepoRemote[]): boolean {
  const { url } = paste.link
  const { providerId = paste.link.providerId ?? providerIdForUrl(url), repoName, repoOwner } = paste.repo ?? {}
  if (!providerId) return false
  const address = parseItemLink(url, providerId)
  const item = { url, repoName: repoName ?? address?.repo, repoOwner: repoOwner ?? address?.owner }
  return linkMatchesRepo(item, remotes, providerId as Parameters<typeof linkMatchesRepo>[2])
}

/** Whether the repository that a link names is on this machine, or could be cloned. */
export function classifyPastedRepo(paste: Paste, state: LaunchRepoState): PastedRepoClass {
  const { repo } = paste
  if (!repo) return { kind: 'none' }
  const tracked = state.repos.find(({ remotes }) => isIn(paste, remotes))
  if (tracked) return { kind: 'repo', repoId: tracked.id, repoPath: tracked.path }
  if (state.reposLoading) return { kind: 'resolving', name: repo.repoName ?? '' }
  if (!state.hasCodeHostingProvider || !repo.url || !repo.repoName) return { kind: 'none' }
  if (parseWebUrl(repo.url)) return { kind: 'clone', cloneUrl: cloneAddressOf(repo.url), name: repo.repoName }
  // The pull request itself names its repository.
  return paste.kind === 'pr' ? { kind: 'resolving', name: repo.repoName } : { kind: 'none' }
}

/**
 * The branch of a pull request, in the fork that it comes from. A branch of the same name in the target repository is
 * other work.
 */
export function headChoiceOf(pullRequest: ProviderPullRequest): BranchChoice | undefined {
  const { headBranch, baseBranch, headRepo, headRepoUnknown } = pullRequest
  if (!headBranch || headRepoUnknown) return undefined
  const { owner = '', cloneHttps, cloneSsh, isFork } = headRepo ?? {}
  const fork = isFork && { headRepo: { owner, ...(cloneHttps && { cloneHttps }), ...(cloneSsh && { cloneSsh }) } }
  return {
    strategy: 'pr-branch',
    branch: headBranch,
    worktree: true,
    branchName: '',
    ...(baseBranch && { baseBranch }),
    ...fork,
  }
}

/** Where a task works for a pasted link. `pullRequest` is the provider's record, for a link to a pull request. */
export function resolvePastedLaunchTarget(
  paste: Paste,
  state: LaunchRepoState,
  pullRequest: ProviderPullRequest | undefined,
  strategy: BranchChoice | undefined,
): PasteTarget | undefined {
  const headChoice = pullRequest && headChoiceOf(pullRequest)
  if (paste.kind === 'pr' && !headChoice) return undefined
  const choice = headChoice ?? strategy ?? defaultBranchChoice
  const found = classifyPastedRepo(paste, state)
  if (found.kind === 'repo') {
    return { kind: 'repo', repoId: found.repoId, repoPath: found.repoPath, strategy: choice }
  }
  const ofPullRequest = pullRequest?.baseRepoCloneHttps ?? pullRequest?.baseRepoCloneSsh
  const cloneUrl = ofPullRequest ?? (found.kind === 'clone' ? found.cloneUrl : undefined)
  if (!cloneUrl) return undefined
  const known = found.kind === 'clone' ? found.name : paste.repo?.repoName
  return { kind: 'clone', cloneUrl, name: known ?? nameOfCloneUrl(cloneUrl), strategy: choice }
}
