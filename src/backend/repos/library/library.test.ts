/*
 * Runs the library against real repositories on disk, to pin which worktrees hear of a write,
 * whose events evict caches, and how a clone picks its folder and tidies up. Those tests make
 * their repository and library with `using`, so both are disposed even when an expectation fails.
 * The mapping of change kinds and the folding of file writes are tested without git, the latter on
 * a fake clock.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync } from 'node:fs'
import { afterEach, expect, test, vi } from 'vitest'
import type { RepositoryChange } from '#backend/git/cache/changes.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { changeKindsToScopes } from './change-scopes.ts'
import { createFileChangeNotifier } from './file-change-notifier.ts'
import { createTestLibrary } from './testing/test-library.ts'

// Fake timers left on would stall later tests that wait for real processes.
afterEach(() => void vi.useRealTimers())

// The order of the scopes is pinned too: `heads` comes third in the second row, yet `refs` is
// second in its result. `lastFetched` alone gives no scope.
test.each<[RepositoryChange[], string[]]>([
  [['index', 'ignores'], ['ignores']],
  [
    ['worktreeHead', 'config', 'heads', 'index'],
    ['worktree-state', 'refs', 'config', 'worktree-list'],
  ],
  [['tags', 'merge'], ['all']],
  [['lastFetched'], []],
])('the changes %j are the scopes %j', (kinds, scopes) => {
  expect(changeKindsToScopes(kinds)).toEqual(scopes)
})

test('a write is announced for every worktree as it sees it, after its caches were evicted', async () => {
  using repo = await createRepository()
  // So that only the announcement can evict.
  using t = createTestLibrary({ validateUnwatchedCaches: false })
  const [one, two] = [await repo.addWorktree('one'), await repo.addWorktree('two')]
  // Asks in worktree `two` for the branch of worktree `one`, and caches the answer under `two`.
  const readTip = async () =>
    (await t.git.run({ cwd: two, caching: { cache: t.cache.gitResults } }, 'rev-parse', 'one')).stdout.trim()
  const write = async (cwd: string, ...args: string[]) => {
    // Emptied in place, because the listeners of the library keep pushing to these same arrays.
    t.changes.length = t.announcements.length = 0
    await t.git.run({ cwd, notify: 'infer' }, ...args)
    return Object.fromEntries(t.changes.map(({ repoPath, scopes }) => [repoPath, scopes.join(' ')]))
  }
  // Fills the cache, without which the check after `add` would prove nothing.
  await readTip()

  writeFiles(one, { 'a.txt': '' })
  expect(await write(one, 'add', '.')).toEqual({ [one]: 'worktree-state' })
  // Staging in `one` concerns no other worktree, so the cached answer of `two` stays.
  expect(t.cache.gitResults.has(two)).toBe(true)

  // Reads the tip from within the event. Had the eviction come after it, the cached hash from
  // before the commit would be returned.
  const heard = new Promise((resolve) => t.events.once('git-changed', () => resolve(readTip())))
  expect(await write(repo.path, '-C', one, 'commit', '-m', 'A')).toEqual({
    [one]: 'all',
    [two]: 'refs',
    [repo.path]: 'refs',
  })
  expect(t.announcements.map(({ refs }) => refs)).toEqual(Array.from({ length: 3 }, () => ['refs/heads/one']))
  expect(await heard).toBe(await repo.git('rev-parse', 'one'))

  await write(one, 'switch', '--detach')
  // With a detached head no branch moves, so `two` learns only that the list of worktrees has
  // changed.
  expect(await write(one, 'commit', '--allow-empty', '-m', 'B')).toMatchObject({ [one]: 'all', [two]: 'worktree-list' })
  expect(t.announcements.flatMap(({ changes }) => changes)).not.toContain('heads')
  expect(await write(two, 'worktree', 'add', '--detach', `${repo.path}/.git/sync-tools-worktrees/s`)).toEqual({})
})

test('only the events of other writers reset caches', async () => {
  using repo = await createRepository()
  using t = createTestLibrary({ validateUnwatchedCaches: false })
  await t.cache.getRefs(repo.path, () => [])
  const isHeldAfter = (event: Partial<(typeof t.changes)[number]>) => {
    t.events.emit('git-changed', { repoPath: '/other', repoPaths: [repo.path], scopes: ['refs'], ...event })
    return t.cache.refs.has(repo.path)
  }
  // The plain event must come last: it is the one that drops the refs, and nothing loads them
  // again.
  const events = [{ origin: 'core' }, { origin: 'watcher' }, { scopes: ['working-tree'] }, {}] as const
  expect(events.map(isHeldAfter)).toEqual([true, true, true, false])
})

test('a clone takes the next free name, also in a folder that is not trusted', async () => {
  using repo = await createRepository()
  using parent = temporaryFolder()
  using t = createTestLibrary({ isPathTrusted: () => false })
  const remote = await repo.addRemote()
  for (const name of ['origin', 'origin-1']) mkdirSync(`${parent.path}/${name}`)
  expect(await t.provider.clone(remote, parent.path)).toBe(`${parent.path}/origin-2`)
  expect(existsSync(`${parent.path}/origin-2/README.md`)).toBe(true)
  // Git would read a remote that begins with a dash as an option, so it has to be refused.
  await expect(t.provider.clone('--upload-pack=touch x', parent.path)).rejects.toMatchObject({ kind: 'invalid' })
})

test.skipIf(process.platform === 'win32').each([false, true])(
  'a clone that is cut off leaves nothing that passes for the repository (into an empty folder that is there: %s)',
  async (isThere) => {
    using repo = await createRepository()
    // The hook reaches the clone through the template folder and kills the git that runs it.
    // SIGKILL can't be caught, so git has no chance to clean up after itself.
    using hook = temporaryFolder({ 'hooks/post-checkout': '#!/bin/sh\nkill -9 $PPID\n' })
    chmodSync(`${hook.path}/hooks/post-checkout`, 0o755)
    using parent = temporaryFolder()
    using t = createTestLibrary()
    const clone = (env: NodeJS.ProcessEnv) =>
      t.provider.clone(repo.path, parent.path, { folderName: 'shop' }, { cwd: parent.path, env })
    // Either the empty target itself or the parent in which it would be created; both must end up
    // empty.
    const place = isThere ? `${parent.path}/shop` : parent.path
    mkdirSync(place, { recursive: true })
    await expect(clone({ GIT_TEMPLATE_DIR: hook.path })).rejects.toMatchObject({ name: 'GitError' })
    expect(readdirSync(place)).toEqual([])

    // Orvane itself was cut off too, and could not tidy up.
    mkdirSync(`${place}/.shop.clone-1/.git`, { recursive: true })
    await clone({})
    expect(readdirSync(parent.path)).toEqual(['shop'])
    expect(readdirSync(`${parent.path}/shop`).sort()).toEqual(['.git', 'README.md'])
  },
)

test('bursts of file writes are folded, and never held longer than two seconds', () => {
  vi.useFakeTimers()
  const changes: unknown[] = []
  const notifier = createFileChangeNotifier((change) => changes.push(change))
  notifier.notify('/few', 'a.txt', 'sub/.gitignore')
  // One burst of 201 paths is announced without its paths, while the burst of two lists them.
  for (let n = 0; n < 201; n++) notifier.notify('/many', `${n}.txt`)
  // Notices 100 ms apart for 2000 ms leave no quiet gap, so `/busy` is announced by the longest
  // wait alone, and after the other two.
  for (let n = 0; n < 20; n++) {
    notifier.notify('/busy', '.git/config')
    vi.advanceTimersByTime(100)
  }
  expect(changes).toEqual([
    { repoPath: '/few', scopes: ['ignores'], paths: ['a.txt', 'sub/.gitignore'] },
    { repoPath: '/many', scopes: ['working-tree'] },
    { repoPath: '/busy', scopes: ['all'] },
  ])
})
