/*
 * Runs the operations that add, prune, release, lock and unlock worktrees, and tells the caches
 * and listeners about them. The reading methods are made separately and spread into the same
 * result. The changing operations share one shape: the work runs in a `try`, and the `finally`
 * first resets the caches and then announces the change, because a failed operation may have done
 * part of its work. The order matters, since a listener that reads at once must not get the old
 * cached state.
 */
import { lstat, readdir, realpath, rm, rmdir } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { moveFolder } from '#backend/foundation/files/move-whole.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import type { CacheResetKind } from '#backend/git/cache/changes.ts'
import { classifyGitOperationFailure } from '#backend/git/errors/classify-failure.ts'
import { WorktreeCreateError } from '#backend/git/errors/working-tree-errors.ts'
import { normalizePath, resolvePath } from '#backend/git/paths.ts'
import { startPointMayTrack } from '#backend/git/process/classify.ts'
import { GitError, isPassThroughError } from '#backend/git/process/errors.ts'
import {
  adminIdOf,
  commonGitDirOf,
  readWorktreePointer,
  resolveGitDirUris,
} from '#backend/git/process/git-dir-files.ts'
import type { GitRunOptions } from '#backend/git/process/run-options.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import type { SubProviderContext } from '../context.ts'
import { goOnWithout } from '../failed-reads.ts'
import { settleFiles } from './settle-files.ts'
import { createWorktreeReads, ensureWorktreeSupport, type WorktreeReads } from './worktree-reads.ts'

export interface CreateWorktreeOptions {
  force?: boolean
  /** The name of a new branch. */
  createBranch?: string
  /**
   * Has an effect only together with `createBranch`.
   */
  noTracking?: boolean
  /** The new branch is one that was there before: what is stored about it counts again. */
  restoresBranch?: boolean
  detach?: boolean
  /** The new branch's start point, or what to check out. */
  commitish?: string
}

/**
 * Shared by both creating methods, so that one can hand its arguments to the other unchanged.
 */
type CreateArguments = [
  repoPath: string,
  worktreePath: string,
  options?: CreateWorktreeOptions,
  runOptions?: GitRunOptions,
]

export interface WorktreesGitSubProvider extends WorktreeReads {
  /** Raises `WorktreeCreateError`. */
  createWorktree(...args: CreateArguments): Promise<void>
  /** @uncalled */
  createWorktreeWithResult(...args: CreateArguments): Promise<GitWorktree | undefined>
  /** @uncalled */
  pruneWorktrees(repoPath: string, options?: { expire?: string }): Promise<void>
  /**
   * Git forgets the worktree at this path, as git lists it, whose folder is no longer there, and only that one: others may
   * lie on a disk that is not plugged in. Git's entry of it goes to `moveTo`, or for good.
   */
  releaseWorktree(repoPath: string, worktreePath: string, options?: { entry?: string; moveTo?: string }): Promise<void>
  /**
   * The path may be relative to the repository; it is resolved against `repoPath` before git gets
   * it.
   */
  lockWorktree(repoPath: string, worktreePath: string, options?: { reason?: string }): Promise<void>
  unlockWorktree(repoPath: string, worktreePath: string): Promise<void>
}

/** Git makes a branch by itself for a path without a start point, and for the name of a remote's branch. */
const findCreatedBranch = (stderr: string | undefined) => /\(new branch '(.+)'\)/.exec(stderr ?? '')?.[1]

export function createWorktreesSubProvider(context: SubProviderContext): WorktreesGitSubProvider {
  const { git, cache, indexRefresher, hooks, provider } = context
  const reads = createWorktreeReads(context)

  async function announceCreation(
    repoPath: string,
    path: string,
    branch: string | undefined,
    resets: CacheResetKind[],
  ) {
    // After a failed creation there may be no folder to look into. Then the change is announced
    // without an id.
    const gitDir = await resolveGitDirUris(path).catch(() => undefined)
    const adminId = gitDir && adminIdOf(gitDir)
    // What is remembered under this name may stem from an earlier branch, so it goes before
    // listeners are told.
    if (branch) {
      cache.deleteBaseBranchName(repoPath, branch)
      provider.branches.forgetBranchCreatedFrom(repoPath, branch)
    }
    hooks.cache.onReset(repoPath, ...resets, 'worktrees')
    // Non-empty resets mean that a branch was or may have been made, so `heads` is announced only
    // with them. The full ref is added only where the branch's name is known.
    hooks.repository.onChanged(
      repoPath,
      resets.length > 0 ? ['worktrees', 'worktreeHead', 'heads'] : ['worktrees', 'worktreeHead'],
      branch ? [headsPrefix + branch] : undefined,
      { movedWorktrees: adminId ? [adminId] : [] },
    )
  }

  /** Whoever works there waits for it, not the answer: it reads many files, and nearly always finds nothing to do. */
  function settleNewFiles(path: string): void {
    const exec: Parameters<typeof settleFiles>[1]['exec'] = async (words, { stdin } = {}) =>
      (await git.run({ cwd: path, stdin, selfMaintenance: true }, ...words)).stdout
    const settling = settleFiles(path, { exec })
      .catch(goOnWithout('settled files of a new worktree'))
      // Whoever works there next hears of a refusal themselves.
      .catch(() => {})
    // By now `settling` cannot reject, so a failure to settle does not fail those who wait for it.
    git.settle(path, settling)
    void indexRefresher.refreshAfter(path, () => settling)
  }

  // Builds the `git worktree add` call, runs it, and works out from the options and git's output
  // whether a branch came into being, which decides what is reset.
  async function createWorktree(...[repoPath, worktreePath, options = {}, runOptions]: CreateArguments) {
    const { force, createBranch, noTracking, restoresBranch, detach, commitish } = options
    // Git would read a value that starts with a dash as an option. The check stands before the
    // `try`, so a refusal neither runs git nor announces anything.
    refuseOptionLike(createBranch, commitish)
    const path = resolvePath(repoPath, worktreePath)
    const args = ['worktree', 'add']
    if (force) args.push('--force')
    if (createBranch) args.push('-b', createBranch, ...(noTracking ? ['--no-track'] : []))
    if (detach) args.push('--detach')
    args.push(path, ...(commitish ? [commitish] : []))

    let branch = createBranch
    let mayHaveBranched = false
    try {
      const { stderr } = await git.run({ cwd: repoPath, ...runOptions }, ...args)
      settleNewFiles(path)
      // An explicitly requested name wins. Otherwise `Preparing worktree (new branch 'fix')` in
      // git's output yields `fix`.
      branch ??= findCreatedBranch(stderr)
      if (branch && !restoresBranch) await provider.branches.forgetDeletedBranch(repoPath, branch)
    } catch (err) {
      Logger.error(err)
      // Git can make the branch and then fail at the checkout, so the output of a failure is
      // searched as well.
      if (err instanceof GitError) branch ??= findCreatedBranch(err.stderr)
      // An error that is passed through may say nothing about a branch, so one is assumed
      // possible, except with `detach`, where git makes none.
      mayHaveBranched = isPassThroughError(err) && !detach
      if (isPassThroughError(err)) throw err
      const gitCommand = { repoPath, args }
      throw classifyGitOperationFailure(
        'worktree-create',
        err,
        (reason) => new WorktreeCreateError({ reason, gitCommand }, err as Error),
      )
    } finally {
      // A new branch that tracks nothing leaves the config alone, so `branches` is enough. If
      // tracking may have been set up, `config` is stale too. Checking out an existing branch
      // gives an empty list, and only the worktrees are reset.
      const isUntracked = createBranch && (noTracking || !startPointMayTrack(commitish))
      const resets: CacheResetKind[] = isUntracked
        ? ['branches']
        : branch || mayHaveBranched
          ? ['branches', 'config']
          : []
      await announceCreation(repoPath, path, branch, resets)
    }
  }

  // `words` starts with the subcommand and may hold its options; the worktree's path goes last.
  async function changeLock(repoPath: string, worktreePath: string, words: string[]) {
    try {
      await git.run({ cwd: repoPath }, 'worktree', ...words, resolvePath(repoPath, worktreePath))
    } finally {
      // A lock moves no HEAD and no branch, so only the list is reset, unlike after a prune.
      hooks.cache.onReset(repoPath, 'worktreeList')
      hooks.repository.onChanged(repoPath, ['worktrees'])
    }
  }

  const listPaths = (repoPath: string) =>
    reads
      .listWorktreesNow(repoPath)
      .then((worktrees) => new Set(worktrees.map(({ path }) => path)))
      .catch(goOnWithout('a list of what was pruned'))

  // Git is not asked what it pruned; the listings before and after tell. With a, b and c before
  // and a and c after, b is unregistered and its id announced.
  async function forget(repoPath: string, prune: () => Promise<unknown>) {
    const movedWorktrees: string[] = []
    try {
      const before = await listPaths(repoPath)
      await prune()
      // Without a first listing there is nothing to compare, so the second is not read. The prune
      // itself has still run and is announced, only without ids.
      const after = before && (await listPaths(repoPath))
      for (const path of after ? before.difference(after) : []) {
        // The id has to be fetched before the path is unregistered, as the cache is asked for it
        // by that path.
        const adminId = cache.getLinkedWorktreeId(path)
        if (adminId) movedWorktrees.push(adminId)
        cache.unregisterRepoPath(path)
      }
    } finally {
      hooks.cache.onReset(repoPath, 'worktrees')
      hooks.repository.onChanged(repoPath, ['worktrees', 'worktreeHead'], undefined, { movedWorktrees })
    }
  }

  return {
    ...reads,
    createWorktree,

    // Creates the worktree and then finds it in the list. Where `/tmp` links to `/private/tmp`,
    // one made at `/tmp/w` is looked up as `/private/tmp/w`. The result is undefined if the list
    // has no such path.
    async createWorktreeWithResult(repoPath, worktreePath, ...rest) {
      await createWorktree(repoPath, worktreePath, ...rest)
      // Git lists the real path.
      const path = normalizePath(await realpath(resolvePath(repoPath, worktreePath)))
      return reads.getWorktree(repoPath, (worktree) => worktree.path === path)
    },

    async pruneWorktrees(repoPath, { expire } = {}) {
      await ensureWorktreeSupport(git, 'Pruning')
      await forget(repoPath, () =>
        git.run({ cwd: repoPath }, 'worktree', 'prune', ...(expire ? ['--expire', expire] : [])),
      )
    },

    // Works on the entries in git's `worktrees` folder directly, because `git worktree prune` is
    // not limited to one path. A given `entry` is taken as it is; otherwise the entries are
    // searched for those that point to this worktree.
    async releaseWorktree(repoPath, worktreePath, { entry, moveTo } = {}) {
      git.assertPathTrusted(repoPath)
      const folder = entry ? dirname(entry) : `${commonGitDirOf(await provider.config.getGitDir(repoPath))}/worktrees`
      const dotGit = resolvePath(worktreePath, '.git')
      // If `.git` is still there, so is the worktree: nothing is removed, reset or announced.
      if (await unlessMissing(lstat(dotGit))) return
      const names = entry ? [] : ((await unlessMissing(readdir(folder))) ?? [])
      // An entry that cannot be read counts as another worktree's and is left in place.
      const isNamed = async (id: string) =>
        (await readWorktreePointer(`${folder}/${id}`).catch(() => undefined)) === dotGit
      const named = await Promise.all(names.map(async (id) => ((await isNamed(id)) ? [`${folder}/${id}`] : [])))
      const entries = entry ? [entry] : named.flat()
      try {
        for (const each of entries) {
          if (moveTo) await moveFolder(each, moveTo)
          else await rm(each, { recursive: true, force: true })
        }
        // As git does it with the last one.
        await rmdir(folder).catch(() => {})
        // Reached also when no entry was found, but not when a move or removal failed: then the
        // path stays registered.
        cache.unregisterRepoPath(worktreePath)
      } finally {
        // The name of an entry's folder is its admin id, so `worktrees/fix` is announced as `fix`.
        // After a failure part way, all the chosen entries are still announced.
        const movedWorktrees = entries.map((each) => basename(each))
        hooks.cache.onReset(repoPath, 'worktrees')
        hooks.repository.onChanged(repoPath, ['worktrees', 'worktreeHead'], undefined, { movedWorktrees })
      }
    },

    // Without a reason, or with an empty one, git gets a plain `lock`.
    async lockWorktree(repoPath, worktreePath, { reason } = {}) {
      await ensureWorktreeSupport(git, 'Locking')
      await changeLock(repoPath, worktreePath, ['lock', ...(reason ? ['--reason', reason] : [])])
    },

    async unlockWorktree(repoPath, worktreePath) {
      await ensureWorktreeSupport(git, 'Unlocking')
      await changeLock(repoPath, worktreePath, ['unlock'])
    },
  }
}
