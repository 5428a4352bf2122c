/*
 * Tests the scheduler of refresh jobs, two of its jobs that read links, the derivation of push
 * steps and the lookup of the tasks and worktrees of a checkout. Readers of remote data and the
 * discovery of worktrees are replaced by fakes that record or count calls, while the tests that
 * need storage open a test database of their own. The clock is passed in only where an exact limit
 * matters.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createCheckoutBindingResolver } from './checkout-bindings.ts'
import { createLinearSyncRefreshJob } from './linear-sync-refresh.ts'
import { pushStepsSince } from './push-watcher.ts'
import { createRefresher, type RefreshContext } from './refresher.ts'
import { createTaskLinkRefreshJob } from './task-link-refresh.ts'

const { logger } = createRecordingLogger()

// The clock stands at 600000 and the interval is as long. Data served at 0 is exactly one interval
// old and no longer counts as in use; served at 1, it is 599999 old and does. Each entry of `runs`
// is the `standingOnly` of one expected run.
test.each([
  { signedIn: true, servedAt: 0, standing: false, runs: [] },
  { signedIn: true, servedAt: 1, standing: false, runs: [false] },
  { signedIn: true, servedAt: undefined, standing: true, runs: [true] },
  { signedIn: false, servedAt: 1, standing: true, runs: [] },
])('a job runs once at a time, and only when it is of use: %j', async ({ signedIn, servedAt, standing, runs }) => {
  // Always rejects, which also shows that a failing job does not make `tick` reject.
  const run = vi.fn<(context: RefreshContext) => Promise<void>>(() => Promise.reject(new Error('down')))
  const refresher = createRefresher({
    jobs: [{ name: 'job', intervalMs: 600_000, run, standing: () => standing }],
    logger,
    isSignedIn: () => signedIn,
    hasLiveSessions: () => false,
    lastProviderServedAt: () => servedAt,
    now: () => 600_000,
  })
  onTestFinished(() => refresher.dispose())
  // The second tick begins while the first run is still pending, so it must skip the job.
  await Promise.all([refresher.tick(), refresher.tick()])
  expect(run.mock.calls.map(([{ standingOnly }]) => standingOnly)).toEqual(runs)
})

test('the ten oldest Linear links are read, and a rate limit leaves the rest for the next run', async () => {
  // A higher id means an older sync, so 13 is the oldest link and comes first.
  const links = Array.from({ length: 14 }, (_, id) => ({
    id: `${id}`,
    provider: 'linear',
    syncedAt: new Date(100 - id).toISOString(),
  }))
  const announce = vi.fn<(taskIds: string[]) => void>()
  // The third link in order meets the rate limit in the first run; clearing this later lets it be
  // read.
  let limitedId = '11'
  const job = createLinearSyncRefreshJob({
    logger,
    announce,
    listLinks: () => links as LinkRecord[],
    authEpoch: () => 1,
    isLinearConnected: async () => true,
    async refreshLinks([link]) {
      const ids = link!.id === limitedId ? [] : [link!.id]
      const read = { touchedTaskIds: ids, readLinkIds: ids, changedLinks: ids.length, failedLinkIds: [] }
      return { ...read, rateLimitedProviderIds: ids.length === 0 ? ['linear'] : [] }
    },
  })
  const run = () => job.run({ disposed: () => false, isSignedIn: () => true, standingOnly: false })
  await run()
  limitedId = ''
  await run()
  await run()
  // The first run stops at 11 after two links, the second takes ten from there, and the third
  // takes the rest. `syncedAt` never changes here, so the job itself has to remember that 13 and
  // 12 were read.
  expect(announce.mock.calls.map(([ids]) => ids.join())).toEqual(['13,12', '11,10,9,8,7,6,5,4,3,2', '1,0'])
})

test('the pull request of an archived task is read until it is merged', async () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('t')
  const url = 'https://github.com/acme/app/pull/1'
  db.attachTaskLink('t', { url, kind: 'pr', provider: 'github', identifier: '1' })
  db.archiveTask('t')
  const read: string[] = []
  const job = createTaskLinkRefreshJob({
    db,
    participants: [],
    reader: {
      // Stores nothing, so the pull request stays open in the database until the snapshot below
      // marks it as merged.
      async refreshLinks(links) {
        read.push(...links.map((link) => link.url))
        return { touchedTaskIds: [], changedLinks: 0, readLinkIds: [], failedLinkIds: [], rateLimitedProviderIds: [] }
      },
    },
  })
  await job.run({ disposed: () => false, isSignedIn: () => true, standingOnly: false })
  expect(read).toEqual([url])
  db.refreshLinkSnapshot('pr', url, 'github', { state: 'closed', merged: true, closedAt: new Date().toISOString() })
  // As text, '9' sorts after a present ISO time, and no link is excepted, so neither age nor an
  // earlier attempt explains the empty result; the merge does.
  expect(db.listOpenPullRequestsOfArchivedTasks({ readBefore: '9', exceptLinkIds: [], limit: 10 })).toEqual([])
})

const [push, fetch] = ['update by push', 'fetch: fast-forward']

// Each row holds a name, the reflog with the newest entry first, the sha and count of the
// baseline, and the expected steps. The current commit is c throughout. In the uncounted row, a is
// found at index 2, so b and c are new; b was fetched and gives no step, yet it is where the push
// of c starts.
test.each<[string, string[][], string | null, number | null, string[]]>([
  [
    'two pushes',
    [
      ['c', push],
      ['b', push],
      ['a', push],
    ],
    'a',
    1,
    ['a>b', 'b>c'],
  ],
  [
    'a fetch',
    [
      ['c', fetch],
      ['a', push],
    ],
    'a',
    1,
    [],
  ],
  [
    'a push after a fetch, uncounted',
    [
      ['c', push],
      ['b', fetch],
      ['a', push],
    ],
    'a',
    null,
    ['b>c'],
  ],
  [
    'there and back',
    [
      ['c', push],
      ['b', push],
      ['c', push],
    ],
    'c',
    1,
    ['c>b', 'b>c'],
  ],
  ['the first push', [['c', push]], null, 0, ['null>c']],
  ['a history that was cut', [['c', push]], 'a', 5, ['a>c']],
])('the steps of %s', (_name, entries, sha, logCount, steps) => {
  const history = entries.map(([commit = '', message = '']) => ({ sha: commit, message }))
  expect(pushStepsSince(history, { sha, logCount }, 'c').map(({ from, to }) => `${from}>${to}`)).toEqual(steps)
})

test('a repository without a stored worktree is found through a symbolic link, and git is asked once', async () => {
  using stored = openTestDatabase()
  using folder = temporaryFolder()
  const [path, alias] = [join(folder.path, 'repository'), join(folder.path, 'alias')]
  mkdirSync(path)
  // The type matters only on Windows, where a junction needs no special rights; other systems
  // ignore it.
  symlinkSync(path, alias, 'junction')
  const { database: db } = stored
  stored.addTasks('t')
  db.addTaskWorktree('t', db.addRepo({ path, name: 'repository' }).id, 'main', null)
  const worktreeDiscover = vi.fn<() => Promise<WorktreeEntry[]>>(async () => [
    { id: 'main', isMainWorktree: true } as WorktreeEntry,
  ])
  const resolve = createCheckoutBindingResolver(db, { worktreeDiscover })
  const binding = { worktreeIds: ['main'], taskIds: ['t'] }
  // The elements are evaluated in order, so the count is taken after both lookups, and 1 means
  // that the second path reused the first answer.
  expect([await resolve(alias), await resolve(path), worktreeDiscover.mock.calls.length]).toEqual([binding, binding, 1])
})
