/*
 * Checks the file finder against real repositories on the disk. The first test changes two
 * worktrees of one repository step by step and compares each answer with what git lists, once with
 * full reads and once with the changes a watcher reports. The others cover files that vanish
 * between `prepare` and `search`, a folder that can't be entered, and the limit on held paths.
 */
import { lstatSync, mkdirSync, realpathSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createHostWatchingProvider } from '../watch/host/host-watching-provider.ts'
import { createFileFinder, type FileFinder, type ReadPlace, type SearchedPlace } from './file-finder.ts'
import { createPlaceWatches } from './place-watches.ts'

/**
 * Even an empty `ignoreConfig` matters: with it the finder reads the place as a worktree, without
 * it as a plain folder.
 */
const place = (root: string): SearchedPlace => ({ id: root, kind: 'worktree', root, ignoreConfig: {} })
const empty = (...names: string[]) => Object.fromEntries(names.map((name) => [name, '']))

/** Answers places with what a watcher has told of them since the last time. */
async function followPlaces(finder: FileFinder, stops: DisposableStack) {
  const { logger } = createRecordingLogger()
  const provider = stops.adopt(createHostWatchingProvider({ logger }), (host) => host.dispose())
  // Roots whose watching began during the latest `watch`.
  const started = new Set<string>()
  const watches = createPlaceWatches({ watchingProvider: provider, onStarted: (root) => started.add(root) })
  // One entry for each worktree and step, thus 26 for the 13 steps; false where the finder got no
  // list of changes and had to read everything.
  const told: boolean[] = []
  return {
    told,
    async describe(places: readonly SearchedPlace[]) {
      // The events of the last step must have arrived before they are taken, or the finder would
      // be told too little.
      expect(await watches.settle()).toBe(true)
      return places.map((each) => {
        const changed = watches.take(each.root)
        told.push(changed !== undefined)
        return { ...each, changed }
      })
    },
    async watch(places: readonly SearchedPlace[], read: readonly ReadPlace[]) {
      // Leaves only the roots that this call starts, since those watched before need no second
      // reading.
      started.clear()
      watches.watch(read)
      await vi.waitFor(() => expect(places.every(({ root }) => watches.isWatched(root))).toBe(true))
      // What happened before its start, it can't tell.
      for (const root of started) await finder.prepare([{ ...place(root), changed: watches.take(root) }])
    },
  }
}

test.each(['is asked', 'was watched'])(
  'each opening finds in every worktree what git lists there and still lies on the disk, which %s',
  async (how) => {
    using stops = new DisposableStack()
    using folder = temporaryFolder()
    using repository = await createRepository()
    const { path } = repository
    const git = (...args: string[]) => repository.git(...args)
    writeFiles(path, {
      ...empty('f1', 'docs/guide/f2', 'docs/f3', 'src/fé', 'swap/f4', 'modules/f5', 'out/f6'),
      '.gitignore': 'modules/\n*.log\n',
    })
    await git('add', '--all')
    // The folder is ignored, so `--all` passed this file over. It stands for files that are
    // tracked although a rule excludes them.
    await git('add', '--force', 'modules/f5')
    await git('commit', '--quiet', '--message', 'Files')
    const linked = join(folder.path, 'linked')
    // Both worktrees have the same common git directory, so the finder keeps their paths in one
    // table.
    await git('worktree', 'add', '--quiet', '-b', 'other', linked)
    const finder = createFileFinder({ maxPaths: 10_000 })
    const watched = how === 'was watched' ? await followPlaces(finder, stops) : undefined

    const listed = async (root: string) => {
      // With `-z` git doesn't quote names such as `src/fé`. The empty string after the last
      // separator is dropped by the filter below.
      const names = (await git('-C', root, 'ls-files', '-z', '--cached', '--others', '--exclude-standard')).split('\0')
      // Git also names what has gone, and what now lies behind a link.
      const there = names.map((name) => {
        const path = join(root, name)
        const stats = lstatSync(path, { throwIfNoEntry: false })
        // `swap/f4` can still be reached once `swap` is a link, but the real path of its folder
        // then differs. The comparison needs a `root` that has no link in its own path.
        return stats && !stats.isDirectory() && realpathSync(dirname(path)) === dirname(path)
      })
      return names.filter((name, at) => there[at] && name.includes('f')).map((name) => join(root, name))
    }
    // The order matters, as each step builds on what the earlier ones left. The new `.gitignore`
    // hides `new/deep/f8`, for example, which a later step forces into the index.
    const steps: (() => unknown)[] = [
      () => {},
      () =>
        writeFiles(linked, empty('f7', 'new/deep/f8', 'docs/guide/f9', 'docs/f.log', 'modules/f10', 'modules/x/f11')),
      () => rmSync(join(path, 'docs'), { recursive: true }),
      () => renameSync(join(linked, 'docs'), join(linked, 'papers')),
      () => writeFiles(linked, { '.gitignore': '*.log\nnew/\n' }),
      () => writeFiles(linked, { 'papers/.gitignore': 'f9\n' }),
      () => git('-C', linked, 'rm', '--quiet', '--cached', 'modules/f5', 'out/f6'),
      () => git('-C', linked, 'add', '--force', 'new/deep/f8'),
      () => {
        // Git's index still names `f1` as a file while a folder of that name takes its place.
        rmSync(join(path, 'f1'))
        writeFiles(path, empty('f1/f12'))
      },
      () => {
        // The files stay on the disk, only outside the worktree and behind a link.
        renameSync(join(path, 'swap'), join(folder.path, 'elsewhere'))
        symlinkSync(join(folder.path, 'elsewhere'), join(path, 'swap'))
      },
      () => {
        mkdirSync(join(path, 'inner'))
        return git('init', '--quiet', 'inner').then(() => writeFiles(path, empty('inner/f13')))
      },
      () => git('-C', linked, 'commit', '--quiet', '--all', '--message', 'More'),
      () => git('-C', linked, 'checkout', '--quiet', '--force', '--detach', 'HEAD~1'),
    ]
    for (const [at, step] of steps.entries()) {
      await step()
      const described = [place(path), place(linked)]
      // Without a watcher `changed` stays undefined, which makes the finder read both worktrees
      // anew in each round.
      const places = (await watched?.describe(described)) ?? described
      const { read, ...answer } = await finder.prepare(places)
      expect(answer).toEqual({ truncated: false, unread: [] })
      const { matches } = await finder.search(places, 'f')
      // Folders can match as well, but git lists only files.
      const files = matches.flatMap(({ kind, absPath }) => (kind === 'file' ? absPath : []))
      // The step's index comes first on both sides, so that a failure shows which step it was.
      // Sorting is needed because matches come by score.
      expect([at, ...files.sort()]).toEqual([at, ...[...(await listed(path)), ...(await listed(linked))].sort()])
      // Comes last because it needs the folders that this round has read; what it sees counts for
      // the next step.
      await watched?.watch(described, read)
    }
    // Only at first, and where a folder is no longer ignored, it can't tell.
    expect(watched?.told.filter((isTold) => !isTold).length ?? 0).toBeLessThan(6)
  },
)

test('a file that went after the opening gives its place to the next one', async () => {
  using repository = await createRepository()
  // Padding gives all names the same length, so that length can't decide their order.
  const names = Array.from({ length: 120 }, (_, at) => `file-${String(at).padStart(3, '0')}`)
  writeFiles(repository.path, empty(...names))
  const finder = createFileFinder({ maxPaths: 10_000 })
  const places = [place(repository.path)]
  // Must come before the removal, for the finder has to know the files that go. The search doesn't
  // read a known place again.
  await finder.prepare(places)
  for (const name of names.slice(0, 50)) rmSync(join(repository.path, name))
  // An answer holds at most 100 files, and any 100 of these 120 include at least 30 that are gone.
  // The finder drops those and searches again, which leaves room for all 70 that remain.
  const { matches } = await finder.search(places, 'file')
  expect(matches.map(({ relPath }) => relPath)).toEqual(names.slice(50))
})

test('a folder that can no longer be entered costs a search only its own files', async () => {
  using repository = await createRepository()
  writeFiles(repository.path, empty('src/file-1', 'docs/file-2'))
  const finder = createFileFinder({ maxPaths: 10_000 })
  const places = [place(repository.path)]
  await finder.prepare(places)
  rmSync(join(repository.path, 'docs'), { recursive: true })
  // The link points to itself, so looking up `docs/file-2` throws instead of finding nothing. The
  // finder has to take that as a missing file.
  symlinkSync('docs', join(repository.path, 'docs'))
  const { matches } = await finder.search(places, 'file')
  expect(matches.map(({ relPath }) => relPath)).toEqual(['src/file-1'])
})

test('what finds no room is told, and has room once others are not searched', async () => {
  using one = await createRepository()
  using other = await createRepository()
  for (const { path } of [one, other]) writeFiles(path, empty(...Array.from({ length: 300 }, (_, at) => `file-${at}`)))
  // A place costs its paths and 100 more. One repository takes 300 + 100 = 400 and fits, while two
  // would need 800.
  const finder = createFileFinder({ maxPaths: 450 })
  const [first, second] = [place(one.path), place(other.path)]
  // Read together, either might be the one that is cut.
  await finder.prepare([first])
  expect(await finder.prepare([first, second])).toMatchObject({ truncated: true, unread: [] })
  // The first place isn't searched now, so the finder may forget it and read the second one whole.
  expect(await finder.prepare([second])).toMatchObject({ truncated: false, unread: [] })
  expect((await finder.search([second], 'file-299')).matches).toHaveLength(1)
  // Whoever still searches the first one has it read again.
  expect((await finder.search([first], 'file-299')).matches).toHaveLength(1)
})
