import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRecordedRemovals } from '../cleanup/recorded-removals.ts'
import { ensureTaskFolder } from './task-folders.ts'

test("a task's folder is never one that holds somebody's files, and stays while a repository lies in it", async () => {
  // The root already holds a filled folder called "thesis", so the task of that id must move to
  // the data folder. The package.json there stands for a file that must survive this.
  using folder = temporaryFolder({ 'root/thesis/chapter.md': 'Years of work', 'data/orvane/package.json': 'own' })
  const db = openAppDatabase(':memory:')
  onTestFinished(() => db.close())
  const { logger } = createRecordingLogger()
  // Creating a folder asks git only for the default root, so this one method is enough.
  const git = { tasksGetDefaultRoot: () => join(folder.path, 'root') } as GitService
  const make = (id: string) => {
    db.createTask({ id, name: id, prompt: '' })
    return ensureTaskFolder({ db, git, logger, dataDir: join(folder.path, 'data') }, id)
  }
  const [moved, cloned, tried] = [await make('thesis'), await make('cloned'), await make('tried')]
  expect([moved, cloned]).toEqual([join(folder.path, 'data/orvane/tasks/thesis'), join(folder.path, 'root/cloned')])
  // The manifest is written with the flag 'wx', which fails on an existing file instead of
  // replacing it.
  expect(readFileSync(join(folder.path, 'data/orvane/package.json'), 'utf8')).toBe('own')

  // One repository is known to the catalog, the other only by its .git folder. Either must be
  // enough to keep the task's folder.
  writeFiles(cloned, { 'shop/README.md': '' })
  db.addRepo({ path: join(cloned, 'shop'), name: 'shop' })
  // The catalog knows nothing of this one.
  writeFiles(tried, { 'library/.git/HEAD': '' })
  for (const id of ['thesis', 'cloned', 'tried']) db.deleteTask(id)
  await createRecordedRemovals({ db, logger, trash: undefined }).sweep()
  const kept = [moved, cloned, tried, join(folder.path, 'root/thesis/chapter.md')].map(existsSync)
  // Only the empty folder in the data folder is gone. The chapter stays, although its folder has
  // the same name as the deleted task.
  expect(kept).toEqual([false, true, true, true])
})

test("a task's folder goes to the trash with all that is in it, unless it is empty, and stays when that fails", async () => {
  using folder = temporaryFolder({ 'full/notes.md': 'work', 'refused/notes.md': 'work', 'empty/.keep': '' })
  // The file was needed only to have the folder created. Without it the folder is truly empty.
  rmSync(join(folder.path, 'empty/.keep'))
  const db = openAppDatabase(':memory:')
  onTestFinished(() => db.close())
  const paths = ['full', 'refused', 'empty'].map((name) => join(folder.path, name))
  for (const path of paths) db.recordPendingFsRemoval({ path, ownerKind: 'task', ownerId: 'gone' })
  const trash = async ([path]: readonly string[]) => {
    // The failure is returned, not thrown, with nothing counted as moved.
    if (path!.endsWith('refused')) return { moved: 0, failure: 'no trash on this disk' }
    // The target is one fixed path, so it suits a single folder: the full one. The empty one is
    // expected to be removed without coming here.
    renameSync(path!, join(folder.path, 'trash'))
    return { moved: 1 }
  }
  await createRecordedRemovals({ db, logger: createRecordingLogger().logger, trash }).sweep()
  expect(readFileSync(join(folder.path, 'trash/notes.md'), 'utf8')).toBe('work')
  expect(paths.map(existsSync)).toEqual([false, true, false])
  // The refused folder keeps its record, so the removal is not forgotten.
  expect(db.listPendingFsRemovals().map(({ path }) => path)).toEqual([paths[1]])
})
