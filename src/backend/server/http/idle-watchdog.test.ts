/*
 * Drives the idle watchdog through hours of simulated time. Fake timers move the ticks and
 * Date.now() together, and each test changes the shared state object between steps, which the
 * watchdog's getters read anew.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createIdleWatchdog } from './idle-watchdog.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const minuteMs = 60_000

function watch() {
  const state = { clients: 0, agents: false, terminals: false, remote: false, enabled: true }
  const { logger, lines } = createRecordingLogger()
  const shutdown = vi.fn<(...args: unknown[]) => void>()
  createIdleWatchdog({
    getClientCount: () => state.clients,
    hasActiveAgents: () => state.agents,
    hasBusyTerminals: async () => state.terminals,
    hasRemoteAccess: () => state.remote,
    getSettings: () => ({ enabled: state.enabled, timeoutMinutes: 10, maxActiveHours: 2 }),
    shutdown,
    logger,
  })
  return { state, shutdown, lines, pass: (minutes: number) => vi.advanceTimersByTimeAsync(minutes * minuteMs) }
}

// The first tick after a change starts the count, 15 seconds in, so nine minutes count as 8:45.
// The minute of remote access resets it, hence 9 + 1 + 9 minutes stay below the threshold of 10.
test('a server that nobody uses stops once, counting from when the last client left', async () => {
  const { state, shutdown, lines, pass } = watch()
  state.clients = 1
  await pass(60)
  state.clients = 0
  await pass(9)
  state.remote = true
  await pass(1)
  state.remote = false
  await pass(9)
  expect(shutdown).not.toHaveBeenCalled()
  await pass(60)
  expect(shutdown).toHaveBeenCalledTimes(1)
  expect(lines).toMatchObject([{ message: 'idle threshold reached, shutting down', fields: { timeoutMinutes: 10 } }])
})

// Busy terminals hold off the idle stop, so only the two-hour maximum applies, reached at 120:15.
// The watch is marked over before shutdown runs, so the rejection is logged and later ticks do
// nothing.
test('work keeps it running, but not for ever, and a shutdown that fails is not tried again', async () => {
  const { state, shutdown, lines, pass } = watch()
  shutdown.mockRejectedValue(new Error('stuck'))
  state.terminals = true
  await pass(119)
  expect(shutdown).not.toHaveBeenCalled()
  await pass(300)
  expect(shutdown).toHaveBeenCalledTimes(1)
  expect(lines.map(({ message }) => message)).toEqual(['active maximum reached, shutting down', 'idle shutdown failed'])
})
