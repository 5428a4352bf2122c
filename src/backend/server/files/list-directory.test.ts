/*
 * Runs listDirectory on real temporary folders, covering the order of names, links, the limit on
 * entries, and the difference between an unreadable folder, which is answered, and a relative
 * path, which is refused.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { entryKinds, isFolder } from '#contract/requests/directories.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { listDirectory } from './list-directory.ts'

test('a folder is listed by name, and links to folders can be opened like folders', async () => {
  using folder = temporaryFolder({ 'b/file': '', 'a.txt': '' })
  symlinkSync(join(folder.path, 'b'), join(folder.path, 'link'))
  // The target doesn't exist, so this link has to be listed without counting as a folder.
  symlinkSync(join(folder.path, 'gone'), join(folder.path, 'broken'))
  // The trailing slash must be gone from the path in the answer, which is compared below.
  const listing = await listDirectory(`${folder.path}/`)
  expect(listing.entries.map((entry) => [entry.name, isFolder(entry)])).toEqual([
    ['a.txt', false],
    ['b', true],
    ['broken', false],
    ['link', true],
  ])
  // Index 3 is `link`. Its type carries the bit for a link besides the one for a folder.
  expect(listing.entries[3]!.type & entryKinds.symbolicLink).toBeTruthy()
  expect(listing).toMatchObject({ path: folder.path, parent: join(folder.path, '..'), truncated: false })
})

test('a folder is listed however many files stand before it', async () => {
  // With the folder `z` this makes 5001 entries, one more than the limit. Files are cut before
  // folders, so one file is dropped and `z` stays, though it is last by name.
  const files = Array.from({ length: 5000 }, (_, index) => [`a${index}`, ''])
  using folder = temporaryFolder({ ...Object.fromEntries(files), 'z/file': '' })
  const { entries, truncated } = await listDirectory(folder.path)
  expect([entries.length, entries.at(-1)!.name, truncated]).toEqual([5000, 'z', true])
})

test.each([
  { name: 'a missing folder', path: 'gone', errorCode: 'ENOENT' },
  { name: 'a file', path: 'file', errorCode: 'ENOTDIR' },
])('$name is answered with the reason', async ({ path, errorCode }) => {
  using folder = temporaryFolder({ file: '' })
  expect(await listDirectory(join(folder.path, path))).toMatchObject({ entries: [], errorCode })
})

test('a path that begins nowhere is refused', async () => {
  await expect(listDirectory('src')).rejects.toThrow('listDirectory requires an absolute path, got: src')
})
