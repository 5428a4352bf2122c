import { mkdir } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { isZeroSha } from '#common/git/revisions.ts'
import { taskIdOfLockReason, taskLockReason } from '#common/git/worktree-lock-reason.ts'
import type { WorktreeRecreateAnswer } from '#common/git/worktrees.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { remotesPrefix } from '#backend/git/records/ref-names.ts'
import type { Worktree } from '#backend/storage/tables/worktrees.ts'
import { commandFailed, WorktreeLockedError } from '../errors/git-command-error.ts'
import { getDefaultBranch } from '../facade/default-branch.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { withoutHeadsPrefix, type WorktreeCreation } from './creation.ts'
import { findRegisteredWorktree, type WorktreeListing } from './listing.ts'
import type { PathTurns } from './path-turns.ts'
import { forgetWorktree } from './removal.ts'
import { giveCommitsABranch } from './removed/stray-commits.ts'
import { findAtPath } from './worktree-entry.ts'
import { exists, moveStrayFilesAside } from './worktree-folder.ts'

/** Makes what brings a worktree back from its row. With `restore` it is the system that does, and may reclaim it again. */
export function createWorktreeRecreation(
  { lib, db, events, logger, removed }: Pick<GitServiceParts, 'lib' | 'db' | 'events' | 'logger' | 'removed'>,
  listing: WorktreeListing,
  creation: WorktreeCreation,
  turns: PathTurns,
) {
  /** Git still knows a worktree whose folder was deleted by hand. A prune would also forget those on a drive that is away. */
  async function freePath(repo: RepositoryHandle, path: string, branch: string): Promise<void> {
    const stale = !(await exists(path)) && (await findRegisteredWorktree(repo, path))
    if (!stale) return
    const reason = typeof stale.locked === 'string' ? stale.locked : undefined
    if (stale.locked && !taskIdOfLockReason(reason)) throw new WorktreeLockedError(path, reason)
    // That fails where the disk is away. Git must go on knowing the worktree then, which lies there with its changes.
    await mkdir(dirname(path), { recursive: true }).catch((err: unknown) => {
      const message = `There is no folder ${dirname(path)}, and Orvane can't make it. If it is on a disk that is not connected, connect that: the worktree is still there.`
      throw commandFailed(message, errorMessage(err))
    })
    // Git's entry is the last thing that names them.
    if (stale.type === 'detached' && stale.sha) await giveCommitsABranch({ lib, logger }, repo, stale.sha, branch)
    await removed.finishAt(repo, stale.path)
    await forgetWorktree(lib, repo, stale.path)
    lib.close(stale.path)
  }

  async function findFallbackStart(
    repo: RepositoryHandle,
    base: string | null,
    branch: string,
  ): Promise<string | undefined> {
    if (base && (await repo.refs.validateReference(base, { force: true }))) return base
    const startPoint =
      (await getDefaultBranch(lib, repo, logger, { remote: 'origin', preserveRemote: true })) ??
      (await getDefaultBranch(lib, repo, logger))
    logger.warn('recorded base no longer resolves; recreating the branch off a fallback', {
      repoPath: repo.path,
      base,
      branch,
      startPoint: startPoint ?? 'HEAD',
    })
    return startPoint
  }

  /**
   * Deleting a branch also deletes its upstream, and what is stored of its base. The upstream is the remote branch of the
   * same name that has its commits. Here, the name of a fork's branch may begin with that of the remote.
   */
  async function restoreSettings(
    repo: RepositoryHandle,
    branch: string,
    head: string,
    base: string | null,
  ): Promise<void> {
    if (base) await repo.branches.storeBaseBranchName(branch, base)
    // Without commits of its own, it would be in branches that have nothing to do with it.
    if (base && (await repo.commits.isAncestorOf(head, base))) return
    const upstreams = (await repo.remotes.getRemotes({ sort: true })).flatMap(({ name }) => [
      `${remotesPrefix}${name}/${branch}`,
      ...(branch.startsWith(`${name}-`) ? [`${remotesPrefix}${name}/${branch.slice(name.length + 1)}`] : []),
    ])
    for (const upstream of upstreams) {
      const tip = await repo.refs.validateReference(upstream, { force: true })
      if (tip && (await repo.commits.isAncestorOf(head, tip))) return repo.branches.setUpstreamBranch(branch, upstream)
    }
  }

  async function createAgain(
    repo: RepositoryHandle,
    { repoId, path, branch: recorded, head, base, createdBy, sessionId }: Worktree,
  ): Promise<WorktreeRecreateAnswer> {
    if (!path || (!recorded && !base))
      throw commandFailed(`Nothing recorded to recreate ${path ?? 'the worktree'} from`)
    const branch = recorded ? withoutHeadsPrefix(recorded) : basename(path)
    const origin = { base, createdBy, sessionId }
    await freePath(repo, path, branch)
    if (await repo.refs.validateReference(`refs/heads/${branch}`, { force: true }))
      return { ...(await creation.createFromBranch(repo, repoId, { path, branch }, origin)), branchRecreated: false }

    const lastHead = head && !isZeroSha(head) && (await repo.refs.validateReference(head, { force: true }))
    const baseBranch = lastHead || (await findFallbackStart(repo, base, branch))
    const request = { path, branch, baseBranch, noTrack: true }
    const answer = await creation.create(repo, repoId, request, origin, { restoresBranch: true })
    if (!lastHead) return { ...answer, branchRecreated: true, branchBase: baseBranch ?? null }
    if (!answer.adopted)
      await restoreSettings(repo, branch, lastHead, base).catch((err: unknown) =>
        logger.warn('the base or the upstream of a branch was not restored', { repoPath: repo.path, branch, err }),
      )
    return { ...answer, branchRecreated: false }
  }

  /** Locks the worktree again for its task: the earlier lock went with it. */
  async function lockForTask(repo: RepositoryHandle, worktreeId: string, path: string): Promise<void> {
    const [{ taskId } = {}] = db.getTasksForWorktree(worktreeId)
    if (!taskId) return
    await repo.worktrees
      .lockWorktree(path, { reason: taskLockReason(taskId) })
      .catch((err: unknown) => logger.warn('failed to lock worktree', { taskId, worktreePath: path, err }))
  }

  function notifyTasks(worktreeId: string): void {
    for (const taskId of db.boundTaskIds(worktreeId)) events.emit('task-resources-changed', { taskId })
  }

  return async (
    repo: RepositoryHandle,
    repoId: string,
    worktreeId: string,
    { restore }: { restore?: boolean } = {},
  ): Promise<WorktreeRecreateAnswer> => {
    const path = db.getWorktree(worktreeId)?.path
    if (path) await turns.untilFree(path)
    const row = db.getWorktree(worktreeId)
    if (row?.repoId !== repoId) throw commandFailed(`Unknown worktree: ${worktreeId}`)
    // The folder may have gone before anything noticed and marked the row.
    if (!row.goneAt && (!row.path || (await exists(row.path)))) {
      if (!restore) {
        db.markWorktreeRecreated(worktreeId)
        notifyTasks(worktreeId)
      }
      return { worktrees: await listing.list(repo, repoId), adopted: true, branchRecreated: false }
    }

    const earlierFiles = row.path ? await moveStrayFilesAside(row.path) : undefined
    if (earlierFiles) logger.warn('moved aside what lay where a worktree comes back', { path: row.path, earlierFiles })
    const answer = await createAgain(repo, row)
    const returned = await findAtPath(answer.worktrees, row.path!)
    if (returned && returned.id !== worktreeId)
      logger.warn('recreated worktree came back under a different registry id', { worktreeId, returnedId: returned.id })
    if (restore && row.reclaimedAt && !answer.adopted) db.markWorktreeRestored(worktreeId)
    else {
      db.clearWorktreeGone(worktreeId)
      db.markWorktreeRecreated(worktreeId)
    }
    if (returned && !answer.adopted) await lockForTask(repo, worktreeId, returned.path)
    notifyTasks(worktreeId)
    return earlierFiles ? { ...answer, earlierFiles } : answer
  }
}
