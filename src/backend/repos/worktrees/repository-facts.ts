import { sequentialize } from '#common/async/sequentialize.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { findAtPath } from './worktree-entry.ts'

/** What git says of a repository's worktrees and branches. */
export interface RepositoryFacts {
  /** When git was asked, on the clock of `performance`. */
  readonly askedAt: number
  readonly worktrees: readonly GitWorktree[]
  /** Finds a worktree, also one whose folder is gone. */
  findWorktree(path: string): Promise<GitWorktree | undefined>
  findBranch(name: string): _GitBranch | undefined
  /** Another branch than this one, of a remote too, is at the commit. */
  isHeldBeside(sha: string, branch: string): boolean
}

async function readFacts(repo: RepositoryHandle): Promise<RepositoryFacts> {
  const askedAt = performance.now()
  const [worktrees, { values: branches }] = await Promise.all([
    repo.worktrees.getWorktrees({ force: true }),
    repo.branches.getBranch('', { force: true }).then(() => repo.branches.getBranches()),
  ])
  const byPath = new Map(worktrees.map((worktree) => [locationKey(worktree.path), worktree]))
  const local = new Map(branches.filter(({ remote }) => !remote).map((branch) => [branch.name, branch]))
  const holders = Map.groupBy(branches, ({ sha }) => sha)
  return {
    askedAt,
    worktrees,
    findWorktree: async (path) => byPath.get(locationKey(path)) ?? findAtPath(worktrees, path),
    findBranch: (name) => local.get(name),
    isHeldBeside: (sha, own) => holders.get(sha)?.some((branch) => branch.remote || branch.name !== own) ?? false,
  }
}

const rememberedMs = 30_000

function createReader(lib: GitLibrary) {
  const latest = new Map<string, RepositoryFacts>()
  const read = sequentialize(
    async (repoPath: string) => {
      const facts = await readFacts(lib.forRepo(repoPath))
      latest.set(repoPath, facts)
      setTimeout(() => latest.get(repoPath) === facts && latest.delete(repoPath), rememberedMs).unref()
      return facts
    },
    { queueKey: (repoPath) => repoPath },
  )
  return { read, latest }
}

const readers = new WeakMap<GitLibrary, ReturnType<typeof createReader>>()
const readerOf = (lib: GitLibrary) => readers.getOrInsertComputed(lib, () => createReader(lib))

/**
 * Reads the facts as they are now. Whoever asks while others wait shares their answer, so that a thousand worktrees
 * take one look.
 */
export const readRepositoryFacts = (lib: GitLibrary, repo: RepositoryHandle): Promise<RepositoryFacts> =>
  readerOf(lib).read(lib.provider.cache.getCommonPath(repo.path))

/** What was read since then, if anything was. */
export function findFactsSince(lib: GitLibrary, repo: RepositoryHandle, since: number): RepositoryFacts | undefined {
  const facts = readerOf(lib).latest.get(lib.provider.cache.getCommonPath(repo.path))
  return facts && facts.askedAt >= since ? facts : undefined
}
