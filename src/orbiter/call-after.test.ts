import { expect, onTestFinished, test, vi } from 'vitest'
import { callAfter } from './call-after.ts'

test('a night that the machine sleeps through does not count', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const hourMs = 3_600_000
  const end = vi.fn<() => void>()
  callAfter(4 * hourMs, end)
  // After a sleep the timer that was running is due at once, however long it had left.
  vi.advanceTimersToNextTimer()
  expect(end).not.toHaveBeenCalled()
  vi.advanceTimersByTime(4 * hourMs)
  expect(end).toHaveBeenCalledOnce()
})
