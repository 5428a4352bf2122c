/*
 * Drives one tracker with fake timers to check that nearness flips at once while hiding and coming
 * back wait for a timer, and that pinning rules out hiding.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { PreviewNearnessTracker } from './preview-nearness.ts'

test('a column that stays out of sight is hidden after a while, unless it is pinned, and is there again likewise', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const tracker = new PreviewNearnessTracker()
  const changed = vi.fn<() => void>()
  tracker.subscribe('a', changed)
  const read = () => [tracker.isNear('a'), tracker.isHidden('a', false), tracker.isHidden('a', true)]
  expect(read()).toEqual([true, false, false])
  tracker.report('a', false)
  tracker.report('b', false)
  expect(read()).toEqual([false, false, false])
  await vi.runAllTimersAsync()
  expect(read()).toEqual([false, true, false])
  // Scrolled past.
  tracker.report('a', true)
  tracker.report('a', false)
  await vi.runAllTimersAsync()
  expect(read()).toEqual([false, true, false])
  tracker.report('a', true)
  await vi.runAllTimersAsync()
  expect(read()).toEqual([true, false, false])
  // Four of the calls are nearness flips of 'a' (away, back, away, back), and two are its presence
  // going off and on again. What is reported for 'b' doesn't count.
  expect(changed).toHaveBeenCalledTimes(6)
})
