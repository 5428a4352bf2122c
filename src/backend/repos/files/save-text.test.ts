/*
 * Tests `saveText` against real files in temporary folders. Two tests replace `sync` of file
 * handles, which lets them act or look around at the moment when a save flushes its data. The last
 * one needs the rights of root.
 */
import { chownSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { open, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { editHash } from '#common/git/file-contents.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { saveText } from './save-text.ts'

test('what an agent writes while a save is being flushed stays', async () => {
  using folder = temporaryFolder()
  const target = join(folder.path, 'file')
  writeFileSync(target, 'old')
  // Opened only to reach the prototype that file handles share, so that the spy also catches the
  // handle that the save opens itself.
  await using anyFile = await open(target)
  using _flush = vi
    .spyOn(Object.getPrototypeOf(anyFile) as FileHandle, 'sync')
    .mockImplementation(async () => writeFileSync(target, 'of the agent'))

  // The hash fits the text from before the flush, and without a `base` there is nothing to merge
  // with, so the other write has to end in a refusal.
  const save = saveText(target, { path: 'file', text: 'edited', expectedHash: editHash('old') }, folder.path)
  await expect(save).rejects.toMatchObject({ code: 'STALE_EDIT' })
  expect([readdirSync(folder.path), readFileSync(target, 'utf8')]).toEqual([['file'], 'of the agent'])
})

test('a kill during a save leaves nothing beside the file, and the next save removes what is left', async () => {
  // No process has that number.
  using folder = temporaryFolder({ 'work/file': 'old', 'git/orvane-save-99999999-a': 'cut off' })
  const [work, git] = [join(folder.path, 'work'), join(folder.path, 'git')]
  const target = join(work, 'file')
  await using anyFile = await open(target)
  const seen: string[][] = []
  using _flush = vi
    .spyOn(Object.getPrototypeOf(anyFile) as FileHandle, 'sync')
    .mockImplementation(async () => void seen.push(readdirSync(work), readdirSync(git)))
  await saveText(target, { path: 'file', text: 'new', expectedHash: editHash('old') }, git)
  // Both lists are taken in the middle of the save: the old leftover is gone already, and the only
  // file in `git` carries the number of this process.
  expect(seen).toEqual([['file'], [expect.stringContaining(`orvane-save-${process.pid}-`)]])
  expect([readdirSync(git), readFileSync(target, 'utf8')]).toEqual([[], 'new'])
})

// Only root may give a file to another user, so the test is skipped for anyone else.
test.runIf(process.getuid?.() === 0)('a file that is saved as root still belongs to its owner', async () => {
  using folder = temporaryFolder({ file: 'old' })
  const target = join(folder.path, 'file')
  chownSync(target, 1000, 1001)
  await saveText(target, { path: 'file', text: 'new', expectedHash: editHash('old') }, folder.path)
  expect(statSync(target)).toMatchObject({ uid: 1000, gid: 1001 })
})
