import { mkdirSync, writeFileSync } from 'node:fs'
import { mkdir, readdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { requireTask } from './task-errors.ts'
import type { TaskParts } from './task-parts.ts'

const manifest = `${JSON.stringify({ name: 'orvane-tasks', private: true }, null, 2)}\n`

/** The root for the folders of tasks that could not be created under the person's own root. */
export const isolatedTasksRoot = (base: string): string => join(resolve(base), 'orvane', 'tasks')

/**
 * The root for such folders, which gets a package manifest beside it. Package tools in a task's folder stop there.
 * Otherwise they would find a project in a folder above.
 */
export function prepareIsolatedTasksRoot(base: string, logger: ScopedLogger): string {
  const root = isolatedTasksRoot(base)
  const folder = dirname(root)
  const path = join(folder, 'package.json')
  try {
    mkdirSync(folder, { recursive: true })
    writeFileSync(path, manifest, { encoding: 'utf8', flag: 'wx' })
  } catch (err) {
    const isMarked = codeOf(err) === 'EEXIST' && (err as NodeJS.ErrnoException).syscall === 'open'
    if (!isMarked) logger.warn('failed to mark the isolated tasks folder as its own package project', { path, err })
  }
  return root
}

/** Creates a task's folder under the person's root for tasks, or where that isn't possible, in the data folder. */
export async function ensureTaskFolder(
  { db, git, logger, dataDir }: Pick<TaskParts, 'db' | 'git' | 'logger' | 'dataDir'>,
  taskId: string,
): Promise<string> {
  const { folderPath } = requireTask(db, taskId)
  if (folderPath) {
    await mkdir(folderPath, { recursive: true })
    return folderPath
  }
  const made = await claimFolder(join(git.tasksGetDefaultRoot(), taskId)).catch((err: unknown) => {
    logger.warn('the tasks root cannot hold the folder of a task', { taskId, err })
    return claimFolder(join(prepareIsolatedTasksRoot(dataDir, logger), taskId))
  })
  db.updateTask(taskId, { folderPath: made })
  return made
}

/**
 * Creates the folder of a new task. A failure is only logged, because the task doesn't need its folder before somebody
 * asks for it.
 */
export async function prepareTaskFolder(parts: Parameters<typeof ensureTaskFolder>[0], taskId: string): Promise<void> {
  await ensureTaskFolder(parts, taskId).catch((err: unknown) =>
    parts.logger.error('ensureTaskFolder failed', { taskId, err }),
  )
}

/**
 * Creates a folder that is new or empty. One with somebody's files is never used, because it would be deleted with the
 * task.
 */
async function claimFolder(path: string): Promise<string> {
  if ((await unlessMissing(readdir(path)))?.length) throw new Error(`${path} is in use`)
  await mkdir(path, { recursive: true })
  return path
}
