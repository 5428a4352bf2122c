/*
 * Checks how worktrees are found for paths, how touched worktrees are stored in batches, and how
 * changes of trusted folders are noticed. The lookup runs against real folders and links in one
 * test and against a fake `realPath` under Windows rules in another. The trust test uses a real
 * database in a temporary folder, while the publisher gets mocks that record the calls.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createFolderPreTrust } from './folder-pre-trust.ts'
import { createTouchedWorktreePublisher } from './touched-worktrees.ts'
import { createWorktreePathLookup, type ListedWorktree } from './worktree-paths.ts'

function openFolder() {
  const folder = temporaryFolder()
  onTestFinished(() => folder.remove())
  return folder.path
}

test('a path belongs to the innermost worktree around it, also by way of a link', () => {
  const folder = openFolder()
  const [main, nested, link] = ['main', 'main/nested', 'link'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ]
  mkdirSync(nested, { recursive: true })
  symlinkSync(nested, link)
  let worktrees: ListedWorktree[] = [
    { id: 'main', path: main },
    { id: 'linked', path: link },
    { id: 'gone', path: main, goneAt: 'yesterday' },
  ]
  const lookup = createWorktreePathLookup({ listWorktrees: () => worktrees })
  const placesOf = (...paths: string[]) => paths.map((path) => lookup.resolve(path, main))
  // `nested` is found as "linked" because the link's real path is entered beside the link itself.
  // The entry that is gone shares its path with "main" and doesn't replace it. `main-2/a` shows
  // that whole folder names are compared, not the beginnings of strings, and the empty path is
  // turned down before any lookup.
  expect(placesOf('a.txt', nested, join(nested, 'b/c'), '../other', `${main}-2/a`, '')).toEqual([
    'main',
    'linked',
    'linked',
    null,
    null,
    null,
  ])
  // With both paths relative there is nothing to start from.
  expect(lookup.resolve('a.txt', 'somewhere')).toBeNull()
  worktrees = [{ id: 'new', path: main }]
  // The list was replaced above, but the lookup goes on with the one it built until `invalidate`
  // is called.
  expect(placesOf(nested)).toEqual(['linked'])
  lookup.invalidate()
  // No worktree lies at `nested` now, so the walk upwards reaches `main`.
  expect(placesOf(nested)).toEqual(['new'])
})

test('Windows has its own rules for paths, and a real path is looked up once', () => {
  const realPath = vi.fn<(path: string) => string | null>((path) => (path.includes('Missing') ? null : path))
  const listWorktrees = () => [
    { id: 'a', path: String.raw`C:\Work\App` },
    { id: 'b', path: String.raw`C:\Missing` },
  ]
  const lookup = createWorktreePathLookup({ listWorktrees, platform: 'win32', realPath })
  const resolve = (path: string) => lookup.resolve(path, String.raw`c:\work`)
  expect([resolve('c:/work/APP/src/x.ts'), resolve(String.raw`app\y.ts`), resolve('d:/work/app')]).toEqual([
    'a',
    'a',
    null,
  ])
  lookup.invalidate()
  resolve('x')
  // The first build asks for both folders, the second for `Missing` alone: a real path that was
  // found is kept, a failed one is tried again. `slice(3)` cuts off the drive, `C:\`.
  expect(realPath.mock.calls.map(([path]) => path.slice(3))).toEqual([String.raw`Work\App`, 'Missing', 'Missing'])
})

test('what a session touched within one step is stored once, and announced when somebody wants that', async () => {
  const { logger, lines } = createRecordingLogger()
  // One failing session shows that the others in the same batch are still stored.
  const persist = vi.fn<(sessionId: string, ids: readonly string[]) => void>((sessionId) => {
    if (sessionId === 'broken') throw new Error('disk full')
  })
  const announce = vi.fn<(sessionId: string) => void>()
  const publisher = createTouchedWorktreePublisher({ persist, announce, logger })
  const added = { changed: true, added: true }
  publisher.note('broken', ['a'], added, true)
  publisher.note('s', ['a'], added, true)
  // Replaces the set noted before, yet the wish to announce from the first note stays, though this
  // one passes false.
  publisher.note('s', ['a', 'b'], added, false)
  // Nothing changed, so this note is dropped and `x` is never stored.
  publisher.note('s', ['x'], { changed: false, added: false }, true)
  publisher.note('quiet', ['a'], { changed: true, added: false }, true)
  publisher.note('forgotten', ['a'], added, true)
  publisher.forget('forgotten')
  // The batch runs in a later `setImmediate`. All sessions are handled in one synchronous loop, so
  // once `announce` was called, the stores are done as well.
  await vi.waitFor(() => expect(announce).toHaveBeenCalled())
  expect(persist.mock.calls).toEqual([
    ['broken', ['a']],
    ['s', ['a', 'b']],
    ['quiet', ['a']],
  ])
  // "broken" failed before its announcement, and "quiet" had nothing added.
  expect(announce.mock.calls).toEqual([['s']])
  expect(lines).toMatchObject([{ message: 'touched worktrees publish failed' }])
  // An empty set is a change like any other and is stored; `flush` does it without waiting for the
  // scheduled run.
  publisher.note('s', [], { changed: true, added: false }, false)
  publisher.flush()
  expect(persist).toHaveBeenLastCalledWith('s', [])
})

test('folders that are trusted in Orvane are known, and so are changes of them', () => {
  const folder = openFolder()
  const db = openAppDatabase(join(folder, 'app.db'))
  onTestFinished(() => db.close())
  const repo = db.addRepo({ path: join(folder, 'repo'), name: 'repo', trusted: true })
  const other = db.addRepo({ path: join(folder, 'other'), name: 'other' })
  const isPathMarkedTrusted = (path: string) => db.getRepos().some((known) => known.trusted && known.path === path)
  const trust = createFolderPreTrust({ db, isPathMarkedTrusted })
  // Nobody has asked about a folder yet, so there is nothing that a change could affect.
  expect(trust.changedBy({ repos: [] })).toBe(false)
  expect([repo, other].map(({ path }) => trust.preTrusts(path))).toEqual([true, false])
  const changes = [
    { repos: db.getRepos() },
    { fsResources: db.listFsResources() },
    {},
    { repos: [other] },
    { repos: [other] },
  ]
  // A list that isn't passed is read from the database, so the first two match what is known, and
  // `{}` returns early. `[other]` lacks the trusted repo, which is a change; the second time it is
  // already the known state.
  expect(changes.map((lists) => trust.changedBy(lists))).toEqual([false, false, false, true, false])
})
