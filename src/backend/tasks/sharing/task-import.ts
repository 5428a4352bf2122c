import { randomUUID } from 'node:crypto'
import { Readable } from 'node:stream'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { ImportTaskShareRequest, TaskShareImportProgress } from '#common/sharing/task-share.ts'
import { requireRepo } from '#backend/repos/catalog/registry.ts'
import { attachLaunchLinks, resolveLink } from '../launch/launch-links.ts'
import { endBegunDeletion, noteBegunDeletion } from '../service/task-retirement.ts'
import type { TaskShareBundle } from './bundle.ts'
import type { ShareParts } from './share-parts.ts'
import { toPortableFileName } from './task-snapshot.ts'

/** An import as it is stored while its task gets its places. */
export interface BegunImport {
  taskId: string
  draftId: string
  /** The places that are still missing. */
  places: { repoId: string; repoPath: string; repo: string; branch: string | null }[]
}

const importId = (taskId: string) => `import:${taskId}`

const noteBegunImport = (db: ShareParts['db'], begun: BegunImport): void =>
  db.noteBegunWork('import', importId(begun.taskId), begun)

/**
 * Gives an imported task its places. It trusts no repository by itself, so the task gets no place in one that the
 * person doesn't trust.
 */
export async function attachImportedRepositories(parts: ShareParts, begun: BegunImport): Promise<void> {
  const { background, db, events, tasks, logger } = parts
  const { taskId, draftId, places } = begun
  for (const [index, { repo, branch, ...at }] of places.entries()) {
    const attach = (config: { strategy: 'branch'; branch: string } | { strategy: 'main' }, failure: string) =>
      tasks.createTaskWorktree(taskId, { ...at, ...config }).catch((err: unknown) => {
        logger.warn(failure, { repoId: at.repoId, err })
      })
    if (branch) events.emit('task-share-import-progress', { draftId, step: 'branch', repo, branch })
    const attached =
      (branch &&
        (await attach({ strategy: 'branch', branch }, 'shared branch checkout failed; attaching the main checkout'))) ||
      (!background.aborted &&
        (await attach({ strategy: 'main' }, 'attaching the main checkout to an imported task failed')))
    // What a shutdown has cut off goes on with the next start.
    if (!attached && background.aborted) return
    noteBegunImport(db, { ...begun, places: places.slice(index + 1) })
  }
  db.endBegunWork(importId(taskId))
}

/**
 * Makes a task of a bundle, and answers its id. A failure leaves no task behind, and neither does a crash before
 * `onImported`.
 */
export async function importBundle(
  parts: ShareParts,
  bundle: TaskShareBundle,
  { reference: { draftId }, repoMappings }: ImportTaskShareRequest,
  onImported: (taskId: string) => void,
): Promise<string> {
  const { db, events, tasks, taskContext, taskAttachments } = parts
  const report = (progress: TaskShareImportProgress) => events.emit('task-share-import-progress', progress)
  const places = repoMappings.map(({ key, repoId }) => {
    const shared = bundle.repositories.find((each) => each.key === key)
    if (!shared) throw invalidRequest(`The shared task has no repository ${key}. Preview it again.`)
    const { name: repo, branch } = shared
    return { repoId, repoPath: requireRepo(db, repoId).path, repo, branch }
  })
  const links = bundle.links.map(resolveLink)

  report({ draftId, step: 'task' })
  const taskId = randomUUID()
  const begun = { taskId, draftId, places }
  noteBegunDeletion(db, taskId)
  try {
    await tasks.createTask(bundle.task.name, bundle.task.prompt, null, [], { id: taskId })
    db.transaction(() => bundle.notes.forEach((note) => taskContext.addItem(taskId, note)))
    attachLaunchLinks(parts, taskId, links, {})
    const store = (name: string, mimeType: string, bytes: Buffer) =>
      taskAttachments.store(taskId, { name, mimeType, source: Readable.from([bytes]) })
    if (bundle.files.length + bundle.conversations.length > 0) report({ draftId, step: 'files' })
    for (const { name, mimeType, base64 } of bundle.files) await store(name, mimeType, Buffer.from(base64, 'base64'))
    for (const { label, content } of bundle.conversations) {
      await store(toPortableFileName(`${label}.md`), 'text/markdown', Buffer.from(content))
    }
    db.transaction(() => {
      onImported(taskId)
      endBegunDeletion(db, taskId)
      noteBegunImport(db, begun)
    })
  } catch (err) {
    await tasks.deleteTasks([taskId])
    throw err
  }
  events.emit('task-context-changed', { taskId })
  events.emit('task-resources-changed', { taskId })

  await attachImportedRepositories(parts, begun)
  return taskId
}
