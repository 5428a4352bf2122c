/*
 * Checks the index of tracked paths and the search index built on path lists. One snapshot, built
 * from a small list that covers case, numbers and non-ASCII names, serves the tests of filtering,
 * levels, ranks and merging. The others check the worker's reply and how several sources are
 * joined.
 */
import { expect, test } from 'vitest'
import { buildPathIndex } from './build-path-index.ts'
import { listMergedPaths, mergeUntracked } from '../uncalled/merge-untracked.ts'
import { filterTrackedPaths, locateTrackedPath, readTrackedLevel } from './path-index-reads.ts'
import { mergedIndexOf, mergeSourceIndexes, searchIndex } from './search-index.ts'
import { parseTrackedSnapshotReply } from './snapshot-messages.ts'

/**
 * Subfolders come before files, so `README` is last, and numbers count by value, so `file2`
 * precedes `file10`. The position in this list is the rank that the tests below expect.
 */
const inTreeOrder = [
  'docs/guide/Über.md',
  'docs/index.md',
  'src/a',
  'src/a1',
  'src/B',
  'src/b',
  'src/file2',
  'src/file10',
  'README',
]
/**
 * Built from the reversed list, so the order in the answers has to come from the index itself.
 */
const { snapshot, version } = buildPathIndex(inTreeOrder.toReversed(), { epoch: 'e', generation: 0, levels: new Map() })

// `RC/FILE1` and `e/üb` both cross from folder to file name, the second one into a name with a
// folded non-ASCII letter. `docs` matches through the folder alone.
test.each([
  { filter: '', paths: inTreeOrder },
  { filter: 'RC/FILE1', paths: ['src/file10'] },
  { filter: 'e/üb', paths: ['docs/guide/Über.md'] },
  { filter: 'docs', paths: inTreeOrder.slice(0, 2) },
  { filter: 'readme', paths: ['README'] },
  { filter: 'src/', limit: 2, paths: ['src/a', 'src/a1'], total: 6 },
])('the filter "$filter" answers in tree order', ({ filter, limit, paths, total = paths.length }) => {
  expect(filterTrackedPaths(snapshot, { filter, limit })).toMatchObject({
    paths,
    total,
    truncated: total > paths.length,
  })
})

test('a level is listed again only when it changed since the known version', () => {
  const next = buildPathIndex([...inTreeOrder, 'docs/guide/new.md'], version).snapshot
  const isUnchanged = (folder: string, known = snapshot.id) =>
    readTrackedLevel(next, { folder, known }).unchanged === true
  // One new file in `docs/guide` changes that folder and the folders above it, up to the root,
  // because their counts include it. `src` stays as it was.
  expect(['', 'docs', 'docs/guide', 'src'].map((folder) => isUnchanged(folder))).toEqual([false, false, false, true])
  expect([isUnchanged('docs', next.id), isUnchanged('src', 'other:1'), isUnchanged('src', 'e:9')]).toEqual([
    true,
    false,
    false,
  ])
  // Without a known version the level is listed in full. The two files of `docs/guide/` are
  // `Über.md` and the new one.
  expect(readTrackedLevel(next, { folder: '/docs' })).toEqual({
    snapshot: 'e:2',
    folder: 'docs/',
    files: ['index.md'],
    folders: [{ path: 'docs/guide/', fileCount: 2 }],
  })
})

// `src/file3` would go between `file2` and `file10`, at 7. `lib/x` lands before `src/` and `zoo/x`
// after it, at the rank of `README`. `docs/zz` follows the last file of `docs/`, so its rank is
// already that of `src/a`.
test.each([
  ['src/file2', 6, true],
  ['src/file3', 7, false],
  ['lib/x', 2, false],
  ['zoo/x', 8, false],
  ['src/', 2, false],
  ['docs/zz', 2, false],
])('%s has the rank %i', (path, rank, tracked) => expect(locateTrackedPath(snapshot, path)).toEqual({ rank, tracked }))

test('untracked paths are merged into the sorted order', () => {
  const merge = mergeUntracked('/repo', snapshot, ['new/a', 'new/b', 'src/A', 'src/a', 'z'])
  const paths = listMergedPaths(merge)
  // The merged list is in plain string order, not tree order, and `src/a`, which is tracked
  // already, appears once.
  expect(paths).toEqual([...inTreeOrder, 'new/a', 'new/b', 'src/A', 'z'].sort())
  expect([...merge.untrackedFolders]).toEqual([['new/', paths.indexOf('new/a')]])
  // The untracked `src/A` sorts before all tracked files of `src/`, so the folder's anchor has to
  // move to it.
  expect(merge.anchor[snapshot.dirIndex.get('src/')!]).toBe(paths.indexOf('src/A'))
})

test('a reply of the worker that cannot be read is a failure', () => {
  // The two replies differ in the digest alone, and the one without it is refused.
  expect(parseTrackedSnapshotReply({ type: 'built', id: 1, snapshot })?.type).toBe('failed')
  expect(parseTrackedSnapshotReply({ type: 'built', id: 1, snapshot, digest: 'd' })?.type).toBe('built')
})

test('sources share their texts, and nested roots list no path twice', () => {
  const files = ['docs/guide/intro.md', 'main.ts']
  // `/one/docs/guide/intro.md` is listed by `one` already, so `inner` adds only `ignored.md`. The
  // copied array shows that texts are shared by content and not by the identity of the list.
  const entries = mergeSourceIndexes([
    { id: 'one', root: '/one', files },
    { id: 'two', root: '/two', files: [...files] },
    { id: 'inner', root: '/one/docs', files: ['guide/intro.md', 'ignored.md'] },
  ])
  expect(
    entries.map(({ sourceId, relPath }) => `${sourceId}:${relPath}`).filter((name) => !name.startsWith('two')),
  ).toEqual(['one:docs', 'one:docs/guide', 'one:docs/guide/intro.md', 'one:main.ts', 'inner:ignored.md'])
  const index = mergedIndexOf(entries)
  expect(index.texts.filter((text) => text === 'main.ts')).toHaveLength(1)
  expect(searchIndex('intro', entries, index).ranked.map(({ item }) => item.sourceId)).toEqual(['one', 'two'])
  // A limit of 0 ranks nothing, yet the matches are still reported by position: each of the first
  // two sources has four entries, with `intro.md` third, at 2 and 6.
  expect(searchIndex('intro', entries, index, { limit: 0 })).toEqual({ ranked: [], matched: [2, 6] })

  const others = ['main.ts', 'x', 'y', 'z']
  const roots = ['/one', '/a', '/b']
  const merged = mergeSourceIndexes(
    roots.map((root) => ({ id: root, root, files: root === '/one' ? files : [...others] })),
  )
  // `main.ts` occurs in all three sources and `x`, `y` and `z` in two, but each text is kept once.
  expect(mergedIndexOf(merged).texts).toEqual(['docs', 'docs/guide', 'docs/guide/intro.md', 'main.ts', 'x', 'y', 'z'])
})
