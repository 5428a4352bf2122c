/*
 * Drives the timer through fake time with a clean-up that lasts four intervals and ends in an
 * error, and with an error handler that throws as well.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createMaintenanceTimer } from './maintenance-timer.ts'

test('maintenance runs again and again, never twice at once, and survives its failures', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let running = 0
  let runs = 0
  const collectGarbage = async () => {
    expect((running += 1)).toBe(1)
    runs += 1
    await new Promise((resolve) => setTimeout(resolve, 8))
    running -= 1
    throw new Error('disk gone')
  }
  const onError = () => {
    throw new Error('and nobody to tell')
  }
  const timer = createMaintenanceTimer({ intervalMs: 2, collectGarbage, onError })
  expect(runs).toBe(0)
  timer.startAfterRecovery()
  timer.startAfterRecovery()
  // The 60 ms hold 30 ticks; those that fall into a running clean-up of 8 ms are skipped, not
  // queued.
  await vi.advanceTimersByTimeAsync(60)
  timer.dispose()
  const before = runs
  expect(before).toBeGreaterThan(1)
  // Disposal is final: ten more intervals leave the count as it was.
  timer.startAfterRecovery()
  await vi.advanceTimersByTimeAsync(20)
  expect(runs).toBe(before)
  expect(() => createMaintenanceTimer({ intervalMs: 1.5, collectGarbage, onError })).toThrow('positive safe integer')
})
