/*
 * Runs the timers of `DwellPresence` by hand, so that short and lasting changes can be told apart
 * without waiting.
 */
import { expect, test, vi } from 'vitest'
import { DwellPresence } from './dwell-presence.ts'

test('what comes or goes only for a moment is not told', () => {
  // Planned calls are kept by their delay: 1 is the wait before something counts as present, 2 the
  // wait before it counts as gone.
  const planned = new Map<number, () => void>()
  const onChange = vi.fn<(held: boolean) => void>()
  const presence = new DwellPresence({
    onChange,
    dwellMs: 1,
    hideDelayMs: 2,
    schedule(run, delayMs) {
      planned.set(delayMs, run)
      return () => planned.delete(delayMs)
    },
  })
  const pass = (delayMs: number) => {
    const run = planned.get(delayMs)
    planned.delete(delayMs)
    run?.()
  }
  presence.report(true)
  presence.report(false)
  pass(1)
  expect(onChange).not.toHaveBeenCalled()
  presence.report(true)
  pass(1)
  presence.report(false)
  presence.report(true)
  // Nothing is left to run here, since the return took the planned hiding back.
  pass(2)
  expect(presence.value).toBe(true)
  presence.report(false)
  pass(2)
  expect(onChange.mock.calls).toEqual([[true], [false]])
})
