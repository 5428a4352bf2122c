/*
 * Brings worktree rows in line with the disk after a deletion was cut short or a folder vanished.
 * The recovery pass starts from pending records: it restores files, compares the worktree with
 * git's listing, then rolls the deletion back or marks the worktree gone, and drops the record
 * last. The cleanup starts from a path and marks the live row found there, unless a checkout can
 * still be read. A rollback and a cleanup both tell the bound tasks by event.
 */
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import type { PendingWorktreeDeletion } from '#backend/storage/tables/worktree-deletions.ts'
import { readCheckout } from '../catalog/checkout-files.ts'
import { findAtPath } from '../worktrees/worktree-entry.ts'
import type { DiscoveryParts } from './discovery-parts.ts'
import { isOnDisk } from './worktree-sweep.ts'

/**
 * Makes a pass that undoes or completes the deletions that the last back end left unfinished. It is made at the start:
 * a deletion that is recorded later is this back end's own, and still running.
 */
export function createDeletionRecovery({ db, git, events, logger, aborted }: DiscoveryParts): () => Promise<void> {
  // With the start time in the name, a later deletion of the same worktree isn't taken for an
  // interrupted one.
  const nameOf = ({ worktreeId, startedAt }: PendingWorktreeDeletion) => `${worktreeId} ${startedAt}`
  const interrupted = new Set(db.listPendingWorktreeDeletions().map(nameOf))
  const listInterrupted = () => db.listPendingWorktreeDeletions().filter((each) => interrupted.has(nameOf(each)))

  function rollBack({ worktreeId, bindings, weTombstoned }: PendingWorktreeDeletion) {
    db.transaction(() => {
      if (weTombstoned) db.clearWorktreeGone(worktreeId)
      for (const binding of bindings) db.restoreTaskWorktreeBinding(binding)
    })
    // Sent after the transaction, so that listeners find the restored bindings. The set gives a
    // task with two bindings one event.
    for (const taskId of new Set(bindings.map((each) => each.taskId))) events.emit('task-resources-changed', { taskId })
    logger.info('rolled back an interrupted worktree deletion', { worktreeId, bindings: bindings.length })
  }

  return async () => {
    if (aborted.aborted || interrupted.size === 0) return
    const repos = db.getRepos()
    // Holds promises, so two deletions in one repository ask git once, and a failed listing fails
    // both. The next pass starts empty.
    const listings = new Map<string, Promise<WorktreeEntry[]>>()
    for (const deletion of listInterrupted()) {
      const { worktreeId, repoId } = deletion
      const repo = repos.find(({ id }) => id === repoId)
      // The record stays pending, so a later pass can take it up once the repository is trusted.
      if (repo && !repo.trusted) continue
      try {
        const { path } = db.getWorktree(worktreeId) ?? {}
        if (repo && path) await git.worktreeRestoreFiles(repo.path, path)
        const worktrees =
          repo &&
          (await listings.getOrInsertComputed(repoId, () => git.worktreeDiscover(repo.path, repoId, { fresh: true })))
        if (aborted.aborted) return
        // The record may have been settled during the awaits above, so it is looked up again
        // before anything is written.
        if (!listInterrupted().some((each) => each.worktreeId === worktreeId)) continue
        // An unknown repository changes no rows. A worktree that is listed and on disk is rolled
        // back; one that fails either test is marked gone.
        if (!worktrees) logger.warn('dropping pending worktree deletion for unknown repo', { worktreeId, repoId })
        else if (worktrees.some((entry) => entry.id === worktreeId && isOnDisk(entry))) rollBack(deletion)
        else db.markWorktreeGone(worktreeId)
        // A throw above skips this, so the record and its name remain for another try in the next
        // pass.
        db.clearPendingWorktreeDeletion(worktreeId)
        interrupted.delete(nameOf(deletion))
      } catch (err) {
        logger.warn('pending worktree deletion recovery failed', { worktreeId, err })
      }
    }
  }
}

/** Marks the row of a worktree that has vanished, and tells its tasks. */
export async function cleanUpGoneWorktree(
  { db, events, logger, aborted, restSessions }: DiscoveryParts,
  worktreePath: string,
) {
  try {
    // Rows without a path can't be matched and are left out.
    const rows = db.listLiveWorktrees().flatMap(({ id, path }) => (path ? [{ id, path }] : []))
    const row = await findAtPath(rows, worktreePath)
    // The news may come after the worktree was made again.
    if (!row || (await readCheckout(row.path)) || aborted.aborted || !db.markWorktreeGone(row.id)) return
    for (const taskId of db.boundTaskIds(row.id)) events.emit('task-resources-changed', { taskId })
    await restSessions(row.id)
  } catch (err) {
    logger.child('worktrees').warn('worktree-gone binding cleanup failed', { worktreePath, err })
  }
}
