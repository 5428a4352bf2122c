/*
 * Renames a task's own file on the disk and in the catalog, and keeps the two in step. The checks
 * come first and touch nothing: ownership, presence on the disk, place within the task's folder,
 * then the wanted name. The disk is changed before the catalog, and a failed catalog update moves
 * the file back. Once both agree, the tasks that hold the file are told.
 */
import { existsSync, readdirSync, renameSync } from 'node:fs'
import { basename, dirname, extname, join } from 'node:path'
import type { FsResourceRecord } from '#common/repositories/catalog.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { validateEntityName, type EntityNameRefusal } from '#common/text/entity-name.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { mimeTypeOf } from '#common/files/mime-types.ts'
import type { TaskParts } from '../service/task-parts.ts'

const refusals: Record<EntityNameRefusal | 'not-owned' | 'missing', string> = {
  'not-owned': 'Only a copy that was saved for this task can be renamed here.',
  missing: 'The file is no longer on the disk.',
  empty: 'Enter a name.',
  separator: 'A name cannot hold a slash or a backslash.',
  reserved: 'Some systems do not allow this name. Pick another.',
  'too-long': 'The name is too long.',
  collision: 'Another file has this name already.',
}

export class OwnedFileRenameError extends CodedError {
  override name = 'OwnedFileRenameError'

  constructor(reason: keyof typeof refusals) {
    // The code is the same for each refusal, so a caller tells them apart by `data.reason`.
    super('owned_file_rename_refused', refusals[reason], { kind: 'invalid', data: { reason } })
  }
}

/** Renames a file that belongs to a task. It runs in one step, so that two renames of a file never mix. */
export function renameOwnedFile(
  { db, events, logger }: Pick<TaskParts, 'db' | 'events' | 'logger'>,
  taskId: string,
  resourceId: string,
  wanted: string,
): FsResourceRecord {
  const file = db.getFsResource(resourceId)
  const task = db.getTaskSummary(taskId)
  if (file?.kind !== 'file' || file.ownerTaskId !== taskId || !task?.fsResourceIds.includes(resourceId)) {
    throw new OwnedFileRenameError('not-owned')
  }
  if (!existsSync(file.path)) throw new OwnedFileRenameError('missing')
  if (!task.folderPath || !holdsPath(task.folderPath, file.path)) throw new OwnedFileRenameError('not-owned')

  const folder = dirname(file.path)
  // The file's own entry is left out, or keeping the present name would count as a collision and
  // not reach the early return below.
  const others = readdirSync(folder).filter((entry) => entry !== basename(file.path))
  const checked = validateEntityName(wanted, others)
  if (!checked.ok) throw new OwnedFileRenameError(checked.reason)
  const { name } = checked
  if (name === file.name) return file
  const path = join(folder, name)
  // `join` resolves dots: in `/a/b`, the name `..` would give `/a`, whose parent is not `/a/b`.
  if (dirname(path) !== folder) throw new OwnedFileRenameError('separator')
  // Going from `a.PNG` to `b.png` gives undefined here, as the extensions differ just in case.
  const mimeType = extname(path).toLowerCase() === extname(file.path).toLowerCase() ? undefined : mimeTypeOf(name)

  renameSync(file.path, path)
  let moved: FsResourceRecord | undefined
  try {
    moved = db.relocateOwnedFsResource(resourceId, path, name, mimeType)
    if (!moved) throw new OwnedFileRenameError('not-owned')
  } catch (failure) {
    // If moving back fails too, that is logged, and the caller still gets the first failure.
    try {
      renameSync(path, file.path)
    } catch (err) {
      logger.warn('failed to move a renamed task file back after the catalog update failed', { err })
    }
    throw failure
  }
  for (const holder of db.getTaskIdsForFsResource(resourceId)) events.emit('task-resources-changed', { taskId: holder })
  return moved
}
