/*
 * Offers the branches of a repository as bases for its current one. The handler finds the local
 * default branch first, and the list marks the branch of that name.
 */
import type { BaseCandidate } from '#common/git/branch-sync.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/** All branches but the current one and those with the same name on remotes; remote branches come first. */
async function listBaseCandidates(
  git: BackendServices['git'],
  repoPath: string,
  defaultBranch: string | undefined,
): Promise<BaseCandidate[]> {
  const [current, branches, remotes] = await Promise.all([
    git.currentBranch(repoPath),
    git.branchList(repoPath),
    git.listRemotes(repoPath),
  ])
  // With the remotes origin and fork and the current branch topic, this holds `origin/topic` and
  // `fork/topic`. Without a current branch it is empty, and nothing is left out.
  const namesakes = new Set(current === null ? [] : remotes.map(({ name }) => `${name}/${current}`))
  // The sort is stable, so remote and local branches each keep the order of `branchList`.
  return branches
    .filter(({ name, remote }) => (remote ? !namesakes.has(name) : name !== current))
    .toSorted((one, other) => Number(other.remote) - Number(one.remote))
    .map(({ name, remote }) => ({ ref: name, remote, isDefault: name === defaultBranch }))
}

export const createBaseCandidateHandlers = ({ git }: Pick<BackendServices, 'git'>) =>
  ({
    baseCandidates: checked([id], async (repoPath) =>
      listBaseCandidates(git, repoPath, await git.getLocalDefaultBranch(repoPath)),
    ),
  }) satisfies HandlerSet<'sync'>
