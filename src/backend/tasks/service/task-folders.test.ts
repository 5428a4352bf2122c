import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRecordedRemovals } from '../cleanup/recorded-removals.ts'
import { ensureTaskFolder } from './task-folders.ts'

test("a task's folder is never one that holds somebody's files, and stays while a repository lies in it", async () => {
  using folder = temporaryFolder({ 'root/thesis/chapter.md': 'Years of work', 'data/orvane/package.json': 'own' })
  const db = openAppDatabase(':memory:')
  onTestFinished(() => db.close())
  const { logger } = createRecordingLogger()
  const git = { tasksGetDefaultRoot: () => join(folder.path, 'root') } as GitService
  const make = (id: string) => {
    db.createTask({ id, name: id, prompt: '' })
    return ensureTaskFolder({ db, git, logger, dataDir: join(folder.path, 'data') }, id)
  }
  const [moved, cloned] = [await make('thesis'), await make('cloned')]
  expect([moved, cloned]).toEqual([join(folder.path, 'data/orvane/tasks/thesis'), join(folder.path, 'root/cloned')])
  expect(readFileSync(join(folder.path, 'data/orvane/package.json'), 'utf8')).toBe('own')

  writeFiles(cloned, { 'shop/README.md': '' })
  db.addRepo({ path: join(cloned, 'shop'), name: 'shop' })
  for (const id of ['thesis', 'cloned']) db.deleteTask(id)
  await createRecordedRemovals({ db, logger }).sweep()
  expect([moved, cloned, join(folder.path, 'root/thesis/chapter.md')].map(existsSync)).toEqual([false, true, true])
})
