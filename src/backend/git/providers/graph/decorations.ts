/*
 * Gathers what is shown beside commits and turns it into two things: a key that tells when
 * decorations are stale, and a map from sha to the refs on that commit. Both work on the same
 * `DecorationState`, which is read once, with its parts requested in parallel. Tags are not part
 * of that state and come from the ref tips that the caller passes in.
 */
import { hash } from 'node:crypto'
import type { GitUser } from '#backend/git/config/types.ts'
import { splitBranchRemote, splitByRemoteNames, type _GitBranch } from '#backend/git/records/branch.ts'
import { getBranchId, getTagId, shortRefName, tagsPrefix } from '#backend/git/records/ref-names.ts'
import type { _GitRemote } from '#backend/git/records/remote.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import type { SubProviderContext } from '../context.ts'
import type { RowRefs } from './rows.ts'

/** What rows show beside the commits themselves. */
export interface DecorationState {
  defaultBranch: string | undefined
  head: { branch: string | undefined; sha: string | undefined; rebasing: boolean }
  user: GitUser | undefined
  branches: readonly _GitBranch[]
  remotes: readonly _GitRemote[]
  worktrees: readonly GitWorktree[]
}

export async function readDecorationState(
  { provider }: SubProviderContext,
  repoPath: string,
  signal?: AbortSignal,
): Promise<DecorationState> {
  const [defaultBranch, head, user, { values: branches }, remotes, worktrees] = await Promise.all([
    provider.branches.getLocalDefaultBranchName(repoPath, undefined, signal),
    provider.branches.getCurrentHead(repoPath, { sha: true }, signal),
    provider.config.getCurrentUser(repoPath),
    provider.branches.getBranches(repoPath, { sort: false }, signal),
    provider.remotes.getRemotes(repoPath),
    provider.worktrees.getWorktrees(repoPath),
  ])
  // The entry for a detached HEAD is no real branch, so it is dropped before anything is keyed or
  // grouped.
  return { defaultBranch, head, user, branches: branches.filter(({ detached }) => !detached), remotes, worktrees }
}

/** Changes when rows must be decorated anew although no ref has moved. */
export function graphDecorationKey(repoPath: string, state: DecorationState): string {
  // With a branch checked out, only its name enters the key, as `h:l:main`; the sha counts just
  // where HEAD has no branch. A new commit on the current branch therefore leaves the key as it
  // was.
  const { defaultBranch, head, user, branches, remotes, worktrees } = state
  const hasLocalDefault = branches.some(({ remote, name }) => !remote && name === defaultBranch)
  const main = worktrees.find(({ isDefault }) => isDefault)
  // The prefixes keep entries of different kinds apart: a starred local `x` gives `s:x`, a starred
  // remote one `s:r:x`. The main worktree is entered only when `repoPath` is a different one.
  const parts = [
    `d:${defaultBranch ?? ''}|${hasLocalDefault ? 's' : ''}`,
    `h:${head.branch ? 'l:' : ''}${head.branch ?? head.sha ?? ''}`,
    `u:${user?.name ?? ''}|${user?.email ?? ''}`,
    ...branches
      .filter(({ metadata }) => metadata?.disposition === 'starred')
      .map(({ remote, name }) => `s:${remote ? 'r:' : ''}${name}`),
    ...remotes.map(({ name, url, provider }) => `r:${name}|${url}|${provider?.qmProviderId ?? ''}`),
    ...worktrees
      .filter(({ type, isDefault }) => type === 'branch' && !isDefault)
      .map(({ branchName, path }) => `w:${branchName ?? ''}|${path}`),
    ...(main && main.path !== repoPath ? [`wd:${main.branchName ?? ''}`] : []),
  ]
  // Sorted, because branches are read unsorted and their order must not alter the key.
  return hash('sha1', parts.sort().join('\0'))
}

export function groupRefsByCommit(
  repoPath: string,
  { branches, remotes }: DecorationState,
  refTips: ReadonlyMap<string, string>,
): Map<string, RowRefs> {
  const bySha = new Map<string, RowRefs>()
  // Creates the entry on first use, so a commit without branches or tags has none in the map.
  const refsAt = (sha: string) => bySha.get(sha) ?? bySha.set(sha, {}).get(sha)!
  const remoteNames = remotes.map(({ name }) => name)

  for (const branch of branches) {
    const { id, name, sha, current, upstream, worktree } = branch
    if (!sha) continue
    if (branch.remote) {
      // A remote's name may itself contain a slash, so the configured names are tried first and
      // the branch's own split is the fallback. A remote's `HEAD` merely points at another of its
      // branches and is left out.
      const split = splitByRemoteNames(name, remoteNames) ?? splitBranchRemote(branch)
      if (split.name !== 'HEAD') (refsAt(sha).remotes ??= []).push({ id, owner: split.remote ?? '', name: split.name })
      continue
    }
    // A branch can track another local branch; the flag then decides which kind of id the upstream
    // gets.
    const local = upstream?.local ?? false
    const heads = (refsAt(sha).heads ??= [])
    heads.push({
      id,
      name,
      current,
      upstream: upstream && { id: getBranchId(repoPath, !local, upstream.name), name: upstream.name, local },
      worktree: worktree && { id: `${repoPath}|worktrees/${name}`, path: worktree.path },
    })
  }
  for (const [ref, sha] of refTips) {
    const name = shortRefName(ref)
    if (ref.startsWith(tagsPrefix)) (refsAt(sha).tags ??= []).push({ id: getTagId(repoPath, name), name })
  }
  return bySha
}
