import { sequentialize } from '#common/async/sequentialize.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { findAtPath } from './worktree-entry.ts'

/** What git says of a repository's worktrees and branches. */
export interface RepositoryFacts {
  readonly worktrees: readonly GitWorktree[]
  /** Also one whose folder is gone. */
  findWorktree(path: string): Promise<GitWorktree | undefined>
  findBranch(name: string): _GitBranch | undefined
  /** Another branch than this one, of a remote too, is at the commit. */
  isHeldBeside(sha: string, branch: string): boolean
}

async function readFacts(repo: RepositoryHandle): Promise<RepositoryFacts> {
  await repo.branches.getBranch('', { force: true })
  const [worktrees, { values: branches }] = await Promise.all([
    repo.worktrees.getWorktrees({ force: true }),
    repo.branches.getBranches(),
  ])
  const byPath = new Map(worktrees.map((worktree) => [locationKey(worktree.path), worktree]))
  const local = new Map(branches.filter(({ remote }) => !remote).map((branch) => [branch.name, branch]))
  const holders = Map.groupBy(branches, ({ sha }) => sha)
  return {
    worktrees,
    findWorktree: async (path) => byPath.get(locationKey(path)) ?? findAtPath(worktrees, path),
    findBranch: (name) => local.get(name),
    isHeldBeside: (sha, own) => holders.get(sha)?.some((branch) => branch.remote || branch.name !== own) ?? false,
  }
}

const readers = new WeakMap<GitLibrary, (repoPath: string) => Promise<RepositoryFacts>>()

/** As they are now. Whoever asks while others wait shares their answer, so that a thousand worktrees take one look. */
export function readRepositoryFacts(lib: GitLibrary, repo: RepositoryHandle): Promise<RepositoryFacts> {
  const read = readers.getOrInsertComputed(lib, () =>
    sequentialize((repoPath: string) => readFacts(lib.forRepo(repoPath)), { queueKey: (repoPath) => repoPath }),
  )
  return read(lib.provider.cache.getCommonPath(repo.path))
}
