/*
 * Tests the parts that look after windows of other machines: connect progress, splashes, failed
 * page loads and the logging of drains and recoveries. Test windows and recording functions stand
 * in for the desktop, so the checks compare what was sent, loaded or logged. The page load test
 * also runs on fake timers, which lets retries pass without waiting.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { AppWindows } from '../app-windows.ts'
import { createShellState } from '../shell-state.ts'
import { createTestWindow } from '../testing/test-window.ts'
import type { WindowRecord } from '../window-record.ts'
import { createWindowTracker } from '../window-tracker.ts'
import { createConnectProgress } from './connect-progress.ts'
import { createFailedLoads } from './failed-loads.ts'
import { drainBeforeRestart, logRecoveryDiagnostic, type DrainAnswer } from './recovery-log.ts'
import { createSplashWindows, type SplashWindowsOptions } from './splash-windows.ts'

test('progress and restore attempts end only for their own connection', () => {
  const window = createTestWindow()
  const progress = createConnectProgress<string>(() => [window])
  // No window has the id -1, so its progress is neither sent nor stored.
  progress.sinkEach(() => [window.id, -1], { configId: 'c1' })('dialling')
  // Names another connection and must leave the progress alone. The next `clear` names the right
  // one, and the page is told with a null.
  progress.clear(window.id, 'c2')
  expect([progress.get(window.id)?.progress, progress.get(-1)]).toEqual(['dialling', undefined])
  progress.clear(window.id, 'c1')
  expect(window.page.sent.map(([, sent]) => sent)).toEqual([
    { windowId: window.id, configId: 'c1', progress: 'dialling' },
    { windowId: window.id, progress: null },
  ])

  const attempt = new AbortController()
  progress.registerRestoreAttempt(attempt, 'c1')
  // The entries are evaluated in order: `c2` matches no attempt, the call without an id then
  // aborts the one of `c1`, and the signal is read last.
  expect([progress.cancelRestoreAttempts('c2'), progress.cancelRestoreAttempts(), attempt.signal.aborted]).toEqual([
    false,
    true,
    true,
  ])
})

test('a splash ends once: converted, closed, cancelled, or landed with the error', () => {
  const waiting = new Set<number>()
  // Answers the same window, as if the recovery screen had opened in place.
  const replaceWithRecovery = vi.fn<SplashWindowsOptions['replaceWithRecovery']>((window) => window)
  const splashes = createSplashWindows({
    records: {
      wait: (id) => void waiting.add(id),
      leave: (id) => void waiting.delete(id),
      followingWindow: () => undefined,
    },
    openSplash: () => createTestWindow(),
    replaceWithRecovery,
  })
  const open = () => splashes.open({ route: '#/here' } as WindowRecord, { id: 'c1', name: 'Office' })
  // One splash for each way to end. After the first three have gone, just `failed` is left for
  // `landAll`.
  const [converted, closed, cancelled, failed] = [open(), open(), open(), open()]
  splashes.converted(converted.id)
  closed.destroy()
  expect([splashes.cancel(cancelled.id), splashes.cancel(converted.id), splashes.splashIds('c1')]).toEqual([
    true,
    false,
    [failed.id],
  ])
  // Lands `failed` alone, so there are two replacements in all: the cancelled splash without an
  // error, and this one with cause, detail and name.
  splashes.landAll('refused')
  const place = { configId: 'c1', postConnectRoute: '#/here' }
  expect(replaceWithRecovery.mock.calls.map(([, , recovery]) => recovery)).toEqual([
    place,
    { ...place, cause: 'launch', detail: 'refused', name: 'Office' },
  ])
  // A converted splash stays in the connection's books, because its window now belongs to that
  // connection. The other three have left them.
  expect([...waiting]).toEqual([converted.id])
})

test.each([
  {
    name: "a server's page that failed is tried again",
    recovers: false,
    fails: [],
    loaded: ['http://far:1/?token=t#/'],
  },
  { name: 'not once its window has a recovery screen', recovers: true, fails: [], loaded: [] },
  {
    name: 'but the recovery screen itself is',
    recovers: true,
    fails: ['http://orvane.localhost/index.html'],
    loaded: ['http://orvane.localhost/index.html'],
  },
])('$name', ({ recovers, fails, loaded }) => {
  // Has to come before the failures, so that the timers they start are fake ones.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const loads: string[] = []
  const window = createTestWindow({ page: { loadUrl: async (url) => void loads.push(url) } })
  const tracker = createWindowTracker()
  tracker.track(window)
  // Switched after the first failure, when a retry has already been planned. That retry must then
  // notice by itself that another flow has the window.
  let isRecovering = false
  const { logger } = createRecordingLogger()
  // The empty `windows` would throw if a recovery screen were loaded; these cases stop at the
  // retries.
  const failedLoads = createFailedLoads(
    { state: createShellState(), logger, tracker, windows: {} as AppWindows },
    {
      getBinding: () => ({
        kind: 'remote',
        baseUrl: 'http://far:1',
        token: 't',
        config: { id: 'c1', name: 'Far', type: 'loopback' },
      }),
      isRecovering: () => isRecovering,
      isReconnecting: () => false,
      isUpdating: () => false,
      reconnectIfDegraded: async () => {},
      onBlockedDisconnectedNavigation() {},
    },
  )
  failedLoads.watch({ window, kind: 'main', connection: { kind: 'remote', configId: 'c1' }, route: '#/' })
  const fail = (url: string) =>
    window.page.events.emit('loadFailed', { url, errorCode: 'ConnectionRefused', isMainFrame: true })
  fail('http://far:1/')
  // From here a planned retry of the server's page is dropped, while one of a local page still
  // runs.
  isRecovering = recovers
  fails.forEach(fail)
  vi.runAllTimers()
  expect(loads).toEqual(loaded)
})

// The same `failed` kind is logged as information when the signal was aborted, and as a warning
// otherwise.
test.each<[DrainAnswer, boolean, string]>([
  [{ kind: 'drained', result: { waitedMs: 3 } }, false, 'info restart drain settled'],
  [{ kind: 'unsupported' }, false, 'info restart drain unsupported by this server; replacing without it'],
  [{ kind: 'failed', reason: 'aborted' }, true, 'info restart drain cancelled with its connect'],
  [{ kind: 'failed', reason: 'HTTP 500' }, false, 'warn restart drain failed; replacing anyway'],
])('the drain answer %j', async (answer, isAborted, expected) => {
  const { logger, lines } = createRecordingLogger()
  // The signal is aborted before the drain starts, yet the answer still comes from the function
  // below, so only the logging depends on it.
  const signal = isAborted ? AbortSignal.abort() : new AbortController().signal
  await drainBeforeRestart({ baseUrl: '', token: '', config: { id: 'c1' } }, signal, logger, async () => answer)
  expect(lines.map(({ level, message }) => `${level} ${message}`)).toEqual([expected])
})

test('outcomes of a recovery are logged by how bad they are', () => {
  const { logger, lines } = createRecordingLogger()
  // A numeric code, to show that it reaches the log as the text `-2`.
  const error = Object.assign(new Error(), { code: -2 })
  for (const outcome of ['recovered', 'readiness-timeout', 'exhausted'])
    logRecoveryDiagnostic({ windowId: 1, stage: 'load', outcome, error }, logger)
  expect(lines).toMatchObject([{ level: 'info' }, { level: 'warn' }, { level: 'error', fields: { errorCode: '-2' } }])
})
