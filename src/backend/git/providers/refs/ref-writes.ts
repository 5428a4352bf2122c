/*
 * Moves and deletes refs with `git update-ref`, then tells caches and listeners what has become
 * stale. The write comes first, and when it fails its error is thrown before anything is
 * announced. The ref's name decides which caches are reset and which changes are reported.
 * Deleting a local branch takes more: it is refused while a worktree has the branch checked out,
 * and the branch's config section goes after the ref.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import type { CacheResetKind, RepositoryChange } from '#backend/git/cache/changes.ts'
import { classifyGitOperationFailure } from '#backend/git/errors/classify-failure.ts'
import { ReferenceUpdateError } from '#backend/git/errors/ref-errors.ts'
import { isPassThroughError } from '#backend/git/process/errors.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { localBranchName } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'
import type { RefWrites } from './types.ts'

/**
 * HEAD reports heads as well, since writing through it moves the branch that it points to. A ref
 * such as refs/notes/commits matches no row.
 */
const effectsOfWrite: [ref: RegExp, resets: CacheResetKind[], changes: RepositoryChange[]][] = [
  [/^HEAD$/, ['branches', 'status'], ['head', 'heads']],
  [/^refs\/heads\//, ['branches'], ['heads']],
  [/^refs\/tags\//, ['tags'], ['tags']],
  [/^refs\/remotes\//, ['branches'], ['remotes']],
  [/^refs\/stash$/, ['stashes'], ['stash']],
]

export function createRefWrites({ git, cache, hooks, provider }: SubProviderContext): RefWrites {
  async function write(
    repoPath: string,
    action: 'update' | 'delete',
    ref: string,
    args: string[],
    signal?: AbortSignal,
  ) {
    try {
      await git.run({ cwd: repoPath, cancellation: signal }, ...args)
    } catch (err) {
      // These keep their own type and are not logged; any other failure is classified into a
      // ReferenceUpdateError.
      if (isPassThroughError(err)) throw err
      Logger.error(err)
      throw classifyGitOperationFailure(
        action === 'update' ? 'update-ref' : 'update-ref-delete',
        err,
        (reason) => new ReferenceUpdateError({ reason, action, ref, gitCommand: { repoPath, args } }, err as Error),
      )
    }
  }

  async function isCheckedOut(cwd: string, ref: string, cancellation?: AbortSignal) {
    const { stdout } = await git.run({ cwd, cancellation }, 'worktree', 'list', '--porcelain')
    // The whole line is compared, so refs/heads/main is not mistaken for refs/heads/main-2. A
    // worktree with a detached head has no branch line.
    return stdout.split('\n').some((line) => line.trim() === `branch ${ref}`)
  }

  function fireReferenceChanged(repoPath: string, ref: string, isUpdate: boolean) {
    const [, resets, changes] = effectsOfWrite.find(([pattern]) => pattern.test(ref)) ?? []
    // Nobody is told of a ref outside these, but what was read about it is stale all the same.
    if (!resets || !changes) return cache.evictShared('gitResults', repoPath)
    hooks.cache.onReset(repoPath, ...resets)
    // Updating a symbolic ref moves the ref that it leads to, whose name is not known here.
    const isSymbolic = ref === 'HEAD' || (isUpdate && ref.endsWith('/HEAD'))
    // Updating refs/remotes/origin/HEAD therefore names no ref, while deleting it names that ref,
    // because the deletion doesn't follow the link.
    hooks.repository.onChanged(repoPath, changes, isSymbolic ? undefined : [ref])
  }

  return {
    fireReferenceChanged,

    async updateReference(repoPath, ref, newValue, { expected } = {}, signal) {
      refuseOptionLike(ref, newValue, expected)
      // An empty old value makes git insist that the ref doesn't exist yet; with no old value at
      // all it checks nothing.
      const guard = expected === undefined ? [] : [expected === 'absent' ? '' : expected]
      await write(repoPath, 'update', ref, ['update-ref', ref, newValue, ...guard], signal)
      fireReferenceChanged(repoPath, ref, true)
    },

    async deleteReference(repoPath, ref, { expected } = {}, signal) {
      refuseOptionLike(ref, expected)
      const args = ['update-ref', '-d', '--no-deref', ref, ...(expected === undefined ? [] : [expected])]
      const branch = localBranchName(ref)
      // `update-ref -d` would delete a checked-out branch without complaint, so the worktrees are
      // asked first. Other refs are spared that extra git run.
      if (ref === 'HEAD' || (branch !== undefined && (await isCheckedOut(repoPath, ref, signal)))) {
        throw new ReferenceUpdateError({ reason: 'checkedOut', action: 'delete', ref, gitCommand: { repoPath, args } })
      }
      await write(repoPath, 'delete', ref, args, signal)
      if (branch === undefined) return fireReferenceChanged(repoPath, ref, false)
      try {
        // `git config` fails when the branch has no section of its own, which is no reason to fail
        // the deletion.
        await git.run(
          { cwd: repoPath, errors: 'ignore', runLocally: true },
          'config',
          '--remove-section',
          `branch.${branch}`,
        )
        await provider.branches.forgetDeletedBranch(repoPath, branch)
      } finally {
        // The ref is gone by now, so this is announced even when the cleanup throws. It stands in
        // for fireReferenceChanged, which wouldn't report the config.
        hooks.cache.onReset(repoPath, 'branches', 'config')
        hooks.repository.onChanged(repoPath, ['config', 'heads'], [ref], { configConfinedToRefs: true })
      }
    },
  }
}
