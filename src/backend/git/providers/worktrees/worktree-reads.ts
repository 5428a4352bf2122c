import { realpath } from 'node:fs/promises'
import { dirname } from 'node:path'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { pathToFileURL } from 'node:url'
import type { CacheController } from '#common/collections/promise-cache.ts'
import { localize } from '#backend/git/errors/messages.ts'
import { isAtOrBelow, normalizePath, resolvePath } from '#backend/git/paths.ts'
import {
  commonGitDirOf,
  parseGitPointer,
  readSmallFile,
  resolveGitDirUris,
} from '#backend/git/process/git-dir-files.ts'
import type { Git } from '#backend/git/process/git.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import type { SubProviderContext } from '../context.ts'
import { findWorktreeBranchMismatch, parseWorktreeList } from './worktree-list.ts'

export interface WorktreeReads {
  /** Without Orvane's scratch worktrees. */
  getWorktrees(repoPath: string, options?: { force?: boolean }, signal?: AbortSignal): Promise<GitWorktree[]>
  getWorktree(
    repoPath: string,
    predicate: (worktree: GitWorktree) => boolean,
    options?: { force?: boolean },
    signal?: AbortSignal,
  ): Promise<GitWorktree | undefined>
  /** All of them as they are now, without what the list of branches knows. */
  listWorktreesNow(repoPath: string, signal?: AbortSignal): Promise<GitWorktree[]>
}

export const ensureWorktreeSupport = (git: Git, doing: 'Displaying' | 'Pruning' | 'Locking' | 'Unlocking') =>
  git.ensureSupports('git:worktrees', (required, installed) =>
    localize(
      `${doing} worktrees requires a newer version of Git (>= {0}) than is currently installed ({1}). Please install a more recent version of Git and try again.`,
      required,
      installed,
    ),
  )

export function createWorktreeReads({ git, cache, hooks, provider }: SubProviderContext): WorktreeReads {
  /**
   * The reads that wait for their process, by common path: they will see the present state, so a forced read can join
   * them.
   */
  const unspawnedReads = new Map<string, CacheController>()
  /** The output, by common path, that git itself reports at odds with the branches. Reading again would not help. */
  const lastingDisagreements = new Map<string, string>()

  async function readListing(cwd: string, controller: CacheController, cancellation: AbortSignal) {
    const onSpawn = () => {
      if (unspawnedReads.get(cwd) === controller) unspawnedReads.delete(cwd)
    }
    unspawnedReads.set(cwd, controller)
    return (await git.run({ cwd, cancellation, onSpawn }, 'worktree', 'list', '--porcelain').finally(onSpawn)).stdout
  }

  /**
   * The folder of the main worktree that git lists under this path. Where the git directory lies elsewhere, as a
   * submodule's does, git lists that in the folder's place.
   */
  async function findMainFolder(repoPath: string, listed: string): Promise<string> {
    const gitDir = await resolveGitDirUris(repoPath)
    if (gitDir && !gitDir.commonUri)
      return gitDir.uri === resolvePath(repoPath, '.git') ? listed : normalizePath(await realpath(repoPath))
    // Read through a linked worktree or the git directory itself, neither of which knows the folder.
    if (gitDir?.commonUri?.endsWith('/.git')) return listed
    for (const folder of provider.findRepositoryFolders(listed)) {
      const own = await resolveGitDirUris(folder)
      if (own && !own.commonUri) return normalizePath(await realpath(folder))
    }
    return listed
  }

  /**
   * Where worktrees have settings of their own, as sparse ones do, a bare repository's says only to itself that it is bare.
   * To its linked worktrees, most gits list it as if its branch were checked out there.
   */
  async function isHiddenBare(main: GitWorktree, cwd: string): Promise<boolean> {
    const { commonUri } = (await resolveGitDirUris(cwd)) ?? {}
    if (commonUri === undefined || commonUri !== main.path) return false
    const { stdout } = await git.run({ cwd }, `--git-dir=${commonUri}`, 'rev-parse', '--is-bare-repository')
    return stdout.trim() === 'true'
  }

  async function withMainFolder(worktrees: GitWorktree[], cwd: string): Promise<GitWorktree[]> {
    const [main, ...linked] = worktrees
    if (!main || main.type === 'bare') return worktrees
    if (await isHiddenBare(main, cwd)) {
      const bare = { ...main, type: 'bare', sha: undefined, branch: undefined, branchName: undefined } as const
      return [bare, ...linked]
    }
    const path = await findMainFolder(cwd, main.path)
    return path === main.path ? worktrees : [{ ...main, path, uri: pathToFileURL(path) }, ...linked]
  }

  /** Adds what only the folders tell, and not git's list. */
  async function describeFolders(worktrees: GitWorktree[], cwd: string): Promise<GitWorktree[]> {
    const found = await withMainFolder(worktrees, cwd)
    return found.length < 2 ? found : withOthersPrunable(found, commonGitDirOf(await provider.config.getGitDir(cwd)))
  }

  async function readWorktrees(commonPath: string, controller: CacheController, signal: AbortSignal) {
    const readBranches = async () => (await provider.branches.getBranches(commonPath, {}, signal)).values
    const [output, branches, ignoredRoots, branchesKnowWorktrees] = await Promise.all([
      readListing(commonPath, controller, signal),
      readBranches(),
      provider.getIgnoredWorktreeRoots(commonPath).catch((): string[] => {
        controller.invalidate()
        return []
      }),
      git.supports('git:for-each-ref:worktreePath'),
    ])
    let worktrees = parseWorktreeList(output, commonPath, branches)
    const mismatch = branches.length > 0 && findWorktreeBranchMismatch(worktrees, branches, branchesKnowWorktrees)
    if (!mismatch) lastingDisagreements.delete(commonPath)
    else if (lastingDisagreements.get(commonPath) !== output) {
      hooks.cache.onReset(commonPath, 'branches')
      for (const path of mismatch.switched) hooks.cache.onReset(path, 'branch')
      const fresh = await readBranches()
      worktrees = parseWorktreeList(output, commonPath, fresh)
      if (findWorktreeBranchMismatch(worktrees, fresh, branchesKnowWorktrees))
        lastingDisagreements.set(commonPath, output)
      for (const path of cache.getRepositoryPaths(commonPath)) provider.notifyHost(path, ['heads'])
    }
    // Only now: the branches name the main worktree as git lists it.
    worktrees = await describeFolders(worktrees, commonPath)
    worktrees = worktrees.filter(({ path }) => !ignoredRoots.some((root) => isAtOrBelow(path, root)))
    return (await git.supports('git:worktree:list:lock-reason'))
      ? worktrees
      : Promise.all(worktrees.map(withLockReason))
  }

  const reads: WorktreeReads = {
    async getWorktrees(repoPath, options, signal) {
      await ensureWorktreeSupport(git, 'Displaying')
      await cache.validateBeforeRead(repoPath)
      throwIfCancelled(signal)
      const force = options?.force && !unspawnedReads.has(cache.getCommonPath(repoPath))
      return cache.getWorktrees(repoPath, readWorktrees, { force }, signal)
    },

    getWorktree: async (repoPath, predicate, ...rest) => (await reads.getWorktrees(repoPath, ...rest)).find(predicate),

    async listWorktreesNow(cwd, cancellation) {
      const { stdout } = await git.run({ cwd, cancellation }, 'worktree', 'list', '--porcelain')
      return describeFolders(parseWorktreeList(stdout, cwd, []), cwd)
    },
  }
  return reads
}

/**
 * A copy of a repository lists the worktrees of the original, too. Their folders lead to that one, so to the copy they are
 * as good as gone: whatever is done to them there would be done to the original's.
 */
async function withOthersPrunable(worktrees: GitWorktree[], commonGitDir: string): Promise<GitWorktree[]> {
  const own = `${commonGitDir}/worktrees`
  return Promise.all(
    worktrees.map(async (worktree) => {
      if (worktree.isDefault || worktree.prunable) return worktree
      const pointer = await readSmallFile(`${worktree.path}/.git`).then(parseGitPointer, () => undefined)
      const leadsTo = pointer && dirname(resolvePath(worktree.path, pointer))
      if (!leadsTo || leadsTo === own || (await isSameFolder(leadsTo, own))) return worktree
      return { ...worktree, prunable: 'it belongs to another repository' }
    }),
  )
}

const isSameFolder = (...folders: [string, string]) =>
  Promise.all(folders.map((folder) => realpath(folder))).then(
    ([one, other]) => one === other,
    () => false,
  )

/** An older git does not list locks, so the lock file itself is read. */
async function withLockReason(worktree: GitWorktree): Promise<GitWorktree> {
  if (worktree.isDefault || worktree.type === 'bare' || typeof worktree.locked === 'string') return worktree
  return resolveGitDirUris(worktree.path)
    .then(async (gitDir) =>
      gitDir ? { ...worktree, locked: (await readSmallFile(`${gitDir.uri}/locked`)).trim() || true } : worktree,
    )
    .catch(() => worktree)
}
