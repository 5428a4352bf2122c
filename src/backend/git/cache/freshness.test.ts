/*
 * Checks against real repositories that cached answers follow changes made behind the library's
 * back, and that unchanged ones are kept. The tests share a pattern: read once to fill the cache,
 * change something, often with plain git, then read again and compare. Two kinds of evidence are
 * used, the answers themselves and the work done for them, seen in the log of started commands or
 * in a count of reader calls. Both matter, since a cache that kept nothing would pass a test of
 * the answers alone.
 */
import { rmSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { createTestLibrary, type TestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository, type TestRepository } from '#test/kit/repositories.ts'

/**
 * Runs git with its result kept in `gitResults`, so a repeated call with the same arguments can be
 * answered without a process. The output is trimmed to compare equal to what `repo.git` returns.
 */
const cached = async ({ git, cache }: TestLibrary, cwd: string, ...args: string[]) =>
  (await git.run({ cwd, caching: { cache: cache.gitResults }, errors: 'ignore' }, ...args)).stdout.trim()

// `before` runs ahead of the first read and `change` after it, while `read` is the question put to
// both the cache and plain git. The ref cases differ in what moves on disk: a branch `x/a/b` makes
// new folders, `x/a/c` then adds a file only in the deepest one, and deleting a packed tag
// rewrites `packed-refs` without touching a loose ref.
test.each<{ name: string; read: string[]; before?: string[][]; change: string[][] }>([
  { name: 'a commit', read: ['rev-parse', 'main'], change: [['commit', '--allow-empty', '-m', 'More']] },
  { name: 'a branch in new folders', read: ['for-each-ref'], change: [['branch', 'x/a/b']] },
  {
    name: 'a second branch deep down',
    read: ['for-each-ref'],
    before: [['branch', 'x/a/b']],
    change: [['branch', 'x/a/c']],
  },
  {
    name: 'a packed tag that is deleted',
    read: ['for-each-ref'],
    before: [
      ['tag', 'v1'],
      ['pack-refs', '--all'],
    ],
    change: [['tag', '-d', 'v1']],
  },
  { name: 'a remote ref', read: ['for-each-ref'], change: [['update-ref', 'refs/remotes/origin/main', 'HEAD']] },
  { name: 'a setting', read: ['config', '--list', '--local'], change: [['config', 'a.b', 'c']] },
])(
  '$name by plain git is seen in every worktree, and until then no process starts',
  async ({ read, before, change }) => {
    // `using` disposes in reverse order, so the library goes before the folders that it reads
    // from.
    using repo = await createRepository()
    using t = createTestLibrary()
    // Two linked worktrees and the main one, since a shared answer has to be fresh through each of
    // them.
    const paths = [await repo.addWorktree('one'), await repo.addWorktree('two'), repo.path]
    for (const args of before ?? []) await repo.git(...args)
    const readAll = () => Promise.all(paths.map((path) => cached(t, path, ...read)))
    const first = await readAll()
    // Emptied in place, so that the log checked below holds only what the second round of reads
    // starts.
    t.commands.length = 0
    expect(await readAll()).toEqual(first)
    expect(t.commands).toEqual([])

    // These commands bypass the library, so nothing announces the change to the cache.
    for (const args of change) await repo.git(...args)
    const expected = await repo.git(...read)
    // Guards the test itself: if the change left the output as it was, a stale answer would pass
    // the last check.
    expect(expected).not.toBe(first[0])
    expect(await readAll()).toEqual(paths.map(() => expected))
  },
)

// The same commits are checked with and without a watcher, because freshness comes from different
// places: reports of the watcher in one case, validation before the read in the other.
test.each([{ watched: false }, { watched: true }])(
  'two worktrees answer the new tip, counts and conflicts after any commit (watched: $watched)',
  async ({ watched }) => {
    using repo = await createRepository()
    using t = createTestLibrary()
    const { watchService } = t.library
    const [one, two] = [await repo.addWorktree('one'), await repo.addWorktree('two')]
    for (const path of watched ? [one, two] : []) {
      watchService
        .watch(path, await t.provider.config.getGitDir(path))
        ?.session.subscribe({ delayMs: Infinity, maxWaitMs: Infinity })
      // Watching starts in the background. Without this wait the reads could run before the
      // watcher covers the path, and the case would not test it.
      await vi.waitFor(() => expect(watchService.watchedSince(path)).toBeDefined())
    }
    // Gathers answers that come from different cache entries, so one that is missed by a drop
    // shows as a mismatch. Git lists the main worktree first; `slice(1)` removes it, which leaves
    // the tips in the order one, two.
    const read = async (path: string) => {
      const { branches, commits, worktrees } = t.library.forRepo(path)
      return {
        tips: [(await branches.getBranch('one'))?.sha, (await branches.getBranch('two'))?.sha],
        listed: (await worktrees.getWorktrees()).slice(1).map(({ sha }) => sha),
        current: (await branches.getBranch())?.name,
        counts: await commits.getLeftRightCommitCount('one...two'),
        conflicts: (await branches.getPotentialMergeConflicts('one', 'two')).status,
      }
    }
    // `left` counts the commits that only branch `one` has and `right` those that only `two` has.
    // Both worktrees must agree on everything except their current branch.
    const expectBoth = async (left: number, right: number, conflicts: string) => {
      const tips = (await repo.git('rev-parse', 'one', 'two')).split('\n')
      const expected = ['one', 'two'].map((current) => ({
        tips,
        listed: tips,
        current,
        counts: { left, right },
        conflicts,
      }))
      const compare = async () => expect([await read(one), await read(two)]).toEqual(expected)
      // A watcher takes a moment to report; without one, the very next read is right.
      const eventually = watched ? vi.waitFor : (check: () => Promise<void>) => check()
      // The first comparison may start processes to refill the cache; the second must find
      // everything there. Both are in the retried block, so a late report that drops entries
      // between them leads to another try and not to a failure.
      await eventually(async () => {
        await compare()
        t.commands.length = 0
        await compare()
        expect(t.commands).toEqual([])
      })
    }

    await expectBoth(0, 0, 'clean')
    writeFiles(one, { 'README.md': 'One' })
    // This commit goes through the library and the next one through plain git, so both ways of
    // changing a repository are covered.
    await t.provider.operations.commit(one, 'One', { all: true })
    await expectBoth(1, 0, 'clean')
    // The same file gets different contents on each branch, which is what turns the last expected
    // status into `conflicts`.
    writeFiles(two, { 'README.md': 'Two' })
    await repo.git('-C', two, 'commit', '-am', 'Two')
    await expectBoth(1, 1, 'conflicts')
  },
)

// The global file lies outside the repository, so watching the git directory alone would not show
// its change. It does not exist at first, which is why the key starts out undefined.
test('a change of the global configuration reaches a watched repository', async () => {
  using repo = await createRepository()
  using home = temporaryFolder()
  using t = createTestLibrary({ env: { GIT_CONFIG_GLOBAL: `${home.path}/config` } })
  const { watchService } = t.library
  watchService.watch(repo.path, await t.provider.config.getGitDir(repo.path))?.session.subscribe()
  await vi.waitFor(() => expect(watchService.watchedSince(repo.path)).toBeDefined())
  const readKey = async () => (await t.provider.config.getSigningConfig(repo.path)).signingKey
  expect(await readKey()).toBeUndefined()
  writeFiles(home.path, { config: '[user]\n\tsigningkey = ABCD\n' })
  await vi.waitFor(async () => expect(await readKey()).toBe('ABCD'))
})

/**
 * Answers 1 if the change dropped the list and 0 if it was kept. The first read makes sure that a
 * list is held; without it, a change that drops nothing would count as 1 too. The reader returns
 * an empty list, as only its calls matter.
 */
async function countListReads(t: TestLibrary, repo: TestRepository, change: () => Promise<unknown>) {
  let reads = 0
  const read = () => t.cache.getWorktrees(repo.path, () => (reads++, []))
  await read()
  reads = 0
  await change()
  await read()
  return reads
}

// The steps build on each other and cannot be reordered: the move needs the scratch worktree that
// the step before it adds, and the folder of `linked` is removed last.
test('the list of worktrees goes when a worktree of the person changes, and stays otherwise', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const linked = await repo.addWorktree('one')
  // Lies inside `.git`, which sets it apart from a worktree of the person: adding one here keeps
  // the list, while moving it out beside `linked` drops it.
  const scratch = `${repo.path}/.git/sync-tools-worktrees/s`
  const reads = (...args: string[]) => countListReads(t, repo, () => repo.git(...args))

  writeFiles(linked, { 'new.txt': 'new' })
  expect(await reads('-C', linked, 'add', '.')).toBe(0)
  expect(await reads('worktree', 'add', '--detach', scratch)).toBe(0)
  expect(await reads('worktree', 'move', scratch, `${linked}-moved`)).toBe(1)
  expect(await reads('worktree', 'lock', linked)).toBe(1)
  expect(await reads('-C', linked, 'switch', '--detach')).toBe(1)
  // Deleting the folder by hand leaves git's own record of the worktree in place, so the loss
  // shows only in the folder itself.
  const removeFolder = () => {
    rmSync(linked, { recursive: true })
    // Looks within one millisecond count as one, and every command of a person takes longer.
    return repo.git('status')
  }
  expect(await countListReads(t, repo, removeFolder)).toBe(1)
})

// Path and command are the same before and after the swap, so the answer kept for the first
// repository would fit the second read exactly. The differing file names reveal which repository
// answered.
test('a worktree of another repository at a known path is not taken for the old one', async () => {
  using first = await createRepository()
  using second = await createRepository({ 'other.txt': 'other' })
  using t = createTestLibrary()
  const path = await first.addWorktree('one')
  expect(await cached(t, path, 'ls-tree', '--name-only', 'HEAD')).toBe('README.md')
  await first.git('worktree', 'remove', path)
  await second.git('worktree', 'add', path)
  expect((await t.provider.config.getGitDir(path)).commonUri).toBe(`${second.path}/.git`)
  expect(await cached(t, path, 'ls-tree', '--name-only', 'HEAD')).toBe('other.txt')
  // Shared reads are stored under the common path, so an old one here would mix the answers of two
  // repositories.
  expect(t.cache.getCommonPath(path)).toBe(second.path)
})

test('refs that are kept in tables are followed too', async ({ skip }) => {
  using repo = await createRepository()
  using t = createTestLibrary()
  // The first gits that can migrate refuse a repository with reflogs.
  rmSync(`${repo.path}/.git/logs`, { recursive: true })
  await repo.git('refs', 'migrate', '--ref-format=reftable').catch(() => skip('This git has no ref tables.'))
  // Added after the migration, so that this worktree's HEAD is kept in tables as well.
  const linked = await repo.addWorktree('one')
  const read = async () => [
    await cached(t, linked, 'rev-parse', 'main'),
    (await t.provider.branches.getBranch(linked))?.detached,
    (await t.provider.worktrees.getWorktrees(repo.path))[1]?.type,
  ]
  // Nothing is checked yet; this fills the cache, without which the later reads would be fresh in
  // any case.
  await read()
  const tip = await repo.commit({ 'a.txt': '' })
  expect(await read()).toEqual([tip, false, 'branch'])
  // Moves only the linked worktree's HEAD, so the tip of `main` has to stay while the other two
  // answers change.
  await repo.git('-C', linked, 'switch', '--detach')
  expect(await read()).toEqual([tip, true, 'detached'])
})
