/*
 * Builds the services that write the notes, links and files of a task from one shared bundle of
 * parts. The note writer and the link service are made first, because the binding state service is
 * handed both. Once the back end has started, and unless its background work was aborted by then,
 * one sweep of the binding states runs, followed by one of the staged uploads. Releasing the back
 * end disposes the binding states.
 */
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import type { AttachmentFolders } from '#backend/tasks/attachments/attachment-folders.ts'
import type { TaskAttachments } from '#backend/tasks/attachments/task-attachments.ts'
import { createBindingStateService } from '#backend/tasks/content/binding-states.ts'
import type { ContentParts } from '#backend/tasks/content/content-parts.ts'
import { createFileAttachments } from '#backend/tasks/content/file-attachments.ts'
import { createLinkAttachments } from '#backend/tasks/content/link-attachments.ts'
import { createTaskNoteWriter } from '#backend/tasks/content/note-writer.ts'
import { sweepStagedUploads } from '#backend/tasks/content/staged-uploads.ts'
import type { LinkSnapshotService } from '#backend/tasks/links/snapshots/link-snapshots.ts'
import type { TaskContextStore } from '#backend/tasks/service/task-context-store.ts'
import type { TaskService } from '#backend/tasks/service/task-service.ts'
import type { ServiceContext } from '../services.ts'

/**
 * `db` is left out because it is taken from the service context; the caller hands over the other
 * parts.
 */
interface Neighbours extends Omit<ContentParts, 'db'> {
  tasks: TaskService
  taskContext: TaskContextStore
  listTaskResources: (taskId: string) => TaskResourceRecord[]
  taskAttachments: TaskAttachments
  folders: AttachmentFolders
  provider: ProviderReads
  snapshots: LinkSnapshotService
}

/** How long unsent uploads are kept. A draft may name them for weeks before it is sent. */
const stagedUploadMaxAgeMs = 30 * 24 * 3_600_000

/** Creates the services that change the notes, files and links of tasks, for pages and agents alike. */
export function createContentServices(context: ServiceContext, neighbours: Neighbours) {
  const { db, started, background, onRelease } = context
  const logger = context.logger.child('task-content')
  // The context's `db` and the child logger are spread last, so they win over fields of the same
  // name among the neighbours.
  const parts = { ...neighbours, db, logger }
  const taskNotes = createTaskNoteWriter(parts)
  const taskLinks = createLinkAttachments(parts)
  const bindingStates = createBindingStateService({ ...parts, notes: taskNotes, links: taskLinks })
  onRelease(() => bindingStates.dispose())
  // Nobody waits for this chain, so the services are returned before either sweep has run.
  void started.then(async () => {
    if (background.aborted) return
    await bindingStates.sweep()
    await sweepStagedUploads(neighbours.folders.staging, logger, stagedUploadMaxAgeMs, Date.now())
  })
  return { taskNotes, taskLinks, bindingStates, attachFiles: createFileAttachments(parts) }
}
