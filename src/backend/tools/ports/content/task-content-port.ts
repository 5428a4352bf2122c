/*
 * Lets agents attach and detach the files and links of a task, and archive or restore its
 * resources. Each change goes to the service that carries it out, and the answer is put back into
 * typed ids, link rows or the references that the caller passed. Attaching files, updating links
 * and archiving first check that the task exists, and name the calling session as the source of
 * the change. Batches run in order without rollback: detaching files stops at a refusal, whereas
 * attaching links collects an error per address and goes on.
 */
import type { LinkAttachment, ResourceSkipReason } from '#common/tasks/resource-changes.ts'
import type { FileResource, LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { BindingStateService } from '#backend/tasks/content/binding-states.ts'
import type { ChangeSource } from '#backend/tasks/content/content-parts.ts'
import type { AttachFiles, FileAttachAnswer } from '#backend/tasks/content/file-attachments.ts'
import type { LinkAttachments } from '#backend/tasks/content/link-attachments.ts'
import { findLinkBindings } from '#backend/tasks/links/snapshots/link-bindings.ts'
import type { TaskService } from '#backend/tasks/service/task-service.ts'
import { unknownTask } from '#backend/tools/server/refusals.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { ToolError } from '#backend/tools/tool-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { toLinkRow, type LinkRow } from './link-row.ts'
import { findResourceByReference } from './resource-references.ts'

export interface LinkUpdateAnswer {
  attached: LinkRow[]
  detached: string[]
  /**
   * Holds the addresses that were attached before, and the detach references that matched no link.
   */
  unchanged: string[]
  /** The addresses that were refused; absent when none was. */
  errors?: { url: string; error: string }[]
}

/** How agents change the files and links of a task. It takes raw ids and answers typed ones. */
export interface TaskContentPort {
  fileAttach(
    callerSessionId: string,
    taskId: string,
    request: { paths: readonly string[]; copy?: boolean },
  ): Promise<FileAttachAnswer>
  /** Takes files off the task. The saved copy of a file is deleted from the disk with it, which needs `approved`. */
  fileDetach(taskId: string, fileIds: readonly string[], approved: boolean): Promise<string[]>
  fileFacts(taskId: string): { id: string; name: string; owned: boolean; missing: boolean }[]
  linkUpdate(
    callerSessionId: string,
    taskId: string,
    request: { attach?: readonly LinkAttachment[]; detach?: readonly string[] },
  ): Promise<LinkUpdateAnswer>
  /**
   * Answers in the caller's own references, not in binding ids. One reference may cover several
   * bindings.
   */
  resourceArchive(
    callerSessionId: string,
    taskId: string,
    references: readonly string[],
    restore: boolean,
  ): { applied: string[]; skipped: { id: string; reason: ResourceSkipReason }[] }
}

/**
 * An empty session id stands for the user, so a change without a calling session is not put down
 * to an agent.
 */
export const changeSourceOf = (callerSessionId: string): ChangeSource =>
  callerSessionId ? { addedBy: 'agent', sessionId: callerSessionId } : { addedBy: 'user' }

const isFile = (record: TaskResourceRecord): record is FileResource => record.kind === 'file'
const isLink = (record: TaskResourceRecord): record is LinkResource => record.kind === 'link'

export function createTaskContentPort({
  db,
  listTaskResources,
  tasks,
  attachFiles,
  taskLinks,
  bindingStates,
}: {
  db: AppDatabase
  listTaskResources: (taskId: string) => TaskResourceRecord[]
  tasks: Pick<TaskService, 'unbindTaskFsResource'>
  attachFiles: AttachFiles
  taskLinks: LinkAttachments
  bindingStates: Pick<BindingStateService, 'setState'>
}): TaskContentPort {
  // Throws for an unknown task before anything in the request is carried out.
  function requireTask(taskId: string): void {
    if (db.getTaskName(taskId) === undefined) throw unknownTask(taskId)
  }

  return {
    async fileAttach(callerSessionId, taskId, request) {
      requireTask(taskId)
      const answer = await attachFiles(taskId, request, changeSourceOf(callerSessionId))
      // The service answers raw ids, so only the id of each file is replaced and the rest passes
      // through.
      return { ...answer, attached: answer.attached.map((file) => ({ ...file, id: typedId('file', file.id) })) }
    },

    async fileDetach(taskId, fileIds, approved) {
      const detached: string[] = []
      for (const fileId of fileIds) {
        // The list is read afresh for each file, because the rounds before it awaited and changed
        // the task. An id that is not found is skipped and does not appear in the answer.
        const file = listTaskResources(taskId)
          .filter(isFile)
          .find(({ resourceId }) => resourceId === fileId)
        if (!file) continue
        const id = typedId('file', fileId)
        // This is checked right before the deletion, since a copy that was missing earlier may be
        // on disk by now. The message names the files already detached, because those rounds are
        // not undone and must not be retried.
        if (file.owned && file.onDisk && !approved) {
          throw new ToolError(
            `Owned file ${id} now exists on disk. Retry task_file_detach with the remaining fileIds to request approval. Already detached: ${detached.join(', ') || 'none'}.`,
          )
        }
        await tasks.unbindTaskFsResource(taskId, fileId, { deleteOwned: true })
        detached.push(id)
      }
      return detached
    },

    fileFacts: (taskId) =>
      listTaskResources(taskId)
        .filter(isFile)
        .map(({ resourceId, name, owned, onDisk }) => ({
          id: typedId('file', resourceId),
          name,
          owned,
          missing: !onDisk,
        })),

    async linkUpdate(callerSessionId, taskId, { attach = [], detach = [] }) {
      requireTask(taskId)
      const answer: LinkUpdateAnswer = { attached: [], detached: [], unchanged: [] }
      for (const item of attach) {
        try {
          // The flag is split off because it only says whether the link is new. What remains
          // serves as the row when the task's list holds no such address.
          const { attached, ...link } = await taskLinks.attach(taskId, item, changeSourceOf(callerSessionId))
          // Reading the list after attaching lets the row show the link as it was stored.
          const record = listTaskResources(taskId)
            .filter(isLink)
            .find(({ url }) => url === link.url)
          if (attached) answer.attached.push(record ? toLinkRow(record) : link)
          else answer.unchanged.push(link.url)
        } catch (err) {
          // A refused address does not stop the ones after it. The list of errors is made only
          // here, so it stays absent when all went well.
          answer.errors = [...(answer.errors ?? []), { url: item.url, error: errorMessage(err) }]
        }
      }
      for (const reference of detach) {
        // The links are read after the attach loop, so one that this same call attached can be
        // found here too.
        const bindingIds = findLinkBindings(db.listTaskLinks(taskId), reference).map(({ id }) => id)
        if (bindingIds.length === 0) answer.unchanged.push(reference)
        answer.detached.push(...taskLinks.detach(taskId, bindingIds).map(({ link }) => link.url))
      }
      return answer
    },

    resourceArchive(callerSessionId, taskId, references, restore) {
      requireTask(taskId)
      const records = listTaskResources(taskId)
      const referenceOf = new Map<string, string>()
      const skipped = new Map<string, ResourceSkipReason>()
      for (const reference of references) {
        const found = findResourceByReference(records, reference)
        if (!found) skipped.set(reference, 'not-found')
        // An address may stand in several records of the task. Changing only the one that was
        // found would leave the others in their old state.
        const isSameLink = (record: TaskResourceRecord) =>
          found && isLink(found) && isLink(record) && record.url === found.url && record.bindingState !== 'removing'
        for (const { id } of records.filter((record) => record === found || isSameLink(record))) {
          // The first reference that reaches a binding keeps it, and the outcome is reported under
          // that one.
          if (!referenceOf.has(id)) referenceOf.set(id, reference)
        }
      }
      const state = restore ? 'live' : 'archived'
      const outcome = bindingStates.setState(taskId, [...referenceOf.keys()], state, changeSourceOf(callerSessionId))
      const applied = new Set(outcome.applied.map((id) => referenceOf.get(id)!))
      for (const { id, reason } of outcome.skipped) {
        const reference = referenceOf.get(id)!
        // A reference counts as applied once one of its bindings changed. If it covers two and one
        // is skipped, it is only in the applied list; if both are skipped, the first reason
        // stands.
        if (!applied.has(reference) && !skipped.has(reference)) skipped.set(reference, reason)
      }
      return { applied: [...applied], skipped: [...skipped].map(([id, reason]) => ({ id, reason })) }
    },
  }
}
