import { isAbsolute } from 'node:path'
import { CancellationError, withTimeout } from '#common/async/cancellation.ts'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { listLosses, type WorktreeLoss } from '#common/git/deletion-guard.ts'
import { taskIdOfLockReason } from '#common/git/worktree-lock-reason.ts'
import type { WorktreeDeleteOptions } from '#common/git/worktrees.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { WorktreeDeleteError } from '#backend/git/errors/working-tree-errors.ts'
import { normalizePath, pathBelow } from '#backend/git/paths.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import { normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import { commandFailed, WorktreeLockedError } from '../errors/git-command-error.ts'
import { toGitCommandError } from '../errors/to-git-command-error.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { isOwnFolder, lockReasonOf, readWorkAtStake, type GuardedPlace } from './deletion-guard.ts'
import { findRegisteredWorktree, type WorktreeListing } from './listing.ts'
import { removeWorktree } from './removal.ts'
import { canonicalKey, worktreeIdOf } from './worktree-entry.ts'
import { exists, findAdminEntry, notOurFolder } from './worktree-folder.ts'

const stopBudgetMs = 15_000

interface DeletionOptions extends WorktreeDeleteOptions {
  /** Only frees the space: the tasks keep the worktree, and can have it made again. */
  reclaim?: boolean
}

function refusalOf(loss: WorktreeLoss, path: string): Error {
  if (loss.kind === 'uncommitted') return new WorktreeDeleteError({ reason: 'uncommittedChanges' })
  if (loss.kind === 'detached')
    return commandFailed(`${path} has commits that are on no branch. Create a branch for them, or confirm the delete.`)
  return commandFailed(
    `Git cannot tell whether ${path} holds uncommitted changes. Confirm the delete to remove it anyway.`,
    loss.kind === 'statusUnavailable' ? loss.reason : undefined,
  )
}

function mayPassLock(reason: string | undefined, { force, taskId, unlock }: WorktreeDeleteOptions): boolean {
  const holder = taskIdOfLockReason(reason)
  return unlock === true || (holder !== undefined && (force === true || holder === taskId))
}

/** Makes what deletes a worktree with its folder and its bindings to tasks. Its branch stays. */
export function createWorktreeDeletion(
  {
    lib,
    db,
    events,
    logger,
    stopWhatRunsIn,
  }: Pick<GitServiceParts, 'lib' | 'db' | 'events' | 'logger' | 'stopWhatRunsIn'>,
  listing: WorktreeListing,
) {
  const queue = createKeyedQueue()

  /** Before anything is stopped. What cannot be read counts as at risk. */
  async function assertDeletable(repo: RepositoryHandle, place: GuardedPlace, options: WorktreeDeleteOptions) {
    const { path, worktree } = place
    if (isOwnFolder(db, place)) throw new WorktreeDeleteError({ reason: 'defaultWorkingTree' })
    if (worktree?.locked && !mayPassLock(lockReasonOf(worktree), options))
      throw new WorktreeLockedError(path, lockReasonOf(worktree))
    if (
      !worktree &&
      (await exists(path)) &&
      !(await findAdminEntry(await lib.provider.findCommonGitDir(repo.path), path))
    )
      throw notOurFolder(path)
    // In an ignored folder git would delete it unasked, with all its unsaved work.
    const inner = (await repo.worktrees.getWorktrees()).find(
      (other) => !other.prunable && pathBelow(normalizePath(path), other.path),
    )
    if (inner) throw commandFailed(`${path} holds another worktree, ${inner.path}. Delete or move that one first.`)
    if (!options.force) await assertLosesNothing(repo, place)
  }

  async function assertLosesNothing(repo: RepositoryHandle, place: GuardedPlace) {
    const work = await readWorkAtStake({ lib, db }, repo, place, false)
    const [loss] = listLosses({ ...work, headSha: null }, { deleteBranch: false })
    if (loss) throw refusalOf(loss, place.path)
  }

  /** An agent may have gone on until it was stopped. Nobody has agreed to lose what it has committed since the check. */
  async function assertNothingNew(repo: RepositoryHandle, place: GuardedPlace, force: boolean) {
    const worktree = await findRegisteredWorktree(repo, place.path)
    if (!force) return assertLosesNothing(repo, { ...place, worktree })
    if (!worktree || worktree.sha === place.worktree?.sha) return
    const { unpushed } = await readWorkAtStake({ lib, db }, repo, { ...place, worktree }, false)
    if (unpushed.kind === 'detached' && unpushed.localCommits !== 0)
      throw refusalOf({ kind: 'detached', count: unpushed.localCommits }, place.path)
  }

  async function endWhatRuns(worktreePath: string): Promise<void> {
    try {
      await withTimeout(stopWhatRunsIn(worktreePath), stopBudgetMs)
    } catch (err) {
      if (err instanceof CancellationError && err.reason === 'timeout')
        logger.warn('ending what runs in a worktree outran its budget; removing it anyway', {
          worktreePath,
          budgetMs: stopBudgetMs,
        })
      else logger.warn('ending what runs in a worktree failed; removing it anyway', { worktreePath, err })
    }
  }

  /** Takes the worktree from its tasks at once. The pending deletion lets the next start undo that after a crash. */
  function beginDeletion({ repoId, path, worktree }: GuardedPlace, reclaim: boolean | undefined) {
    const worktreeId = worktreeIdOf(repoId, path)
    const row = db.getWorktree(worktreeId)
    const bindings = db.getWorktreeBindings(worktreeId)
    const notifyTasks = () =>
      new Set(bindings.map(({ taskId }) => taskId)).forEach((taskId) =>
        events.emit('task-resources-changed', { taskId }),
      )
    const weTombstoned = db.transaction(() => {
      // Its branch may go next, and discovery may not have seen the last commits: made again, it goes on from there.
      if (row && !row.goneAt && worktree?.sha)
        db.upsertWorktree({ ...row, branch: worktree.branchName ?? row.branch, head: worktree.sha })
      const marked = db.markWorktreeGone(worktreeId)
      db.recordPendingWorktreeDeletion({ worktreeId, repoId, bindings, weTombstoned: marked })
      if (!reclaim) for (const { taskId } of bindings) db.removeTaskWorktree(taskId, worktreeId)
      return marked
    })
    notifyTasks()
    return {
      complete() {
        db.transaction(() => {
          if (reclaim) db.markWorktreeReclaimed(worktreeId)
          db.clearPendingWorktreeDeletion(worktreeId)
        })
        if (reclaim) notifyTasks()
      },
      rollBack() {
        db.transaction(() => {
          if (weTombstoned) db.clearWorktreeGone(worktreeId)
          for (const binding of bindings) db.restoreTaskWorktreeBinding(binding)
          db.clearPendingWorktreeDeletion(worktreeId)
        })
        notifyTasks()
      },
    }
  }

  async function remove(repo: RepositoryHandle, place: GuardedPlace, force = false): Promise<void> {
    const { path, worktree } = place
    using _hidden = await listing.hide(path)
    await endWhatRuns(path)
    await assertNothingNew(repo, place, force)
    // Unlocked, not forced: passing a lock must not also throw away uncommitted changes.
    if (worktree?.locked) await repo.worktrees.unlockWorktree(path)
    try {
      const assertSubmodulesLoseNothing = () => assertLosesNothing(repo, { ...place, hasSubmodules: true })
      await removeWorktree(lib, repo, path, { force, assertSubmodulesLoseNothing })
    } catch (err) {
      if (worktree?.locked) await repo.worktrees.lockWorktree(path, { reason: lockReasonOf(worktree) }).catch(() => {})
      throw err
    }
  }

  async function deleteWorktree(
    repo: RepositoryHandle,
    repoId: string,
    asked: string,
    options: DeletionOptions,
  ): Promise<void> {
    const worktree = await findRegisteredWorktree(repo, asked)
    const path = normalizeLocation(worktree?.path ?? asked)
    const place = { repoId, path, worktree }
    let deletion: ReturnType<typeof beginDeletion> | undefined
    try {
      await assertDeletable(repo, place, options)
      deletion = beginDeletion(place, options.reclaim)
      await remove(repo, place, options.force)
      deletion.complete()
      lib.close(path)
    } catch (cause) {
      deletion?.rollBack()
      const err = toGitCommandError(cause, repo.path, lib.untrustedLocations)
      const lockReason = err instanceof WorktreeLockedError ? err.lockReason : undefined
      events.emit('worktree-delete-failed', {
        repoPath: repo.path,
        worktreePath: path,
        branch: worktree?.branchName ?? null,
        error: err.message,
        code: err.code,
        lockReason,
      })
      throw err
    } finally {
      if (deletion)
        await listing
          .list(repo, repoId, { fresh: true })
          .then((worktrees) => listing.announce(repo, worktrees), goOnWithout('telling pages of the deletion'))
    }
  }

  return async (repo: RepositoryHandle, repoId: string, path: string, options: DeletionOptions = {}): Promise<void> => {
    if (!isAbsolute(path)) throw invalidRequest(`The path of a worktree must be absolute: ${path}`)
    // Not from inside the worktree itself, whose folder goes.
    const main = lib.forRepo(lib.provider.cache.getCommonPath(repo.path))
    const key = await canonicalKey(path)
    const from = key === (await canonicalKey(repo.path)) ? main : repo
    await queue.run(key, () => deleteWorktree(from, repoId, path, options))
  }
}
