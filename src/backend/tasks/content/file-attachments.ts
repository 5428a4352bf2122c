/*
 * Attaches files to a task by their paths, either bound where they lie or stored as copies. The
 * paths are handled one after another: each is checked, compared with those seen before, refused
 * if it lies in the task's own attachments folder, and then given to `bind` or `saveCopy`. The
 * answer's lists fill up along the way, and whatever is thrown for a path becomes an entry in
 * `errors`, so the request as a whole still succeeds.
 */
import { stat } from 'node:fs/promises'
import { basename, isAbsolute, resolve } from 'node:path'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { mimeTypeOf } from '#common/files/mime-types.ts'
import { openOutsideFile, refuseOwnFile } from '#backend/foundation/files/outside-files.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { AttachmentFolders } from '../attachments/attachment-folders.ts'
import type { TaskAttachments } from '../attachments/task-attachments.ts'
import type { TaskService } from '../service/task-service.ts'
import type { ChangeSource, ContentParts } from './content-parts.ts'

export interface AttachedFile {
  id: string
  name: string
  path: string
  /** Set when the file is a copy that was saved for the task. */
  owned?: true
}

export interface FileAttachAnswer {
  attached: AttachedFile[]
  /** The paths of files that the task has already. */
  unchanged: string[]
  errors: { path: string; error: string }[]
}

/**
 * Adds files to a task where they lie, or with `copy` saves copies in the task's folder. A file that fails doesn't stop
 * the others.
 */
export type AttachFiles = (
  taskId: string,
  request: { paths: readonly string[]; copy?: boolean },
  source: ChangeSource,
) => Promise<FileAttachAnswer>

/**
 * `stat` follows symbolic links, so a link to a regular file passes. Any failure of `stat` is
 * reported as a missing file. `resolve` tidies the path, so `/a/b/../x.txt` and `/a/x.txt` become
 * the same one.
 */
async function checkPath(given: string): Promise<{ path: string; sizeBytes: number }> {
  if (!isAbsolute(given)) throw new Error('Not an absolute path.')
  const found = await stat(given).catch(() => undefined)
  if (!found) throw new Error('No such file.')
  if (!found.isFile()) throw new Error('Not a regular file.')
  return { path: resolve(given), sizeBytes: found.size }
}

export function createFileAttachments({
  db,
  events,
  telemetry,
  tasks,
  taskAttachments,
  folders,
}: ContentParts & {
  tasks: Pick<TaskService, 'bindTaskFsResource'>
  taskAttachments: Pick<TaskAttachments, 'store'>
  folders: AttachmentFolders
}): AttachFiles {
  async function saveCopy(taskId: string, path: string, { addedBy = 'user' }: ChangeSource): Promise<AttachedFile> {
    // `await using` closes the file when the function ends, also when storing fails. The stream
    // therefore must not close it too.
    await using file = await openOutsideFile(path)
    const source = file.createReadStream({ autoClose: false })
    const copy = await taskAttachments.store(taskId, { name: basename(path), mimeType: mimeTypeOf(path), source })
    telemetry?.track('taskResourceAdded', { taskId, kind: 'file', addedBy })
    return { id: copy.resourceId, name: copy.name, path: copy.path, owned: true }
  }

  /** Adds a file to a task. Undefined when the task has it already. */
  async function bind(taskId: string, file: { path: string; sizeBytes: number }, source: ChangeSource) {
    // Comes first, so that a refused file leaves no resource record behind.
    await refuseOwnFile(file.path)
    const facts = { ...file, name: basename(file.path), mimeType: mimeTypeOf(file.path) }
    const { id, kind, name, path } = db.addFsResource({ kind: 'file', ...facts })
    // The database may know the path from before as a folder, and then its record can't stand for
    // a file.
    if (kind !== 'file') throw new Error('Orvane knows this path as a folder. Pass copy to save a copy of the file.')
    const binding = db.getTaskFsResourceBindings(taskId).find(({ resourceId }) => resourceId === id)
    // Only a live binding counts as having the file. An archived one, or one that is being
    // removed, is bound again and reported as attached.
    if (binding?.bindingState === 'live') return undefined
    await tasks.bindTaskFsResource(taskId, id, source)
    return { id, name, path }
  }

  return async (taskId, { paths, copy }, source) => {
    const answer: FileAttachAnswer = { attached: [], unchanged: [], errors: [] }
    // Both sides of the later comparison go through `realPathSoFar`, so that they are compared in
    // the same form.
    const ownFolder = realPathSoFar(folders.ofTask(taskId))
    const seen = new Set<string>()

    async function attach(given: string): Promise<void> {
      const file = await checkPath(given)
      // A repeated path is dropped silently and appears in none of the answer's lists. It is noted
      // before the attempt, so a repeat isn't tried again even if the first attempt failed.
      if (seen.has(file.path)) return
      seen.add(file.path)
      if (holdsPath(ownFolder, realPathSoFar(file.path))) {
        throw new Error(
          "It is in the task's own attachments folder, so it is already a saved copy or a session's file.",
        )
      }
      const attached = copy ? await saveCopy(taskId, file.path, source) : await bind(taskId, file, source)
      if (attached) answer.attached.push(attached)
      else answer.unchanged.push(file.path)
    }

    // Not inside `deferTaskRowChanges`: files on a slow drive would hold back the news of all tasks.
    for (const path of paths) {
      // `errors` holds the path as the caller wrote it, not the resolved one, so the caller can
      // match it with the request.
      await attach(path).catch((err: unknown) => answer.errors.push({ path, error: errorMessage(err) }))
    }
    // Announced once for the whole request, and only when a copy was saved. For files bound in
    // place, nothing is emitted here.
    if (answer.attached.some(({ owned }) => owned)) events.emit('task-resources-changed', { taskId })
    return answer
  }
}
