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

/** Never fails. It trusts no repository: in one that the person has not trusted, the task gets no place. */
async function attachImportedRepository(
  { tasks, logger }: ShareParts,
  taskId: string,
  { branch, ...at }: { repoId: string; repoPath: string; branch: string | null },
): Promise<void> {
  const { repoId } = at
  try {
    if (branch && (await tasks.createTaskWorktree(taskId, { ...at, strategy: 'branch', branch }))) return
  } catch (err) {
    logger.warn('shared branch checkout failed; attaching the main checkout', { repoId, err })
  }
  await tasks
    .createTaskWorktree(taskId, { ...at, strategy: 'main' })
    .catch((err: unknown) => logger.warn('attaching the main checkout to an imported task failed', { repoId, err }))
}

/** Answers the new task's id. A failure leaves no task behind, nor does a crash before `onImported`. */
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
    return { shared, repo: requireRepo(db, repoId) }
  })
  const links = bundle.links.map(resolveLink)

  report({ draftId, step: 'task' })
  const taskId = randomUUID()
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
    })
  } catch (err) {
    await tasks.deleteTasks([taskId])
    throw err
  }
  events.emit('task-context-changed', { taskId })
  events.emit('task-resources-changed', { taskId })

  for (const { shared, repo } of places) {
    const { branch } = shared
    if (branch) report({ draftId, step: 'branch', repo: shared.name, branch })
    await attachImportedRepository(parts, taskId, { repoId: repo.id, repoPath: repo.path, branch })
  }
  return taskId
}
