/*
 * Builds the handlers for the places where a task's work lives: its worktrees, bound folders and
 * owned files. Most pass their checked arguments on to the task service. Creating a worktree for a
 * session also goes through a cache held by the factory, so repeated requests for one start share
 * one worktree. Making a lost folder again touches the disk and then tells the tasks that hold it.
 */
import { mkdir } from 'node:fs/promises'
import { z } from 'zod'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import type { LaunchedPlace } from '#common/tasks/launch.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { renameOwnedFile } from '#backend/tasks/resources/owned-file-rename.ts'
import { requireTask, TaskRequestRefusal } from '#backend/tasks/service/task-errors.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'
import { repoConfig } from './launch-schemas.ts'

type PlaceServices = Pick<
  BackendServices,
  'bindTaskDirectory' | 'db' | 'events' | 'listTaskResources' | 'logger' | 'tasks'
>

/** Requests about the worktrees, folders and files of tasks. */
export const createTaskPlaceHandlers = (services: PlaceServices) => {
  const { db, events, tasks } = services
  /**
   * Places of sessions that are being started. The same start may come twice, from another window, or from a page that
   * was reloaded before it got the answer.
   */
  const sessionPlaces = new PromiseCache<string, LaunchedPlace>({ capacity: 100 })
  return {
    listTaskResources: checked([id], services.listTaskResources),
    listTasksResources: checked([z.array(id)], (taskIds) => taskIds.flatMap(services.listTaskResources)),
    addTaskWorktree: checked([id, id, id], (...args) => tasks.addTaskWorktree(...args)),
    removeTaskWorktree: checked([id, id], (...args) => tasks.removeTaskWorktree(...args)),
    createTaskWorktree: checked([id, repoConfig, optional(id)], async (taskId, config, sessionId) => {
      const create = async () => {
        // The setup part is taken out of the answer, and the repository id is added to what
        // remains.
        const { newWorktreeSetup: _setup, ...place } = await tasks.createTaskWorktree(taskId, config)
        return { repoId: config.repoId, ...place }
      }
      // Without a session there is nothing to recognise a repeat by, so each such request makes a
      // worktree.
      if (sessionId === undefined) return create()
      // The configuration is part of the key, so the same session asking for a different branch
      // does not get the earlier place. Encoding an array keeps the parts from running together.
      const key = JSON.stringify([taskId, config, sessionId])
      const made = sessionPlaces.peek(key)
      // An entry marked with `goneAt` no longer counts, even though it is still listed for the
      // task.
      const isBound = ({ worktreeId }: LaunchedPlace) =>
        db.getTaskWorktreeEntries(taskId).some((entry) => entry.worktreeId === worktreeId && !entry.goneAt)
      // A finished place is forgotten once its worktree has left the task, so the next request
      // makes a new one. A pending one is kept, because its worktree cannot be bound yet and the
      // second request should share it. Nothing is awaited from the peek to `getOrCreate`, so no
      // other request can slip in between.
      if (made && made !== 'pending' && !isBound(made.value)) sessionPlaces.delete(key)
      return sessionPlaces.getOrCreate(key, create)
    }),
    removeTaskPlannedPlace: checked([id, id], (...args) => tasks.removeTaskPlannedPlace(...args)),
    inspectTaskWorktrees: checked([id], (taskId) => tasks.inspectTaskWorktrees(taskId)),
    inspectTasksWorktrees: checked([z.array(id)], (taskIds) => tasks.inspectTasksWorktrees(taskIds)),
    listTasksForWorktree: checked([id], (worktreeId) => db.getTasksForWorktree(worktreeId)),

    bindTaskFsResource: checked([id, id], (...args) => tasks.bindTaskFsResource(...args)),
    unbindTaskFsResource: checked([id, id, optional(z.object({ deleteOwned: z.boolean().optional() }))], (...args) =>
      tasks.unbindTaskFsResource(...args),
    ),
    attachFolderToTask: checked([z.object({ taskId: id, cwd: id })], services.bindTaskDirectory),
    recreateTaskFolder: checked([id, id], async (taskId, resourceId) => {
      const folder = db.getFsResource(resourceId)
      // Both conditions are needed: the resource must belong to this very task, and it must be a
      // folder and not a file. Otherwise a request could create a path that belongs to another
      // task.
      if (!requireTask(db, taskId).fsResourceIds.includes(resourceId) || folder?.kind !== 'folder') {
        throw new TaskRequestRefusal('The task has no such folder.')
      }
      // With `recursive`, missing parent folders are made too, and a folder that already exists is
      // no error.
      await mkdir(folder.path, { recursive: true }).catch((err: unknown) => {
        throw new TaskRequestRefusal(`The folder could not be made again: ${errorMessage(err)}`)
      })
      // Several tasks may hold the same folder, so each of them is told and not just the one that
      // asked.
      for (const holder of db.getTaskIdsForFsResource(resourceId))
        events.emit('task-resources-changed', { taskId: holder })
      return folder
    }),
    renameOwnedFile: checked([id, id, z.string()], (...args) => renameOwnedFile(services, ...args)),
  } satisfies HandlerSet<'app'>
}
