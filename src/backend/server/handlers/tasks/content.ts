/*
 * Builds the handlers by which the app reads and changes the links, notes and resource states of a
 * task. Each entry gives the schemas of its positional arguments and a function that hands the
 * values to a service, so the order of the schemas must match the order of the parameters. Changes
 * to notes go through the notes service, while their listings and histories are read straight from
 * the database. The handlers keep no state of their own, and the closing type check makes the set
 * match what the app page may call.
 */
import { z } from 'zod'
import { CodedError } from '#common/server/coded-error.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { userChange } from '#backend/tasks/content/content-parts.ts'
import { toTaskContextItemRecord } from '#backend/tasks/resources/resource-records.ts'
import { checked, flag, id, optional, orNull } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * No minimum is set, so an empty list passes and reaches the service as it is.
 */
const ids = z.array(id)
/**
 * Zero is a valid version, while -1 and 1.5 are refused.
 */
const version = z.int().min(0)
/**
 * The provider and title may be null as well as absent, but the address has to meet the same rule
 * as an id.
 */
const linkAttachment = z.object({
  url: id,
  kind: optional(z.enum(['issue', 'pr', 'url', 'artifact'])),
  provider: z.string().nullish(),
  title: z.string().nullish(),
})

/** Requests about the links and notes of a task, and for archiving and removing its resources. */
export const createTaskContentHandlers = ({
  db,
  links: { refresher },
  taskLinks,
  taskNotes,
  bindingStates,
}: Pick<BackendServices, 'db' | 'links' | 'taskLinks' | 'taskNotes' | 'bindingStates'>) =>
  ({
    addTaskLink: checked([id, linkAttachment], (taskId, input) => taskLinks.attach(taskId, input, userChange)),
    setAsideTaskLink: checked([id, linkAttachment], (taskId, input) => taskLinks.setAside(taskId, input)),
    removeTaskLink: checked([id, id], (taskId, bindingId) => void taskLinks.detach(taskId, [bindingId])),
    removeTaskLinks: checked([id, ids], (taskId, bindingIds) => void taskLinks.detach(taskId, bindingIds)),
    setTaskLinkLabel: checked([id, id, orNull(z.string())], (taskId, bindingId, label) => {
      // Only the test is trimmed, not the value: a label of two spaces becomes null, while " Spec
      // " is passed on with its spaces. A false result means that no link was changed, and it has
      // to become an error so that the page doesn't take it for success.
      if (taskLinks.setLabel(taskId, bindingId, label?.trim() ? label : null)) return
      throw new CodedError('task_link_not_found', 'The task no longer has that link.', { kind: 'not-found' })
    }),
    refreshTaskLinks: checked(
      [id, optional(z.enum(['pr', 'issue'])), flag, optional(id)],
      (taskId, linkKind, force, bindingId) => refresher.refreshTaskLinks(taskId, { linkKind, force, bindingId }),
    ),
    refreshTaskProviderData: checked([id], (taskId) =>
      refresher.refreshNow(taskId, { reason: 'user-request', parts: 'all', bypassFloor: true }),
    ),

    setTaskResourceState: checked(
      [id, ids, z.enum(['live', 'archived', 'removing', 'removed'])],
      (taskId, named, state) =>
        state === 'removed'
          ? bindingStates.removeNow(taskId, named)
          : bindingStates.setState(taskId, named, state, userChange),
    ),
    renewTaskResourceHolds: checked([id, ids], (taskId, named) => bindingStates.renewHolds(taskId, named)),
    finalizeTaskResourceRemovals: checked([id, ids], (taskId, named) => bindingStates.finalizeRemovals(taskId, named)),

    getTaskContext: checked([id], (taskId) => ({ items: db.listTaskFiles(taskId).map(toTaskContextItemRecord) })),
    addTaskContextItem: checked(
      [id, z.object({ id: optional(id), content: z.string(), title: z.string().nullish() })],
      (taskId, note) => taskNotes.add(taskId, note, userChange),
    ),
    deleteTaskContextItem: checked([id, id], (taskId, itemId) => taskNotes.remove(taskId, itemId, userChange)),
    listTaskNoteHistories: checked([id], (taskId) => db.listNoteHistorySummaries(taskId)),
    getTaskNoteHistory: checked([id, id], (taskId, noteId) => db.listNoteRevisions(taskId, noteId)),
    getTaskNoteRevision: checked([id, id, version], (...revision) => db.getNoteRevision(...revision) ?? null),
    restoreTaskNoteRevision: checked(
      [id, id, version, optional(version)],
      (taskId, noteId, restored, expectedVersion) =>
        taskNotes.restore(taskId, { noteId, version: restored, expectedVersion }, userChange),
    ),
  }) satisfies HandlerSet<'app'>
