/*
 * Drives the machine from `createHeldChanges` against an in-memory back end under fake timers, so
 * that undo windows and renewals pass without waiting. Each test starts removals, moves the clock
 * or feeds lists through `follow`, and then looks at the log of requests, where order counts as
 * much as content.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { BindingState } from '#common/tasks/task-resources.ts'
import { createHeldChanges, undoWindowMs, type ResourceStateCalls } from './held-changes.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A back end that keeps the states of two files, and what it was asked. */
function prepare() {
  const states = new Map<string, BindingState | 'gone'>([
    ['a', 'live'],
    ['b', 'live'],
  ])
  // One entry per request, with the ids as they were asked for, so an unknown id shows up here
  // even though it is skipped.
  const asked: string[] = []
  const calls: ResourceStateCalls = {
    async setState(ids, state) {
      asked.push(`${state} ${ids.join()}`)
      const applied = ids.filter((id) => states.has(id))
      for (const id of applied) states.set(id, state === 'removed' ? 'gone' : state)
      return { applied, skipped: ids.filter((id) => !states.has(id)).map((id) => ({ id, reason: 'not-found' })) }
    },
    async renew(ids) {
      asked.push(`renew ${ids.join()}`)
    },
    async finalize(ids) {
      asked.push(`finalize ${ids.join()}`)
    },
  }
  const list = () =>
    [...states].flatMap(([id, bindingState]) => (bindingState === 'gone' ? [] : [{ id, bindingState }]))
  return { machine: createHeldChanges(calls), asked, list, states, calls }
}

test('a removal is carried out once its time is over, and what is undone before comes back', async () => {
  const { machine, asked } = prepare()
  expect(await machine.start(['a', 'nowhere'], 'removed')).toMatchObject({ applied: ['a'] })
  await machine.start(['b'], 'removed')
  expect([...machine.read().countdowns.keys()]).toEqual(['a', 'b'])
  expect(machine.read().notice).toMatchObject({ ids: ['b'], state: 'removed' })

  // One millisecond before the end both changes are still open. `undo` takes the one of the
  // notice, `b`, so the last millisecond finalizes `a` alone.
  vi.advanceTimersByTime(undoWindowMs - 1)
  await machine.undo()
  await vi.advanceTimersByTimeAsync(1)
  expect(asked).toEqual(['removing a,nowhere', 'removing b', 'live b', 'finalize a'])
  expect(machine.read().countdowns.size).toBe(0)
})

test('while somebody looks at the notice, time stands still and the back end is kept waiting', async () => {
  const { machine, asked } = prepare()
  await machine.start(['a'], 'removed')
  vi.advanceTimersByTime(undoWindowMs / 2)
  machine.pause()
  // Renewals tick every 30 seconds from the start of the removal, so the stretch from 4 s to 64 s
  // holds two of them.
  vi.advanceTimersByTime(60_000)
  expect(asked).toEqual(['removing a', 'renew a', 'renew a'])
  expect(machine.read().countdowns.get('a')).toMatchObject({ held: true })
  machine.resume()
  // Resuming moves `armedAt` on by the 60 paused seconds, so the 4 seconds that were left before
  // the pause still have to pass.
  await vi.advanceTimersByTimeAsync(undoWindowMs / 2 - 1)
  expect(asked).not.toContain('finalize a')
  await vi.advanceTimersByTimeAsync(1)
  expect(asked.at(-1)).toBe('finalize a')
})

test('what was restored elsewhere is not removed after all, and an old list changes nothing', async () => {
  const { machine, asked, list, states } = prepare()
  const before = list()
  await machine.start(['a', 'b'], 'removed')
  // Both are live in this list, but neither has been seen as changed yet, so nothing is dropped.
  // The next list shows them as `removing`, and only after that does a live `a` count as restored.
  machine.follow(before)
  expect(machine.read().countdowns.size).toBe(2)
  machine.follow(list())
  states.set('a', 'live')
  machine.follow(list())
  await machine.flush()
  expect(asked.at(-1)).toBe('finalize b')
})

test('an undo that fails leaves the resource to be had back', async () => {
  const { machine, asked, calls } = prepare()
  await machine.start(['a'], 'removed')
  // The failed undo puts the change back with a whole new window, which is why a second `undo`
  // still finds it.
  machine.connect({ ...calls, setState: () => Promise.reject(new Error('No connection')) })
  await expect(machine.undo()).rejects.toThrow('No connection')
  machine.connect(calls)
  await machine.undo()
  await vi.advanceTimersByTimeAsync(undoWindowMs)
  expect(asked).toEqual(['removing a', 'live a'])
})
