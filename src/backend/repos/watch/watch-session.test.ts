/*
 * Tests the session's debouncing and the narrowing of events to relevant refs under fake timers,
 * and the parsing of messages from the watcher host. The session tests push changes, move the
 * clock on and compare the times or kinds that a listener recorded.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RepositoryChange } from '#backend/git/cache/changes.ts'
import { parseWatcherHostMessage } from '#common/git/watch-host-messages.ts'
import type { ChangeDetails, RepositoryChangeEvent } from './watch-events.ts'
import { RepositoryWatchSession } from './watch-session.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function createSession() {
  const stream = {
    defaults: { delayMs: 250, maxWaitMs: 1000 },
    onFirstSubscriber() {},
    onLastSubscriber() {},
    onDidFire() {},
  }
  const session = new RepositoryWatchSession('/repo', stream, stream)
  const start = performance.now()
  const times: number[] = []
  const events: RepositoryChangeEvent[] = []
  // Only subscribers made through this record anything; their times count from the creation of the
  // session.
  const listen = (options?: Parameters<typeof session.subscribe>[0]) =>
    session.subscribe(options).onDidChange((event) => {
      times.push(performance.now() - start)
      events.push(event)
    })
  return { session, listen, times, events }
}

test('changes that keep coming are delivered after the maximum wait', () => {
  const { session, listen, times } = createSession()
  listen()
  for (let n = 0; n < 12; n++) {
    session.pushRepoChanges(['index'])
    vi.advanceTimersByTime(100)
  }
  vi.advanceTimersByTime(5000)
  // The pushes come at 0, 100 and so on up to 1100. Each puts off the 250 ms delay, until the
  // maximum wait ends at 1000. The pushes at 1000 and 1100 form a second batch, due 250 ms after
  // the last.
  expect(times).toEqual([1000, 1350])
})

test('changes gather for a subscriber without a pace, and while the session is suspended', () => {
  const { session, listen, times } = createSession()
  session.subscribe({ delayMs: Infinity, maxWaitMs: Infinity })
  session.pushRepoChanges(['index'])
  vi.advanceTimersByTime(5000)
  listen()
  // The change is 5000 ms old by now, so the new subscriber's delay has long passed and it is told
  // without a further wait.
  vi.advanceTimersByTime(0)
  session.suspend()
  session.pushRepoChanges(['index'])
  vi.advanceTimersByTime(5000)
  session.resume(40)
  vi.advanceTimersByTime(5000)
  // The second change waits out the suspension until 10000, and then the 40 ms given to `resume`.
  expect(times).toEqual([5000, 10_040])
})

const other = 'refs/heads/other'

// A missing `seen` means that no event arrives at all. In the last case `heads` is dropped because
// its only named ref is another branch, while `tags` has no named ref and `config` no branches, so
// both must be kept.
test.each<{ name: string; kinds: RepositoryChange[]; details: ChangeDetails; seen?: RepositoryChange[] }>([
  { name: 'another branch', kinds: ['heads', 'config'], details: { refs: [other], configBranches: [other] } },
  { name: 'its branch', kinds: ['heads'], details: { refs: ['refs/heads/topic'] }, seen: ['heads'] },
  { name: 'another branch and the index', kinds: ['heads', 'index'], details: { refs: [other] }, seen: ['index'] },
  { name: 'a pseudo-ref', kinds: ['heads'], details: { refs: [other, 'ORIG_HEAD'] }, seen: ['heads'] },
  {
    name: 'refs without names',
    kinds: ['heads', 'tags', 'config'],
    details: { refs: [other] },
    seen: ['tags', 'config'],
  },
])('what a linked worktree sees of $name', ({ kinds, details, seen }) => {
  const { session, listen, events } = createSession()
  listen({ relevantRefs: () => ['refs/heads/topic'] })
  session.pushRepoChanges(kinds, details)
  vi.advanceTimersByTime(250)
  expect(events.map(({ changes }) => [...changes])).toEqual(seen ? [seen] : [])
})

// An unknown field is left out, but a wrong or missing one rejects the message as a whole: one
// event without a `reason` discards its valid neighbour too.
test.each([
  [
    { type: 'ready', pid: 7, extra: true },
    { type: 'ready', pid: 7 },
  ],
  [{ type: 'events', id: 1, events: [{ path: 'a', reason: 'create' }, { path: 'b' }] }, undefined],
  [{ type: 'log', level: 'warn', message: 'text', fields: 'text' }, undefined],
  [{ type: 'subscribed', id: '1' }, undefined],
  [{ type: 'other' }, undefined],
])('of the host message %j, %j is taken', (message, taken) => {
  expect(parseWatcherHostMessage(message)).toEqual(taken)
})
