import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { formatTaskShareUrl, parseTaskShareReference, type TaskShareReference } from '#common/sharing/share-link.ts'
import type * as Share from '#common/sharing/task-share.ts'
import { clipText } from '#common/text/clip-text.ts'
import { requireTask } from '../service/task-errors.ts'
import { toTaskSummary } from '../service/task-summary.ts'
import type { DraftsClient } from './drafts-client.ts'
import { TaskShareError } from './share-errors.ts'
import type { ShareParts } from './share-parts.ts'
import { decodeTaskSharePatch, encodeTaskSharePatch } from './share-patch.ts'
import { attachImportedRepositories, importBundle, type BegunImport } from './task-import.ts'
import { captureTask, describeTaskForShare } from './task-snapshot.ts'

/** Shares tasks by links, and imports tasks that others have shared. */
export interface TaskShareService {
  describeTaskForShare(taskId: string): Share.TaskShareOptions
  createShare(request: Share.CreateTaskShareRequest): Promise<Share.CreatedTaskShare>
  previewSharedTask(reference: TaskShareReference): Promise<Share.TaskSharePreview>
  importSharedTask(request: Share.ImportTaskShareRequest): Promise<Share.ImportedTaskShare>
  revokeShare(reference: TaskShareReference): Promise<void>
  /** The shared tasks, the newest first. */
  listShares(): Share.TaskShareEntry[]
  /** Gives imported tasks the places that they lacked when the last back end was killed. Never fails. */
  resumeCutOff(): Promise<void>
}

const maxPreviewLength = 20_000
const toPreviewText = (text: string) => (text.length > maxPreviewLength ? `${clipText(text, maxPreviewLength)}…` : text)

function refuseWithoutService(): never {
  throw new TaskShareError('Tasks cannot be shared here, because no sharing service is set up.', 'unavailable')
}

/** Stands in while the service for shared tasks has no address. */
export const noTaskSharing: TaskShareService = {
  describeTaskForShare: refuseWithoutService,
  createShare: refuseWithoutService,
  previewSharedTask: refuseWithoutService,
  importSharedTask: refuseWithoutService,
  revokeShare: refuseWithoutService,
  listShares: () => [],
  resumeCutOff: async () => {},
}

export function createTaskShareService(parts: ShareParts, drafts: DraftsClient): TaskShareService {
  const { db, events } = parts
  const imports = createKeyedQueue()
  const cutOff = db.listCutOffWork<BegunImport>('import').map(({ details }) => details)
  const announce = () => events.emit('task-shares-changed', {})
  const download = async (reference: TaskShareReference) =>
    decodeTaskSharePatch(await drafts.fetchPatch(reference), reference.sha256)

  return {
    describeTaskForShare: (taskId) => describeTaskForShare(parts, taskId),

    async createShare(request) {
      const { taskId, organizationId, access } = request
      const bundle = await captureTask(parts, request)
      const content = encodeTaskSharePatch(bundle)
      const reference = await drafts.publish(bundle.task.name, { organizationId, access }, content)
      db.recordTaskShareExport(taskId, bundle.task.name, reference)
      announce()
      const snapshot = {
        notes: bundle.notes.length,
        links: bundle.links.length,
        repositories: bundle.repositories.length,
        files: bundle.files.length,
        sessions: bundle.conversations.length,
        bytes: Buffer.byteLength(content.patch),
      }
      return { reference, url: formatTaskShareUrl(reference), snapshot }
    },

    async previewSharedTask(reference) {
      const { capturedAt, task, notes, links, repositories, files, conversations } = await download(reference)
      return {
        reference,
        capturedAt,
        name: task.name,
        prompt: toPreviewText(task.prompt),
        notes: notes.map(({ title, content }) => ({ title, content: toPreviewText(content) })),
        links,
        repositories,
        files: files.map(({ name, mimeType, sizeBytes }) => ({ name, mimeType, sizeBytes })),
        conversations: conversations.map(({ label, content }) => ({ label, content: toPreviewText(content) })),
      }
    },

    importSharedTask(request) {
      const { draftId, sha256 } = request.reference
      const key = `${draftId}:${sha256}`
      return imports.run(key, async () => {
        const earlier = db.getTaskSummary(db.getTaskShareImport(key) ?? '')
        if (earlier) return { task: toTaskSummary(earlier), alreadyImported: true }
        events.emit('task-share-import-progress', { draftId, step: 'download' })
        const bundle = await download(request.reference)
        const taskId = await importBundle(parts, bundle, request, (id) => db.recordTaskShareImport(key, id))
        return { task: toTaskSummary(requireTask(db, taskId)), alreadyImported: false }
      })
    },

    async revokeShare(reference) {
      await drafts.remove(reference).catch((err: unknown) => {
        // It is gone already, which is what was asked for.
        if (!(err instanceof TaskShareError && err.code === 'not-found')) throw err
      })
      if (db.removeTaskShareExport(reference.draftId)) announce()
    },

    listShares: () =>
      db.listAllTaskShareExports().map(({ taskId, taskName, createdAt, ...stored }) => {
        const reference = parseTaskShareReference(stored)
        const taskDeleted = db.getTaskName(taskId) === undefined
        return { taskId, taskName, taskDeleted, reference, url: formatTaskShareUrl(reference), createdAt }
      }),

    async resumeCutOff() {
      await Promise.all(cutOff.splice(0).map((begun) => attachImportedRepositories(parts, begun)))
    },
  }
}
