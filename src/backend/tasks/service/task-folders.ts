import { mkdirSync, writeFileSync } from 'node:fs'
import { mkdir, readdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { requireTask } from './task-errors.ts'
import type { TaskParts } from './task-parts.ts'

const manifest = `${JSON.stringify({ name: 'orvane-tasks', private: true }, null, 2)}\n`

/** Holds the folders of tasks for which the person's tasks root could not be used. */
export const isolatedTasksRoot = (base: string): string => join(resolve(base), 'orvane', 'tasks')

/** Package tools that run in a task's folder stop at the manifest, and don't find a project in a folder above it. */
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

/** Under the person's tasks root, or where that can't be used, in the data folder. */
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

/** For a new task, which can do without its folder until somebody asks for that. */
export async function prepareTaskFolder(parts: Parameters<typeof ensureTaskFolder>[0], taskId: string): Promise<void> {
  await ensureTaskFolder(parts, taskId).catch((err: unknown) =>
    parts.logger.error('ensureTaskFolder failed', { taskId, err }),
  )
}

/** The folder goes with its task, so one that holds somebody's files is never taken over. */
async function claimFolder(path: string): Promise<string> {
  if ((await unlessMissing(readdir(path)))?.length) throw new Error(`${path} is in use`)
  await mkdir(path, { recursive: true })
  return path
}
