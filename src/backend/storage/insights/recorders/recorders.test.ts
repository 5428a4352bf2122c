/*
 * Runs the insights recorders and the link cache against a real insights database in a temporary
 * folder. `openRecorders` gives each test its own database, a logger that keeps its lines, and
 * helpers that show one pull request in successive states. The state carries over from one `see`
 * to the next, so the order of the calls matters. The push observer works on made-up links, and
 * its pushes then go to the real recorder.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openInsightsDatabase } from '../database/insights-database.ts'
import { createRolloutLinkCache } from '../sources/rollout-links.ts'
import { createDeletedNamesRecorder, findDeletedEntity } from './deleted-names.ts'
import { createPrEventRecorder, type PrChange, type PrPush } from './pr-events.ts'
import { createInsightsPushObserver } from './push-observer.ts'

const iso = (at: number) => new Date(at).toISOString()

function openRecorders() {
  const folder = temporaryFolder()
  const database = openInsightsDatabase(join(folder.path, 'insights.db'))
  const { logger, lines } = createRecordingLogger()
  let written = 0
  const prEvents = createPrEventRecorder({ database, logger, written: () => (written += 1) })
  type Snapshot = PrChange['after']
  // `more` is spread last, so `{ merged: true }` gives a merged pull request, whose state is
  // 'closed' as well.
  const closed = (closedAt: number | null, more: Partial<Snapshot> = {}): Partial<Snapshot> => ({
    state: 'closed',
    closedAt: closedAt === null ? null : iso(closedAt),
    ...more,
  })
  // The state shown last, which the recorder gets as `before`; undefined until the first `see`, as
  // for a pull request never seen.
  let before: Snapshot | undefined
  return {
    prEvents,
    database,
    logger,
    lines,
    closed,
    written: () => written,
    /** Shows the pull request to the recorder in its next state. */
    see: (at: number, after: Partial<Snapshot> = {}, repoId: string | null = 'repo', repoName = 'app') => {
      // Every pull request here was made at 10, which is why the tests expect 'opened 10' although
      // the first look is at 100.
      const snapshot = { state: 'open', merged: false, draft: false, createdAt: iso(10), closedAt: null, ...after }
      const address = { provider: 'github', url: `https://github.com/me/${repoName}/pull/7`, identifier: null }
      prEvents.linkChanged({
        ...address,
        taskIds: ['t'],
        repoIds: new Map([['t', repoId]]),
        before,
        after: snapshot,
        at,
      })
      before = snapshot
    },
    // A row reads like 'closed 290 repo', with the time when it happened, or the time when it was
    // seen if the former isn't known.
    events: () =>
      database
        .all('SELECT kind, coalesce(occurred_at, observed_at) AS at, repo_id AS repo FROM pr_events ORDER BY id')
        .map((row) => Object.values(row).join(' ')),
    // The database is closed first, because some systems refuse to delete a file that is still
    // open.
    [Symbol.dispose]() {
      database.close()
      folder[Symbol.dispose]()
    },
  }
}

test('a pull request is told from its opening to its end', () => {
  using recorders = openRecorders()
  const { see, closed, events, written } = recorders
  see(100, { draft: true }, null)
  // Once its repository is known, the opening is completed.
  see(200)
  // Closed at 290 and seen at 300, so the row says 290. The end of a draft has no time of its own
  // in the snapshot, so 'ready' takes 200, when it was seen.
  see(300, closed(290))
  see(400)
  see(500, closed(490))
  see(600)
  see(700, closed(690, { merged: true }))
  // The same merged state again adds no row, and neither do the reopenings at 400 and 600.
  see(800, closed(690, { merged: true }))
  expect(events()).toEqual([
    'opened 10 repo',
    'ready 200 repo',
    'closed 290 repo',
    'closed 490 repo',
    'merged 690 repo',
  ])
  expect(written()).toBe(5)
  expect(recorders.database.get('SELECT repo, pr_number AS number FROM pr_events')).toEqual({
    repo: 'me/app',
    number: 7,
  })
})

test('a pull request that was merged before anyone looked was opened and merged', () => {
  using recorders = openRecorders()
  recorders.see(100, recorders.closed(50, { merged: true }))
  expect(recorders.events()).toEqual(['opened 10 repo', 'merged 50 repo'])
})

test('a pull request is counted once when its repository is renamed meanwhile', () => {
  using recorders = openRecorders()
  recorders.see(100)
  // The url now says `shop` while the repository's id stays 'repo'. No second opening may appear,
  // and the older row must take the new name.
  recorders.see(200, recorders.closed(190, { merged: true }), 'repo', 'shop')
  expect(recorders.events()).toEqual(['opened 10 repo', 'merged 190 repo'])
  expect(recorders.database.all('SELECT DISTINCT repo FROM pr_events')).toEqual([{ repo: 'me/shop' }])
})

test('a failure is logged and reaches nobody', () => {
  using recorders = openRecorders()
  recorders.database.exec('DROP TABLE pr_events')
  recorders.see(100)
  expect(recorders.lines.map(({ message }) => message)).toEqual(['insights pr event not recorded'])
})

test('each push of a branch is noted on its open pull requests', () => {
  using recorders = openRecorders()
  const pushes: PrPush[] = []
  const link = { provider: 'github', url: 'u', identifier: null, merged: false, taskId: 't', repoId: 'r' }
  const observe = createInsightsPushObserver({
    database: {
      isClosed: () => false,
      getTaskWorktreeEntries: () => [
        { taskId: 't', repoId: 'r', worktreeId: 'w', branch: null, addedAt: '', goneAt: null },
      ],
      // Answers the same links whatever is asked, so the observer itself has to drop the merged
      // one and the one of another task.
      listBranchPrLinks: () => [
        { ...link, state: 'open' },
        { ...link, url: 'merged', state: 'closed', merged: true },
        { ...link, url: 'of another task', state: 'open', taskId: 'other' },
      ],
    },
    insights: { prEvents: { pushed: (push) => void pushes.push(push) } },
    logger: recorders.logger,
  })
  const steps = ['a', 'b', 'c'].map((from, index) => ({ from, to: 'bcd'[index]! }))
  observe('t', { sha: null, moves: [{ worktreeId: 'w', from: 'a', steps }], at: 5 })
  expect(pushes).toEqual([])
  // The worktree 'x' isn't among the entries of the task, so its steps reach no pull request.
  observe('t', { sha: 'd', moves: [{ worktreeId: 'w', from: 'a', steps }, { worktreeId: 'x', from: 'a', steps }], at: 5 }) // prettier-ignore
  expect(pushes.map(({ url, step, prevSha, headSha }) => [url, step, prevSha, headSha])).toEqual([
    ['u', 0, 'a', 'b'],
    ['u', 1, 'b', 'c'],
    ['u', 2, 'c', 'd'],
  ])
  // The first push is given twice: four calls, but three rows.
  for (const push of [...pushes, pushes[0]!]) recorders.prEvents.pushed(push)
  expect(recorders.events()).toEqual(['push 5 r', 'push 5 r', 'push 5 r'])
})

test('the last name of a deleted task is remembered', () => {
  using recorders = openRecorders()
  let now = 1
  // The clock gives 1, then 2, so `deletedAt: 2` shows that the second call replaced the first
  // record.
  const names = createDeletedNamesRecorder({ database: recorders.database, logger: recorders.logger, now: () => now++ })
  names.remember([{ kind: 'task', id: 't', name: 'Old' }])
  names.remember([{ kind: 'task', id: 't', name: 'New' }])
  expect(findDeletedEntity(recorders.database, 'task', 't')).toEqual({ id: 't', name: 'New', deletedAt: 2 })
  expect(findDeletedEntity(undefined, 'task', 't')).toBeUndefined()
})

test('a thread link counts for the version of the file it was read from', () => {
  using recorders = openRecorders()
  const links = createRolloutLinkCache(() => recorders.database)
  const link = { threadId: 'a', parentThreadId: null, agentType: 'explorer' }
  links.set('/f', 10, 1.5, link)
  expect([links.get('/f', 10, 1.5), links.get('/f', 11, 1.5), links.get('/f', 10, 2)]).toEqual([
    link,
    undefined,
    undefined,
  ])
  // Without a database, `set` must not throw, and `get` finds nothing.
  const closed = createRolloutLinkCache(() => undefined)
  closed.set('/f', 10, 1.5, link)
  expect(closed.get('/f', 10, 1.5)).toBeUndefined()
})
