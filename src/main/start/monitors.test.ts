/*
 * Checks the monitors of the running program: event loop delay, marks of the start, and
 * performance lines from a page's console. Fake timers stand in for the clock, so intervals of
 * many seconds pass at once. Each test reads its result from the lines that a recording logger has
 * collected.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createTestWindow } from '../windows/testing/test-window.ts'
import { watchEventLoopDelay, watchStartupEventLoop } from './event-loop-watch.ts'
import { bridgeRendererPerfConsole } from './page-diagnostics.ts'
import { startupMarks } from './start-marks.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Like the runtime's, it counts its resolution into every sample. */
function createHistogram(resolutionMs: number) {
  // Values are in nanoseconds. With a resolution of 20, `stall(120)` sets 140e6, and the watch
  // must take the 20 off again to log 120.
  const stall = (ms: number) => void (histogram.max = (resolutionMs + ms) * 1e6)
  const histogram = {
    max: 0,
    count: 5,
    enable: () => true,
    disable: () => true,
    reset: () => stall(0),
    // Just the resolution, which has to come out as a delay of 0 in the log.
    percentile: () => resolutionMs * 1e6,
  }
  return { histogram, stall }
}

test('each interval is logged, a stalled one as a warning', () => {
  const { logger, lines } = createRecordingLogger()
  const { histogram, stall } = createHistogram(20)
  watchEventLoopDelay({ logger, role: 'main', createHistogram: () => histogram })
  // The first interval stalls for 120 ms and goes over the budget, the second for 40 ms and stays
  // within it.
  for (const ms of [120, 40]) {
    stall(ms)
    vi.advanceTimersByTime(10_000)
  }
  expect(lines).toMatchObject([
    { level: 'warn', fields: { windowMs: 10_000, maxMs: 120, maxOverBudget: true, p99Ms: 0, p99OverBudget: false } },
    { level: 'info', fields: { maxMs: 40, maxOverBudget: false } },
  ])
})

test('the watch of the start ends by itself', () => {
  const { logger, lines } = createRecordingLogger()
  const { histogram, stall } = createHistogram(10)
  watchStartupEventLoop(logger, histogram)
  // Both rounds stall and let 32 seconds pass, yet one line is expected, with 2000 ms elapsed: the
  // stall of the second round must go unreported.
  for (let times = 0; times < 2; times++) {
    stall(80)
    vi.advanceTimersByTime(32_000)
  }
  expect(lines).toMatchObject([
    { message: 'main event loop delay during startup', fields: { elapsedMs: 2000, maxMs: 80 } },
  ])
})

test('marks wait for the first flush, and later ones do not', () => {
  const { logger, lines } = createRecordingLogger()
  const marks = startupMarks(() => true)
  marks.bindLogger(logger)
  marks.mark('early')
  // Binding a logger writes nothing by itself; the mark stays in the queue until `flush` is
  // called.
  expect(lines).toEqual([])
  marks.flush(logger)
  marks.mark('late', { windowId: 1 })
  expect(lines.map(({ fields }) => fields)).toMatchObject([{ name: 'early' }, { name: 'late', windowId: 1 }])
})

test('only prefixed console lines of a page reach the log, without its token', () => {
  const { logger, lines } = createRecordingLogger()
  const window = createTestWindow()
  bridgeRendererPerfConsole(window, logger)
  // The first text lacks the prefix and is dropped. The second names an event, which becomes the
  // message. The third can't be parsed, so its trimmed text is kept as `raw` under the default
  // message.
  for (const text of ['other', '[orvane-perf] {"event":"long task","ms":7}', '[orvane-perf]  no JSON '])
    window.page.events.emit('console', { text, level: 'warning', line: 3, sourceId: 'http://far/?token=secret' })
  expect(lines).toMatchObject([
    { level: 'warn', message: 'long task', fields: { ms: 7, line: 3, sourceId: 'http://far/' } },
    { message: 'renderer perf', fields: { raw: 'no JSON' } },
  ])
})
