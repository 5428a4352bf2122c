/*
 * Keeps the bindings between tasks and their worktrees, folders and files. The database holds the
 * bindings, a worktree lock goes with them where git allows one, and an event tells listeners
 * after a change. The detach methods serve a calling session: they check the request, refuse with
 * an explanation, and then use the plain removals. Those removals return quietly when there is
 * nothing to remove.
 */
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { folderWorktreeId } from '#common/terminal/calls.ts'
import { dirname } from 'node:path'
import { requireRepo } from '#backend/repos/catalog/registry.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'
import { claimWorktreeLock, releaseWorktreeLock } from '../locks/worktree-locks.ts'
import { recordWorktreeInRegistry, toPlace } from '../locks/worktree-registry.ts'
import { requireTask, TaskRequestRefusal } from './task-errors.ts'
import { findRepo, type TaskParts } from './task-parts.ts'
import type { TaskService } from './task-service.ts'

type GitParts = Pick<TaskParts, 'db' | 'git' | 'logger'>

/** Finds a worktree; undefined also when its repository can't be read. */
export async function findWorktree(
  { git, logger }: Pick<TaskParts, 'git' | 'logger'>,
  { id: repoId, path }: RepoRecord,
  worktreeId: string,
): Promise<WorktreeEntry | undefined> {
  const find = async (fresh: boolean) =>
    (await git.worktreeDiscover(path, repoId, { fresh })).find(({ id }) => id === worktreeId)
  try {
    // The second listing, with `fresh` set, runs only when the first doesn't contain the worktree.
    // An error in either one is logged and ends as undefined.
    return (await find(false)) ?? (await find(true))
  } catch (err) {
    logger.warn('the worktrees of a repository could not be listed', { repoId, err })
    return undefined
  }
}

/** Locks an existing worktree that was added to a task. Git can't lock a main worktree. */
export async function claimBoundWorktree(parts: GitParts, taskId: string, repo: RepoRecord, entry: WorktreeEntry) {
  // A main worktree is recorded too, so this comes before the return that skips the lock.
  recordWorktreeInRegistry(parts.db, parts.logger, repo.id, toPlace(entry), null)
  if (entry.isMainWorktree) return
  await claimWorktreeLock(parts, { repoPath: repo.path, worktreePath: entry.path, worktreeId: entry.id, taskId })
}

export function bindFsResource(
  { db, events, track }: Pick<TaskParts, 'db' | 'events' | 'track'>,
  taskId: string,
  resourceId: string,
  { addedBy = 'user' }: Provenance = {},
): void {
  requireTask(db, taskId)
  const resource = db.getFsResource(resourceId)
  if (!resource) throw new CodedError('location_not_found', `No fs resource: ${resourceId}`, { kind: 'not-found' })
  const { added } = db.bindTaskFsResource(taskId, resourceId)
  // Listeners are told even when the resource was bound already, whereas tracking counts new
  // bindings alone.
  events.emit('task-resources-changed', { taskId })
  if (added) track?.('taskResourceAdded', { taskId, kind: resource.kind, addedBy })
}

/**
 * Adds worktrees, folders and files to tasks, and removes them. On the disk, only copies that were saved for a task are
 * ever deleted.
 */
export function createTaskBindings(
  parts: GitParts & Pick<TaskParts, 'agent' | 'events' | 'recordedRemovals' | 'track'>,
) {
  const { db, agent, events, logger, recordedRemovals, track } = parts
  // Tells whether a session works in the given place, by id or by path. Without a session id, or
  // with one that isn't stored, the answer is no.
  const runsIn = (sessionId: string | undefined, worktreeId: string, path: string | null) => {
    const session = sessionId ? db.getSessionMetadata(sessionId) : undefined
    return session !== undefined && (session.worktreeId === worktreeId || session.worktreePath === path)
  }

  async function removeTaskWorktree(taskId: string, worktreeId: string): Promise<void> {
    const binding = db.getTaskWorktreeEntries(taskId).find((entry) => entry.worktreeId === worktreeId)
    if (!binding) return
    const repo = findRepo(db, binding.repoId)
    // When the repository or the worktree can't be found, there is no path to unlock. The binding
    // is removed all the same, so a worktree that has vanished from the disk doesn't stay
    // attached.
    const entry =
      repo && (await findWorktree({ ...parts, logger: logger.child('removeTaskWorktree') }, repo, worktreeId))
    if (entry) await releaseWorktreeLock(parts, { repoPath: repo.path, worktreePath: entry.path, worktreeId, taskId })
    db.removeTaskWorktree(taskId, worktreeId)
    events.emit('task-resources-changed', { taskId })
    track?.('taskResourceRemoved', { taskId, kind: 'worktree' })
  }

  const unbindTaskFsResource: TaskService['unbindTaskFsResource'] = async (taskId, resourceId, options) => {
    const resource = db.getFsResource(resourceId)
    // The unbinding happens inside this condition. It must come before the count below, which
    // would otherwise include this task and never reach 0.
    if (!resource || !db.unbindTaskFsResource(taskId, resourceId)) return
    // A copy that another task has come to use stays.
    const deletesCopy =
      options?.deleteOwned && resource.ownerTaskId && db.getTaskIdsForFsResource(resourceId).length === 0
    if (deletesCopy) {
      // The resource and the note of its pending removal change together. Otherwise a failure
      // between them could leave files on the disk that no record mentions.
      db.transaction(() => {
        db.removeFsResource(resourceId)
        db.recordUploadFolderRemoval(resourceId, resource.ownerTaskId!, resource.path)
      })
    }
    events.emit('task-resources-changed', { taskId })
    track?.('taskResourceRemoved', { taskId, kind: resource.kind })
    // The files go last, once the database has committed. The path handed over is the folder
    // around the copy, not the copy itself.
    if (deletesCopy) await recordedRemovals.removeNow(dirname(resource.path))
  }

  return {
    async addTaskWorktree(taskId, repoId, worktreeId, provenance = {}) {
      const repo = requireRepo(db, repoId)
      const entry = await findWorktree(parts, repo, worktreeId)
      // Checked after the wait, because the task may have been deleted while git was listing
      // worktrees.
      requireTask(db, taskId)
      await db.deferTaskRowChanges(async () => {
        // The real worktree takes the place of the planned one in a single step, so readers don't
        // see the repository both planned and present.
        db.transaction(() => {
          // A worktree that wasn't found is still bound, with a null branch, and then gets no
          // lock.
          db.addTaskWorktree(taskId, repoId, worktreeId, entry?.branch ?? null, provenance)
          db.removeTaskPlannedPlace(taskId, repoId)
        })
        if (entry) await claimBoundWorktree({ ...parts, logger: logger.child('addTaskWorktree') }, taskId, repo, entry)
        events.emit('task-resources-changed', { taskId })
      })
      // Reached only when binding and locking have succeeded, so a failed attempt isn't counted.
      track?.('taskResourceAdded', { taskId, kind: 'worktree', addedBy: provenance.addedBy ?? 'user' })
    },
    removeTaskWorktree,
    removeTaskPlannedPlace(taskId, repoId) {
      const removed = db.removeTaskPlannedPlace(taskId, repoId)
      if (removed) events.emit('task-resources-changed', { taskId })
      return removed
    },
    // `bindFsResource` throws directly. The async wrapper turns that into a rejected promise for
    // the callers of the service.
    bindTaskFsResource: async (taskId, resourceId, provenance) => bindFsResource(parts, taskId, resourceId, provenance),
    unbindTaskFsResource,

    async detachTaskWorktree(taskId, worktreeId, { callerSessionId } = {}) {
      const binding = db.getTaskWorktreeEntries(taskId).find((entry) => entry.worktreeId === worktreeId)
      if (!binding) {
        throw new TaskRequestRefusal(
          `Worktree ${worktreeId} is not attached to this task. Call task_get (detail:"full") to see the worktrees you can act on.`,
        )
      }
      // A worktree that isn't in the registry gives null for path and branch, and is reported with
      // `gone` false.
      const { path = null, branch = null, goneAt = null } = db.getWorktree(worktreeId) ?? {}
      if (runsIn(callerSessionId, worktreeId, path)) {
        throw new TaskRequestRefusal(
          `Worktree ${worktreeId} is the working copy this session runs in — you cannot detach it from within itself.`,
        )
      }
      // Counted for the answer only: sessions that run in the worktree don't prevent the
      // detaching.
      const liveSessionCount = agent.getLiveSessionsForWorktree(worktreeId, path).length
      await removeTaskWorktree(taskId, worktreeId)
      const message = 'The worktree binding was detached; the worktree, branch, and directory were left on disk.'
      return { worktreeId, repoId: binding.repoId, path, branch, gone: goneAt !== null, liveSessionCount, message }
    },

    async detachTaskFolder(taskId, folderId, { callerSessionId } = {}) {
      const task = db.getTaskSummary(taskId)
      const folder = db.getFsResource(folderId)
      // A resource that is attached but is a file is refused as well.
      if (!task?.fsResourceIds.includes(folderId) || folder?.kind !== 'folder') {
        throw new TaskRequestRefusal(
          `Folder ${folderId} is not attached to this task. Call task_get (detail:"full") to see the folders you can act on.`,
        )
      }
      const { name, path } = folder
      // Detaching this folder would part the task from its own notes, so it is refused whoever
      // asks.
      if (task.folderPath === path) {
        throw new TaskRequestRefusal(
          `${name} is the task's own folder, which holds its notes and saved copies, so it cannot be detached.`,
        )
      }
      // Sessions record a folder as if it were a worktree, under an id derived from the folder's,
      // so the same check serves both.
      if (runsIn(callerSessionId, folderWorktreeId(folderId), path)) {
        throw new TaskRequestRefusal(
          `Folder ${name} is where this session runs, so you cannot detach it from within itself.`,
        )
      }
      const liveSessionCount = agent.getLiveSessionsForWorktree(folderWorktreeId(folderId), path).length
      // No options are passed, so `deleteOwned` is unset and the folder stays on the disk.
      await unbindTaskFsResource(taskId, folderId)
      return { folderId, name, path, liveSessionCount }
    },
  } satisfies Partial<TaskService>
}
