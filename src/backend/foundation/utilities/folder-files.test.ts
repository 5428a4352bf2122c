/*
 * Checks three ways to get at a folder's files: listing them from disk, keeping a list for
 * repeated use, and searching such a list. The listing tests and the index tests share one folder
 * tree, which is made once and only read by them. The search works on a list written out by hand.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createFolderFileIndex, listFolderFiles, searchFolderFiles } from './folder-files.ts'

let folder: string

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'folder-files-'))
  for (const path of ['z.txt', '.env', 'B/deep/app.ts', 'a/app.test.ts', '.git/config', 'a/node_modules/x/index.js']) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), '')
  }
  // Leads back to the folder itself, so following links would list the same files over and over.
  await symlink(folder, join(folder, 'loop'))
})
afterAll(() => rm(folder, { recursive: true }))

test('lists from the top down, without hidden folders, packages and links', async () => {
  // Files of the top folder come before deeper ones, and `a` before `B`, although capitals sort
  // first by character code.
  const files = ['.env', 'z.txt', 'a/app.test.ts', 'B/deep/app.ts']
  expect(await listFolderFiles(`${folder}/a/..`)).toEqual({ files, truncated: false })
  // A limit that equals the number of files cuts nothing off, so the list doesn't count as
  // truncated.
  expect(await listFolderFiles(folder, 4)).toEqual({ files, truncated: false })
  expect(await listFolderFiles(folder, 2)).toEqual({ files: files.slice(0, 2), truncated: true })
  expect(await listFolderFiles(join(folder, 'gone'))).toEqual({ files: [], truncated: false })
  await expect(listFolderFiles('src/x')).rejects.toThrow('listFolderFiles requires an absolute path, got: src/x')
})

test('reads a folder once for all who ask, and again when told to or when reading failed', async () => {
  // One answer for each read, in order: a failure, a list, and null, after which the files come
  // from the disk.
  const answers: (string[] | null | Error)[] = [new Error('git is busy'), ['src/b.ts', 'src/a/c.ts'], null]
  let reads = 0
  const index = createFolderFileIndex({
    async listRepoFiles() {
      const answer = answers[reads++]
      if (answer instanceof Error) throw answer
      return answer
    },
  })
  await expect(index.files(folder)).rejects.toThrow('git is busy')
  // Both ask before the read is done and must get the very same object.
  const [first, second] = await Promise.all([index.files(folder), index.files(folder)])
  expect(first).toEqual({ paths: ['src/a/c.ts', 'src/b.ts'], dirs: ['src', 'src/a'] })
  expect(second).toBe(first)
  expect(await index.files(folder)).toBe(first)
  // One read failed and one served three calls: the failure wasn't kept, the list was.
  expect(reads).toBe(2)
  expect(await index.files(folder, { fresh: true })).toEqual({
    paths: ['.env', 'B/deep/app.ts', 'a/app.test.ts', 'z.txt'],
    dirs: ['B', 'B/deep', 'a'],
  })
})

test('finds folders before files, by any part of their path', () => {
  const files = { paths: ['App/main.ts', 'lib/app.ts', 'lib/b.ts'], dirs: ['App', 'lib'] }
  // `App/main.ts` is found by its folder's name alone, and upper case doesn't matter.
  const hits = searchFolderFiles(files, 'app', 9)
  expect(hits).toEqual([
    { path: 'App', name: 'App', isDir: true },
    { path: 'App/main.ts', name: 'main.ts', isDir: false },
    { path: 'lib/app.ts', name: 'app.ts', isDir: false },
  ])
  // The limit cuts the ordered hits, so folders stay in first.
  expect(searchFolderFiles(files, 'app', 2)).toEqual(hits.slice(0, 2))
})
