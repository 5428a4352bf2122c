/*
 * Tests the graph provider against real repositories, and the set interner, the write queue and
 * the statistics parser on their own. `openHistory` builds the shared history afresh for each test
 * that needs it, so that a test may commit, graft or fetch without disturbing the others. Expected
 * containment comes from git itself, while search counts are fixed by the subjects and files
 * committed there.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { parseObjectStatistics } from '#backend/git/uncalled/object-statistics.ts'
import { rekeyRowRefs } from './rows.ts'
import type { GraphSearch } from './search-arguments.ts'
import { createSetInterner, readSet } from './set-interner.ts'
import { GraphSessionWriteQueue } from './write-queue.ts'

/** `main` has merged `topic`; a tag and the remote stand further back, and one stash lies on top. */
async function openHistory() {
  // The order matters: `v1` and the remote are set up before `topic` and the later commits, so
  // they stay behind `main`. That leaves five commits on `main`, two of which have "Fix" in their
  // subject.
  const repository = await createRepository()
  const library = createTestLibrary()
  onTestFinished(() => [library, repository].forEach((each) => each[Symbol.dispose]()))
  await repository.git('tag', '-a', '-m', 'One', 'v1')
  await repository.addRemote()
  await repository.addBranch('topic', { 'src/a.ts': 'needle\n' })
  await repository.commit({ b: '1\n2\n' }, 'Fix a.b')
  await repository.git('merge', '-m', 'Merge', 'topic')
  await repository.commit({ c: '' }, 'Fixes axb')
  // Emptying `b` gives the stash its two deleted lines.
  writeFiles(repository.path, { b: '', untracked: '' })
  await repository.git('stash', 'push', '-u', '-m', 'Stashed')
  return { repository, graph: library.library.forRepo(repository.path).graph }
}

test('pages continue one history, and each row knows exactly the refs that contain it', async () => {
  const { repository, graph } = await openHistory()
  const session = await graph.openGraphSession({ limit: 2, includeStats: true })
  const contains = new Map<string, string>()
  // Git's own answer is taken before `Later` is committed, as the open session must keep to the
  // history it started with. The pattern covers heads, remotes and tags, but not `refs/stash`.
  for (const sha of (await repository.git('rev-list', 'main')).split('\n'))
    contains.set(
      sha,
      await repository.git('for-each-ref', '--format=%(refname:short)', '--contains', sha, 'refs/[hrt]*/**'),
    )
  await repository.commit({}, 'Later')
  while (session.hasMore) await session.loadMore()

  // The stash comes first because it was made on the newest commit.
  const [stash, ...commits] = session.rows
  expect(stash).toMatchObject({ type: 'stash', parents: [commits[0]!.sha], reachableFromHead: false })
  expect(commits).toHaveLength(contains.size)
  for (const { sha, reachability } of commits) {
    const names = readSet(session.reachability!, reachability!).map(({ name }) => name)
    expect(new Set(names)).toEqual(new Set(contains.get(sha)!.split('\n')))
  }
  // The merge right below `Fixes axb` ends the head line, so one row remains. That row is not
  // continued although the stash lies on it, since a stash does not count as later work.
  expect(commits.filter(({ onHeadLine }) => onHeadLine)).toMatchObject([{ subject: 'Fixes axb', isContinued: false }])
  // `topic` was merged, so its tip has a commit that builds on it.
  expect(commits.filter(({ isContinued }) => isContinued)).toMatchObject([{ heads: [{ name: 'topic' }] }])
  expect(session.trackedBy).toEqual(new Map([['origin/main', 'main']]))
  await expect.poll(() => session.statsLoad!.loaded(), { timeout: 30_000 }).toBe(true)
  // The untracked file is not counted: a stash is compared with its first parent, and untracked
  // files are kept in a separate parent.
  expect(session.stats.get(stash!.sha)).toMatchObject({ files: 1, deletions: 2 })

  // The first refresh picks up `Later`; the second finds nothing new.
  expect([await session.refresh(), await session.refresh()]).toEqual(['refs-changed', undefined])
  const later = session.rows.find(({ subject }) => subject === 'Later')!
  // Elements are evaluated from left to right, so the id is read after `rekeyRowRefs` has changed
  // it in place.
  expect([rekeyRowRefs(later, repository.path, '/other'), later.heads![0]!.upstream!.id]).toEqual([
    true,
    '/other|remotes/origin/main',
  ])
})

// Grafting gives the merge a replacement without parents, and the shallow fetch writes a boundary;
// either one alters parents that the session has already relied on.
test.for([
  { change: 'replace-refs-changed', command: ['replace', '--graft', 'main~1'] },
  { change: 'shallow-changed', command: ['fetch', '--depth=1', 'origin'] },
])('after $change no page is added until the session is refreshed', async ({ change, command }) => {
  const { repository, graph } = await openHistory()
  const session = await graph.openGraphSession({ limit: 1 })
  await repository.git(...command)
  // The three calls run one after another: the page is refused, the refresh names the reason, and
  // only then does loading add rows again.
  expect([await session.loadMore(), await session.refresh(), await session.loadMore(50)]).toEqual([
    'superseded',
    change,
    expect.any(Array),
  ])
})

test('searches find and count what the query says', async () => {
  const { repository, graph } = await openHistory()
  // As a regular expression `a.b` also matches `axb`, hence 2 against 1 for the literal text.
  // Whole words exclude "Fixes", and matching case excludes both subjects. The negated search
  // leaves three of the five commits. A third number is given where counting answers differently
  // from searching.
  const cases: [GraphSearch, found: number, counted?: number][] = [
    [{ query: 'a.b ref:main' }, 2],
    [{ query: 'a.b ref:main', matchRegex: false }, 1],
    [{ query: 'fix ref:main', matchWholeWord: true }, 1],
    [{ query: 'fix ref:main', matchCase: true }, 0],
    [{ query: 'fix axb ref:main', matchAll: true }, 1],
    [{ query: '-message:fix @me ref:main' }, 3],
    [{ query: 'file:*.ts' }, 1],
    [{ query: '', type: 'merge' }, 1],
    [{ query: 'change:needle' }, 1, 0],
    [{ query: await repository.git('rev-parse', 'topic') }, 1, 0],
  ]
  for (const [search, found, counted = found] of cases) {
    const last = (await Array.fromAsync(graph.searchGraph(search))).at(-1)!
    expect([search, last.results.size, await graph.countSearchResults(search)]).toEqual([search, found, counted])
  }
  // A ref that looks like an option must not reach git; the count is then 0.
  expect(await graph.countSearchResults({ query: 'ref:--output=x' })).toBe(0)

  // Continuing adds to the earlier results: three, then two more, make the five commits of `main`.
  const first = (await Array.fromAsync(graph.searchGraph({ query: 'ref:main' }, { limit: 3 }))).at(-1)!
  const rest = (await Array.fromAsync(graph.continueSearchGraph(first, { limit: 2 }))).at(-1)!
  expect([first.results.size, first.hasMore, rest.results.size, rest.hasMore]).toEqual([3, true, 5, false])
})

test('the write queue drops superseded pages and survives a failed write', async () => {
  const queue = new GraphSessionWriteQueue()
  const page = () => queue.runPage(async () => 'written')
  const failed = queue.run(() => Promise.reject(new Error('Failed'))).catch(() => 'failed')
  // `waiting` is queued before `invalidate` and is dropped, while the page requested after it is
  // written. The failed write ahead of them stops neither.
  const waiting = page()
  queue.invalidate()
  expect(await Promise.all([failed, waiting, page()])).toEqual(['failed', 'superseded', 'written'])
  // After `taint` pages are refused, but a plain `run` still writes.
  queue.taint()
  expect(await Promise.all([page(), queue.run(async () => 'written')])).toEqual(['superseded', 'written'])
})

test('a continued table keeps its id and its indexes', () => {
  const items = Array.from({ length: 10 }, (_, at) => `${at}`)
  // Empty sets get no index, and without any set there is no table to build. The two sets that
  // follow take 0 and 1.
  const first = createSetInterner<string>(String)
  expect([first.intern([]), first.build(), first.intern(items), first.intern(['9', '0'])]).toEqual([
    undefined,
    undefined,
    0,
    1,
  ])
  // Order within a set is irrelevant: `0, 9` finds the index that `9, 0` was given, and a new set
  // takes the next free one.
  const second = createSetInterner(String, first.build())
  expect([second.intern(['0', '9']), second.intern(['new']), second.build()!.id]).toEqual([1, 2, first.build()!.id])
  expect(readSet(second.build()!, 1)).toEqual(['0', '9'])
})

// Git reports `size-pack` in KiB, so 10 becomes 10240. The warning line is skipped, and a count
// that is absent reads as 0.
test('object statistics are in bytes', () => {
  expect(parseObjectStatistics('count: 3\nwarning: garbage\nsize-pack: 10\n')).toMatchObject({
    count: 3,
    sizePack: 10240,
    packs: 0,
  })
})
