/*
 * Checks how work beside an agent's turn is counted, stored and forgotten, and how a host's own
 * turns are held. Most cases feed a `BackgroundWorkTracker` a census, shells or child hooks, then
 * read back the listed tasks and the held count. Times are plain numbers passed in by hand, so the
 * limits can be hit exactly; only the last test needs fake timers.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { BackgroundWorkTracker, type BackgroundWorkEntry, type BackgroundWorkOptions } from './background-work.ts'
import { HostTurnHold } from './host-turn.ts'
import { nativeHookRunKey } from './native-hook-runs.ts'

/**
 * The defaults describe work that shows up in `backgroundTasks`. The description is never empty,
 * which sets it apart from the blank ones that `claimShells` and `restore` bring.
 */
const entry = (taskId: string, more: Partial<BackgroundWorkEntry> = {}): BackgroundWorkEntry => ({
  taskId,
  role: 'detached',
  agent: false,
  ambient: false,
  description: `task ${taskId}`,
  ...more,
})
const agent = (taskId: string, role: BackgroundWorkEntry['role'] = 'holding') => entry(taskId, { role, agent: true })

function track(options: Omit<BackgroundWorkOptions, 'onChange'> = {}) {
  const onChange = vi.fn<() => void>()
  const tracker = new BackgroundWorkTracker({ ...options, onChange })
  // `ids` asks the tracker anew at each call, so it shows the state at that moment.
  return { tracker, onChange, ids: () => tracker.backgroundTasks().map(({ taskId }) => taskId) }
}

test('what a host reports is split into work that holds a turn and work that does not', () => {
  const { tracker, onChange, ids } = track()
  tracker.replaceCensus([entry('shell'), agent('sub'), entry('watcher', { ambient: true })], 0)
  expect([ids(), tracker.heldCount(), tracker.detached(), tracker.censusLists('watcher')]).toEqual([
    ['shell'],
    1,
    true,
    true,
  ])
  // The same census at a later time changes no published answer, so the count of calls stays at 1.
  tracker.replaceCensus([entry('shell'), agent('sub'), entry('watcher', { ambient: true })], 1)
  expect(onChange).toHaveBeenCalledTimes(1)
  tracker.replaceCensus([], 2)
  expect([ids(), tracker.heldCount()]).toEqual([[], 0])
  expect(onChange).toHaveBeenCalledTimes(2)
})

test('a restart of the back end keeps the work, unless its process is gone', () => {
  const before = track().tracker
  before.replaceCensus([entry('shell'), agent('sub')], 0)
  before.holdUnread()
  // The clone shares no objects with the first tracker, as after a trip through storage.
  const snapshot = structuredClone(before.snapshot())

  const { tracker, ids } = track()
  expect(tracker.restore(snapshot)).toBe(true)
  // The elements are evaluated from left to right: the first `endUnreadHold` finds the hold and
  // ends it, the second finds none.
  expect([ids(), tracker.heldCount(), tracker.endUnreadHold(), tracker.endUnreadHold()]).toEqual([
    ['shell'],
    1,
    true,
    false,
  ])
  // A snapshot keeps only the ids of work that holds a turn, so its description comes back empty.
  expect(tracker.census.get('sub')).toEqual({ ...agent('sub'), description: '' })
  // The exit of the process drops the census but not the held news, hence still true.
  expect(tracker.restore(snapshot, { processExited: true })).toBe(true)
  expect(tracker.census.size).toBe(0)
})

test('a task that has left the census stays known for a while', () => {
  const { tracker } = track({ endedRetentionMs: 50 })
  tracker.replaceCensus([entry('a')], 0)
  tracker.replaceCensus([], 100)
  // At 150 the task has been gone for exactly 50 ms and is kept, because only a longer time
  // removes it. At 151 it goes.
  tracker.replaceCensus([], 150)
  expect(tracker.censusEndedAt.get('a')).toBe(100)
  tracker.replaceCensus([], 151)
  expect(tracker.censusEndedAt.size).toBe(0)
})

test('a task that has ended does not come back with a late census; a silent shell does', () => {
  const { tracker, ids } = track()
  const shells = ['a', 'b'].map((taskId) => ({ taskId, description: '' }))
  tracker.claimShells(shells)
  tracker.replaceCensus([entry('a'), entry('b')], 0)
  expect(tracker.backgroundTasks()[0]).toEqual({ taskId: 'a', description: 'task a' })
  tracker.taskEnded('a', 1)
  // The census has to let go of `b` first. While it still listed the task, reaping the shell would
  // not take it out of `backgroundTasks`.
  tracker.replaceCensus([], 2)
  tracker.reapShell('b')
  expect(ids()).toEqual([])
  tracker.claimShells(shells)
  // `a` is filtered out of both the claim and the census because it ended for certain. `b` was
  // only reaped, so it returns.
  tracker.replaceCensus([entry('a'), entry('b')], 3)
  expect(ids()).toEqual(['b'])
  tracker.hostProcessStarted()
  // A new host process empties the census, but `b` remains as a claimed shell.
  expect([tracker.census.size, ids()]).toEqual([0, ['b']])
})

test('teammates hold a turn while they work', () => {
  const idleTeammates = { size: 1, settle: vi.fn<() => void>(), clear: () => {} }
  const { tracker } = track({ idleTeammates })
  tracker.replaceCensus([agent('ann', 'teammate'), agent('bob', 'teammate')], 0)
  // Both teammates hold the turn, and one is taken off for the idle size of 1: 2 - 1 = 1.
  expect([tracker.heldCount(), tracker.workAtRisk()]).toEqual([1, true])
  expect(idleTeammates.settle).toHaveBeenCalledWith([], [agent('ann', 'teammate'), agent('bob', 'teammate')])
})

test('agent programs that the agent runs hold its turn until they rest, end or go silent', () => {
  const { tracker, onChange } = track({ childSilenceMs: 100 })
  const child = { adapterId: 'codex', adapterName: 'Codex' }
  tracker.applyChildHook(child, { type: 'activity', sessionId: 'c' }, 0)
  expect([tracker.heldCount(), tracker.childRun(nativeHookRunKey('codex', 'c'))?.busy]).toEqual([1, true])
  tracker.applyChildHook(child, { type: 'idle', sessionId: 'c' }, 50)
  expect([tracker.heldCount(), tracker.hasChildRuns()]).toEqual([0, true])
  // The idle report at 50 restarted the silence. At 149 it has lasted 99 ms, one short of the
  // limit; at 150 it reaches 100 and the run is removed.
  expect(tracker.reapSilentChildRuns(149)).toEqual([])
  expect(tracker.reapSilentChildRuns(150)).toMatchObject([{ conversationId: 'c' }])
  expect(tracker.hasChildRuns()).toBe(false)
  // The three calls are for the child becoming busy, resting and being removed. The reap that
  // found nothing adds none.
  expect(onChange).toHaveBeenCalledTimes(3)
})

// Restores the clock even if the test that fakes it fails halfway.
afterEach(() => vi.useRealTimers())

test("a host's own turns are followed once it has reported after a prompt", () => {
  vi.useFakeTimers()
  const host = new HostTurnHold()
  expect([host.noteBusy(true, 1), host.holds()]).toEqual([false, false])
  host.noteDispatch()
  expect(host.noteBusy(false, 2)).toBe(false)
  host.noteHeldWorkEndedInTurn()
  expect([host.holdThroughTurnEnd(3), host.busySince(), host.noteIdle(), host.noteIdle()]).toEqual([
    true,
    3,
    true,
    false,
  ])
  // A second busy report doesn't move the start: `busySince` stays at 5, not 6.
  expect([host.holdThroughTurnEnd(4), host.noteBusy(true, 5), host.noteBusy(true, 6), host.busySince()]).toEqual([
    false,
    true,
    true,
    5,
  ])
  host.release()

  const onExpired = vi.fn<() => void>()
  expect([host.arm(onExpired), host.holds()]).toEqual([true, true])
  // Runs whatever timers are pending, so the test shows that the hold expires once, but not after
  // how long.
  vi.runAllTimers()
  expect([onExpired.mock.calls.length, host.holds()]).toEqual([1, false])
  host.stopFollowing()
  expect([host.arm(onExpired), host.noteBusy(true, 7)]).toEqual([false, false])
})
