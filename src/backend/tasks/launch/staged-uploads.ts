import { resolve } from 'node:path'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { StagedFile } from '#common/tasks/launch.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import type { LaunchParts } from './launch-parts.ts'

type UploadParts = Pick<LaunchParts, 'catalog' | 'db' | 'events' | 'logger' | 'taskAttachments'>

export interface Adoption {
  /** The attachments with the task's copies in place of the staged files, and without files that were gone. */
  attachments: PromptAttachment[]
  stagedMissing: string[]
  adoptedAny: boolean
  /** The task's copy of each staged file; null for one that was gone. */
  copies: ReadonlyMap<string, string | null>
}

/** Copies staged files to the task. The originals stay, so that a launch that fails can be sent again. */
export async function adoptStagedUploads(
  parts: UploadParts,
  taskId: string,
  attachments: readonly PromptAttachment[] = [],
  stagedFiles: readonly StagedFile[] = [],
): Promise<Adoption> {
  const { events, logger, taskAttachments } = parts
  const copies = new Map<string, string | null>()
  const stagedMissing: string[] = []
  const files = [...attachments, ...stagedFiles].filter(({ path }) => taskAttachments.isStaged(path))
  // Not inside `deferTaskRowChanges`: large files would hold back the news of all tasks.
  for (const file of files) {
    const path = resolve(file.path)
    if (copies.has(path)) continue
    const copy = await taskAttachments.adopt(taskId, { ...file, path })
    copies.set(path, copy?.path ?? null)
    if (copy) continue
    logger.warn('staged upload gone before adoption; launching without it', { taskId, path })
    stagedMissing.push(file.name)
  }
  const adoptedAny = copies.size > stagedMissing.length
  if (adoptedAny) events.emit('task-resources-changed', { taskId })
  await bindPointerAttachments(parts, taskId, [...attachments, ...stagedFiles])
  return { attachments: withCopies(attachments, copies), stagedMissing, adoptedAny, copies }
}

export const withCopies = (attachments: readonly PromptAttachment[], copies: Adoption['copies']): PromptAttachment[] =>
  attachments.flatMap((attachment) => {
    const copy = copies.get(resolve(attachment.path))
    return copy === null ? [] : { ...attachment, path: copy ?? attachment.path }
  })

/** Adds attached files that stay at their place to the task's resources. */
async function bindPointerAttachments(
  { catalog, db, events, logger, taskAttachments }: UploadParts,
  taskId: string,
  attachments: readonly PromptAttachment[],
): Promise<void> {
  const outside = new Set(attachments.map(({ path }) => path).filter((path) => !taskAttachments.isStaged(path)))
  const folderPath = outside.size > 0 && db.getTaskSummary(taskId)?.folderPath
  let isAnyBound = false
  for (const path of outside) {
    if (folderPath && holdsPath(folderPath, path)) continue
    try {
      const { id } = await catalog.addFsResource({ path })
      isAnyBound = db.bindTaskFsResource(taskId, id).added || isAnyBound
    } catch (err) {
      logger.warn('pointer attachment not bound', { taskId, path, err })
    }
  }
  if (isAnyBound) events.emit('task-resources-changed', { taskId })
}
