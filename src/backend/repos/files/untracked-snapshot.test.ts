/*
 * Tests the two parts that need no repository: how untracked entries are split into files and
 * folded folders, and which counts the cache keeps. The time is passed in, so nothing waits.
 */
import { expect, test } from 'vitest'
import { createUntrackedFolderCountCache, splitUntrackedEntries } from './untracked-snapshot.ts'

const names = (prefix: string, count: number) => Array.from({ length: count }, (_, at) => prefix + at)

test.each([
  { name: 'a folder at the limit is unfolded', loose: 0, inFolder: 250, listed: 250, counts: [] },
  { name: 'a folder over the limit stays folded', loose: 0, inFolder: 251, listed: 0, counts: [251] },
  {
    name: 'a small folder stays folded once the budget is exceeded',
    loose: 700,
    inFolder: 60,
    listed: 700,
    counts: [60],
  },
  { name: 'an empty folder is left out', loose: 1, inFolder: 0, listed: 1, counts: [] },
  { name: 'a failed listing leaves the folder uncounted', loose: 1, listed: 1, counts: [null] },
])('$name', ({ loose, inFolder, listed, counts }) => {
  // No `inFolder` stands for a failed listing, while 0 stands for one that found nothing.
  const listing = inFolder === undefined ? undefined : new Map([['dir/', names('dir/', inFolder)]])
  const { files, folders } = splitUntrackedEntries([...names('file', loose), 'dir/'], listing)
  expect([files.length, folders.map(({ fileCount }) => fileCount)]).toEqual([listed, counts])
})

test('a count expires, and neither an older one nor that of a folder gone since is stored', () => {
  let time = 10
  const cache = createUntrackedFolderCountCache({ now: () => time })
  cache.retain('/repo', new Set(['a/']))
  cache.record('/repo', 'a/', 300, 10)
  cache.record('/repo', 'a/', 400, 5)
  // `retain` saw only `a/` at time 10. A listing of `b/` that began at 5 is older than that, so
  // its count is dropped.
  cache.record('/repo', 'b/', 300, 5)
  expect([cache.fresh('/repo', 'a/'), cache.fresh('/repo', 'b/')]).toEqual([300, undefined])
  // One second more than the default lifetime of 30 seconds.
  time += 31_000
  expect(cache.fresh('/repo', 'a/')).toBeUndefined()
})
