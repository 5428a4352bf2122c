import { readdir } from 'node:fs/promises'
import { dirname, isAbsolute } from 'node:path'
import { CancellationError, withTimeout } from '#common/async/cancellation.ts'
import { sequentialize } from '#common/async/sequentialize.ts'
import { listLossesBeyond, nothingAgreed, type AgreedLoss } from '#common/git/agreed-loss.ts'
import type { WorktreeLoss } from '#common/git/deletion-guard.ts'
import { taskIdOfLockReason } from '#common/git/worktree-lock-reason.ts'
import type { WorktreeDeleteOptions } from '#common/git/worktrees.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { WorktreeDeleteError } from '#backend/git/errors/working-tree-errors.ts'
import { normalizePath, pathBelow } from '#backend/git/paths.ts'
import { readWorktreePointer, resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { readHeadState } from '#backend/git/process/head-state.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import { normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import { commandFailed, WorktreeLockedError } from '../errors/git-command-error.ts'
import { toGitCommandError } from '../errors/to-git-command-error.ts'
import { createKeyedDebouncer } from '../library/keyed-debouncer.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { isOwnFolder, lookThrough, type GuardedPlace } from './deletion-guard.ts'
import { readLock, type WorktreeListing } from './listing.ts'
import type { PathTurns } from './path-turns.ts'
import { removeWorktree } from './removal.ts'
import { findFactsSince } from './repository-facts.ts'
import { findAtPath, isSamePlace, worktreeIdOf } from './worktree-entry.ts'
import { exists, findAdminEntry, notOurFolder } from './worktree-folder.ts'

const stopBudgetMs = 15_000
/** What was seen longer ago is looked at again. */
const seenForMs = 5000

interface DeletionOptions extends WorktreeDeleteOptions {
  /** Only frees the space: the tasks keep the worktree, and can have it made again. */
  reclaim?: boolean
  /** When the caller began to read the guard, in which it found nothing that would be lost, on the clock of `performance`. */
  inspectedAt?: number
}

const isFresh = ({ inspectedAt = -Infinity }: DeletionOptions) => performance.now() - inspectedAt < seenForMs

function refusalOf(loss: WorktreeLoss, path: string, hasAgreed: boolean): Error {
  if (loss.kind === 'uncommitted' && hasAgreed)
    return commandFailed(`${path} has changes that nobody has agreed to lose: ${loss.files?.join(', ')}`)
  if (loss.kind === 'uncommitted') return new WorktreeDeleteError({ reason: 'uncommittedChanges' })
  if (loss.kind === 'detached')
    return commandFailed(`${path} has commits that are on no branch. Create a branch for them, or confirm the delete.`)
  return commandFailed(
    `Git cannot tell whether ${path} holds uncommitted changes. Confirm the delete to remove it anyway.`,
    loss.kind === 'statusUnavailable' ? loss.reason : undefined,
  )
}

const holdsAnother = (path: string, inner: string) =>
  commandFailed(`${path} holds another worktree, ${inner}. Delete or move that one first.`)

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
    removed,
    stopWhatRunsIn,
  }: Pick<GitServiceParts, 'lib' | 'db' | 'events' | 'logger' | 'removed' | 'stopWhatRunsIn'>,
  listing: WorktreeListing,
  turns: PathTurns,
) {
  /** As git has them now, once for all that ask meanwhile. */
  const listWorktrees = sequentialize((repoPath: string) => lib.forRepo(repoPath).worktrees.listWorktreesNow(), {
    queueKey: (repoPath) => repoPath,
  })

  /** What they were looked at with serves all of them. What counts of a single one is read again before it goes. */
  const listSince = async (repo: RepositoryHandle, inspectedAt = Infinity): Promise<readonly GitWorktree[]> =>
    findFactsSince(lib, repo, inspectedAt)?.worktrees ?? listWorktrees(repo.path)

  /** Once for all that are deleted meanwhile. */
  const tellPages = sequentialize(
    async (repoPath: string, repoId: string) => {
      const repo = lib.forRepo(repoPath)
      const worktrees = await listing
        .list(repo, repoId, { fresh: true })
        .catch((err: unknown) => logger.debug('pages were not told of a deletion', { err }))
      if (worktrees) listing.announce(repo, worktrees)
    },
    { queueKey: (repoPath) => repoPath },
  )
  /** Tells pages of many worktrees together that are deleted side by side, and nobody waits for that. */
  const tellingLater = createKeyedDebouncer({
    emit(key) {
      const [repoId = '', repoPath = ''] = key.split('\0')
      void tellPages(repoPath, repoId)
    },
    debounceMs: 100,
  })

  /** Before anything is stopped. What cannot be read counts as at risk. */
  async function assertDeletable(
    repo: RepositoryHandle,
    place: GuardedPlace,
    worktrees: readonly GitWorktree[],
    agreed: AgreedLoss,
    options: DeletionOptions,
  ) {
    const { path, worktree } = place
    if (isOwnFolder(db, place)) throw new WorktreeDeleteError({ reason: 'defaultWorkingTree' })
    // The listing may have served others before. Whoever can't be told of a lock must not pass one.
    const locked = worktree && (await readLock(repo, path))
    const reason = typeof locked === 'string' ? locked : undefined
    if (locked && !mayPassLock(reason, options)) throw new WorktreeLockedError(path, reason)
    if (
      !worktree &&
      (await exists(path)) &&
      !(await findAdminEntry(await lib.provider.findCommonGitDir(repo.path), path))
    )
      throw notOurFolder(path)
    // In an ignored folder git would delete it unasked, with all its unsaved work.
    const inner = worktrees.find((other) => !other.prunable && pathBelow(normalizePath(path), other.path))
    if (inner) throw holdsAnother(path, inner.path)
    if (agreed.files && !isFresh(options)) await assertAgreed(repo, place, agreed)
  }

  /** Where the worktree of each of git's entries is, by the folder of the entries. */
  const pointers = new Map<string, ReadonlyMap<string, string>>()

  /** The listing may be seconds old, in which an agent makes one. Of many that go, only new entries are read again. */
  async function assertHoldsNone(repo: RepositoryHandle, path: string): Promise<void> {
    const entries = `${await lib.provider.findCommonGitDir(repo.path)}/worktrees`
    const known = pointers.get(entries)
    const now = new Map<string, string>()
    for (const name of (await unlessMissing(readdir(entries))) ?? []) {
      const pointer = known?.get(name) ?? (await readWorktreePointer(`${entries}/${name}`).catch(() => undefined))
      if (pointer) now.set(name, pointer)
    }
    pointers.set(entries, now)
    for (const pointer of now.values())
      if (pathBelow(normalizePath(path), dirname(pointer)) && (await exists(pointer)))
        throw holdsAnother(path, dirname(pointer))
  }

  /** Answers git's entry of the worktree as it is now. */
  async function assertAgreed(repo: RepositoryHandle, place: GuardedPlace, agreed: AgreedLoss) {
    const { work, worktree } = await lookThrough({ lib, db, removed }, repo, place, { ofBranch: false })
    const now = { ...work, headSha: worktree?.sha ?? null }
    const [loss] = listLossesBeyond(now, { deleteBranch: false }, agreed)
    if (loss) throw refusalOf(loss, place.path, agreed !== nothingAgreed)
    return worktree
  }

  /** Answers whether anybody may have gone on there until now. */
  async function endWhatRuns(worktreePath: string): Promise<boolean> {
    try {
      return await withTimeout(stopWhatRunsIn(worktreePath), stopBudgetMs)
    } catch (err) {
      if (err instanceof CancellationError && err.reason === 'timeout')
        logger.warn('ending what runs in a worktree outran its budget; removing it anyway', {
          worktreePath,
          budgetMs: stopBudgetMs,
        })
      else logger.warn('ending what runs in a worktree failed; removing it anyway', { worktreePath, err })
      return true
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
      taskIds: bindings.map(({ taskId }) => taskId),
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

  /**
   * Whether the worktree is on its own branch. Then one look is enough: files that were written since are kept with the
   * others, and commits by their branch. Clones of submodules may have commits that no look at the files has told of.
   */
  async function isOnItsBranch({ path, worktree }: GuardedPlace): Promise<boolean> {
    const gitDir = worktree?.branchName && (await resolveGitDirUris(path))
    if (!gitDir || (await exists(`${gitDir.uri}/modules`))) return false
    const head = await readHeadState(path, { gitDir: new Map([[path, gitDir]]) })
    return typeof head === 'object' && head.branch === headsPrefix + worktree.branchName
  }

  async function remove(
    repo: RepositoryHandle,
    place: GuardedPlace,
    taskIds: string[],
    agreed: AgreedLoss,
    { force = false, inspectedAt }: DeletionOptions,
  ): Promise<void> {
    const { path } = place
    using _hidden = await listing.hide(path)
    const wasAtWork = await endWhatRuns(path)
    const isLooked = isFresh({ inspectedAt }) && (agreed === nothingAgreed || agreed.files === null)
    const isSeen = isLooked && !wasAtWork && (await isOnItsBranch(place))
    // Nobody has agreed to lose what an agent has done until it was stopped.
    const worktree = isSeen ? place.worktree : await assertAgreed(repo, { ...place, hasSubmodules: !force }, agreed)
    await assertHoldsNone(repo, path)
    await removeWorktree(
      { lib, removed },
      repo,
      { ...place, worktree },
      {
        isForced: force,
        losesCommits: agreed.head !== null,
        taskIds,
      },
    )
  }

  async function deleteWorktree(
    repo: RepositoryHandle,
    repoId: string,
    asked: string,
    options: DeletionOptions,
  ): Promise<void> {
    const { inspectedAt } = options
    let worktree: GitWorktree | undefined
    let path = normalizeLocation(asked)
    let deletion: ReturnType<typeof beginDeletion> | undefined
    try {
      const worktrees = await listSince(repo, inspectedAt)
      worktree = await findAtPath(worktrees, asked)
      path = normalizeLocation(worktree?.path ?? asked)
      const place = { repoId, path, worktree }
      const agreed = options.force ? (options.agreed ?? { head: worktree?.sha ?? null, files: null }) : nothingAgreed
      await assertDeletable(repo, place, worktrees, agreed, options)
      deletion = beginDeletion(place, options.reclaim)
      await remove(repo, place, deletion.taskIds, agreed, options)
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
      if (inspectedAt === undefined) await (deletion && tellPages(repo.path, repoId))
      else tellingLater.notify(`${repoId}\0${repo.path}`)
    }
  }

  return async (repo: RepositoryHandle, repoId: string, path: string, options: DeletionOptions = {}): Promise<void> => {
    if (!isAbsolute(path)) throw invalidRequest(`The path of a worktree must be absolute: ${path}`)
    // Not from inside the worktree itself, whose folder goes.
    const main = lib.forRepo(lib.provider.cache.getCommonPath(repo.path))
    const from = (await isSamePlace(path, repo.path)) ? main : repo
    await turns.run(path, () => deleteWorktree(from, repoId, path, options))
  }
}
