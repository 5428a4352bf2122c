/*
 * Checks the parts that keep a manager's sessions in order: the run queue, the record of
 * operations, the registry of live sessions and the roster. They run in memory with bare objects
 * as sessions. Promises settled by hand decide when a job ends, and a sleep of zero lets waiting
 * microtasks run before something is said not to have happened.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createLiveSessions, type LiveKindTables } from './live-sessions.ts'
import { createSessionRoster } from './roster.ts'
import { createKeyedRunQueue } from './run-queue.ts'
import { createSessionOperations } from './session-operations.ts'

test('the jobs of a session run in their order, also after one that fails, and others don’t wait for them', async () => {
  const queue = createKeyedRunQueue<'reconnect' | 'move'>()
  const ran: string[] = []
  const first = Promise.withResolvers<void>()
  const jobs = [
    queue.run('a', 'reconnect', () => first.promise),
    queue.run('a', 'move', async () => ran.push('a')),
    queue.run('b', 'move', async () => ran.push('b')),
  ]
  // Job `b` finishes while the first job of `a` is still held, which shows that keys don't block
  // each other.
  await jobs[2]
  // The `move` of `a` counts although it only waits. The queue of `b` is gone by now, as a job
  // leaves it before its caller gets the result.
  expect([ran, queue.has('a', 'move'), queue.busy('b'), queue.whenClear('b', 'move')]).toEqual([
    ['b'],
    true,
    false,
    undefined,
  ])
  // Has to be asked for before the rejection, since it is undefined once no such job is left.
  const clear = queue.whenClear('a', 'move')
  first.reject(new Error('no agent'))
  await expect(jobs[0]).rejects.toThrow('no agent')
  await clear
  expect([ran, queue.busy('a')]).toEqual([['b', 'a'], false])
})

describe('operations of a session', () => {
  const open = () => createSessionOperations({ findLive: () => undefined })

  test('a later one of the same kind takes the place of the first, which then ends nothing', async () => {
    const operations = open()
    const second = Promise.withResolvers<void>()
    const hurry = vi.fn<() => void>()
    // This completion has already resolved, but the record stays until it is ended or replaced,
    // and `whenSettled` waits for the record.
    const endFirst = operations.track('s', 'stop', Promise.resolve(1))
    let isSettled = false
    const settled = operations.whenSettled('s', ['stop', 'spawn']).then(() => (isSettled = true))
    // Replacing the first stop resolves what `settled` waits for. It then looks again, finds this
    // second stop and goes on waiting.
    const endSecond = operations.track('s', 'stop', second.promise, { hurry })
    expect([endFirst(), operations.has('s', 'stop'), operations.sessionsWith('stop')]).toEqual([false, true, ['s']])
    operations.extra('s', 'stop')?.hurry()
    expect(hurry).toHaveBeenCalled()
    await sleep(0)
    expect(isSettled).toBe(false)
    // `second.promise` never resolves; ending the record is enough to settle the wait.
    expect(endSecond()).toBe(true)
    await settled
  })

  test('a session is fenced as long as anybody holds the fence', () => {
    const { fence } = open()
    const [stop, archive] = [Symbol('stop'), Symbol('archive')]
    // `archive` holds twice, but tokens form a set, so a single release lets go of it.
    for (const token of [stop, archive, archive]) fence.hold('s', token)
    fence.release('s', archive)
    expect(fence.has('s')).toBe(true)
    fence.release('s', stop)
    expect(fence.has('s')).toBe(false)
  })

  test('whoever watches learns of stops that were asked for since', () => {
    const operations = open()
    // Comes before the watch begins, so it doesn't count for it.
    operations.requestStop('s')
    const watch = operations.watchStops('s')
    expect(watch.stopped()).toBe(false)
    operations.requestStop('s')
    expect(watch.stopped()).toBe(true)
    watch.release()
  })
})

test('a session has one object, whichever kind it is of', () => {
  // Capabilities are enough here, because the other operations are looked up only when they are
  // called.
  const table = (canFlush: boolean) => ({ capabilities: { emptySendFlushesQueue: canFlush } })
  const live = createLiveSessions(() => ({ acp: table(true), terminal: table(false) }) as unknown as LiveKindTables)
  const [chat, terminal] = [{ id: 's' }, { id: 's' }]
  live.acp.set('s', chat as never).set('other', {} as never)
  expect([live.can('s', 'emptySendFlushesQueue'), live.lacks('s', 'emptySendFlushesQueue')]).toEqual([true, false])
  live.terminal.set('s', terminal as never)
  // The terminal has taken the id over from the chat, so the chat map neither finds it nor may
  // delete it.
  expect([live.acp.get('s'), live.acp.delete('s'), live.terminal.get('s')]).toEqual([undefined, false, terminal])
  expect([live.kindOf('s'), live.acp.size, [...live.terminal.keys()]]).toEqual(['terminal', 1, ['s']])
  live.acp.clear()
  expect(live.values()).toEqual([terminal])
  // An unknown id gives false for both questions: `lacks` is not the opposite of `can`.
  expect([live.can('gone', 'emptySendFlushesQueue'), live.lacks('gone', 'emptySendFlushesQueue')]).toEqual([
    false,
    false,
  ])
  expect(() => live.require('gone')).toThrow('No session: gone')
})

describe('the roster', () => {
  function open(archivedTaskIds: string[] = []) {
    const events = new BackendEventEmitter()
    const announced = vi.fn<(sessions: unknown) => void>()
    events.on('sessions-changed', announced)
    const { logger, lines } = createRecordingLogger()
    const onTasksArchived = vi.fn<(ids: string[]) => void>()
    const options = { events, logger, listSessions: () => [], archivedTaskIds, onTasksArchived, delayMs: 10 }
    const roster = createSessionRoster(options)
    // Cancels a pending timer and takes the listeners off, also when the test fails.
    onTestFinished(() => roster.dispose())
    return { roster, events, announced, onTasksArchived, lines }
  }

  test('is announced once for changes that come close together or are held together', async () => {
    const { roster, announced } = open()
    for (let time = 0; time < 3; time++) roster.requestSessionsChanged()
    await vi.waitFor(() => expect(announced).toHaveBeenCalledTimes(1))
    // The request that follows must set its timer on the fake clock, so that `runAllTimers` would
    // fire it if it were still pending.
    vi.useFakeTimers()
    roster.requestSessionsChanged()
    // Announces for the second time and cancels the timer of the request just made.
    roster.emitSessionsChanged()
    roster.withRosterHeld(() => {
      // The end of the inner hold announces nothing, as the outer one still stands; the third
      // announcement comes when that ends.
      roster.withRosterHeld(() => roster.emitSessionsChanged())
      roster.emitSessionsChanged()
      expect(announced).toHaveBeenCalledTimes(2)
    })
    // A hold without changes owes no announcement.
    roster.withRosterHeld(() => {})
    vi.runAllTimers()
    vi.useRealTimers()
    expect(announced).toHaveBeenCalledTimes(3)
  })

  // Task `a` starts out archived. With `['b']` it comes back while `b` goes, and the announcement
  // made at once covers both, so none follows.
  test.each([
    { change: 'a task that comes back, at once', tasks: ['b'], atOnce: 1, later: 1 },
    { change: 'one that goes, after the current step', tasks: ['a', 'b'], atOnce: 0, later: 1 },
    { change: 'nothing, when all stays as it was', tasks: ['a'], atOnce: 0, later: 0 },
  ])('shows $change', async ({ tasks, atOnce, later }) => {
    const { roster, events, announced, onTasksArchived } = open(['a'])
    // The announcement must come even when the follow-up for archived tasks fails.
    onTasksArchived.mockImplementation(() => {
      throw new Error('no')
    })
    events.emit(
      'tasks-changed',
      ['a', 'b'].map((id) => ({ id, status: tasks.includes(id) ? 'archived' : 'active' }) as TaskSummary),
    )
    expect(announced).toHaveBeenCalledTimes(atOnce)
    await sleep(0)
    expect(announced).toHaveBeenCalledTimes(later)
    expect(roster.isTaskArchived('b')).toBe(tasks.includes('b'))
    // Archiving `c` puts off its announcement to a microtask, which drops it when the roster has
    // been announced meanwhile. Hence one more call, not two.
    events.emit('task-rows-changed', [{ id: 'c', status: 'archived' } as TaskSummary])
    roster.emitSessionsChanged()
    await sleep(0)
    // The announcement that came first had the change in it.
    expect(announced).toHaveBeenCalledTimes(later + 1)
  })
})
