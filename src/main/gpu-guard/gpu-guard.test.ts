/*
 * Exercises the GPU guard from the claim of a route to the verdict on it, mostly against real
 * files in temporary folders. A second process supplies a pid that is alive, and fakes stand in
 * for the GPU, the windows and the app. The tests follow a launch in order: claiming by an earlier
 * record, checking the compositing mode, judging the first window, and noticing a browser that
 * hangs. The last one runs the whole guard on Linux.
 */
import { spawn } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { createTestLogger } from '#platform/chromium/testing/test-shell.ts'
import type { Gpu } from '#platform/services.ts'
import type { ShellWindow } from '#platform/window.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createTestWindow, type TestWindow } from '../windows/testing/test-window.ts'
import { judgeFirstPaint } from './first-paint.ts'
import { runGpuLaunchGuard } from './gpu-launch-guard.ts'
import { checkGpuMode, type GpuOutcome } from './gpu-mode.ts'
import { claimGpuRoute, writeGpuVerdict, type GpuRecord } from './gpu-verdict.ts'
import { startGpuWatchdog } from './watchdog.ts'

/**
 * Stays alive for the whole run, so its pid can stand for another launch that is still trying. It
 * would never end by itself, hence the kill afterwards.
 */
const other = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
afterAll(() => void other.kill('SIGKILL'))

/**
 * This is 4194309, above the highest pid Linux hands out (4194304), so no running process can have
 * it there.
 */
const deadPid = 2 ** 22 + 5
const runtime = '1.0'

/**
 * Writes the given record under the `vulkan` route, or no file at all when there is none. `read`
 * gives the routes as they are on disk at that moment, or null without a file.
 */
function createVerdict(record?: unknown) {
  const folder = temporaryFolder()
  const verdict = { file: join(folder.path, 'verdict.json'), route: 'vulkan' }
  if (record) writeFileSync(verdict.file, JSON.stringify({ routes: { vulkan: record } }))
  const read = () =>
    existsSync(verdict.file)
      ? (JSON.parse(readFileSync(verdict.file, 'utf8')) as { routes: Record<string, GpuRecord> }).routes
      : null
  return { folder, verdict, read }
}

/**
 * What a claim answers when nothing speaks for or against the route; rows below override single
 * fields.
 */
const claimed = { status: 'claimed', verified: false, discardedHang: false }
const pending = { state: 'pending', runtime, pid: deadPid }

// Each row gives the record found, the answer to the claim and part of the record left behind.
// Only a launch that died while opening adds a strike: without `opening` a count of 1 stays 1,
// with it a missing count becomes 1, and a count of 1 turns the route off. Failures count only for
// the same version.
test.each([
  ['nothing is known', undefined, claimed, { state: 'pending', strikes: 0, pid: process.pid }],
  ['it worked', { state: 'on', runtime }, { ...claimed, verified: true }, { state: 'on' }],
  [
    'it never painted',
    { state: 'off', runtime, reason: 'no-paint' },
    { status: 'off', reason: 'no-paint', discovered: false },
    { state: 'off' },
  ],
  ['another version failed', { state: 'off', runtime: '0.9', reason: 'hung' }, claimed, { state: 'pending' }],
  ['the record names no version', { state: 'off', reason: 'hung' }, claimed, { state: 'pending' }],
  ['the last launch ended unjudged', { ...pending, strikes: 1 }, claimed, { strikes: 1 }],
  ['the last launch died opening', { ...pending, opening: true }, { ...claimed, discardedHang: true }, { strikes: 1 }],
  [
    'launches keep dying',
    { ...pending, opening: true, strikes: 1 },
    { status: 'off', reason: 'hung', discovered: true },
    { state: 'off', reason: 'hung' },
  ],
  ['another launch is trying', { ...pending, pid: other.pid }, { status: 'starting-elsewhere' }, { pid: other.pid }],
  [
    'another program has the pid of that launch',
    { ...pending, pid: other.pid, identity: { bootId: 'b', startTicks: '1' } },
    claimed,
    { pid: process.pid },
  ],
])('when %s, a launch decides by it', (_name, record, expected, written) => {
  const { folder, verdict, read } = createVerdict(record)
  using _ = folder
  expect(claimGpuRoute(verdict, runtime)).toEqual(expected)
  // `toMatchObject` compares just the named fields, so rows can leave out the rest of the record.
  expect(read()).toMatchObject({ vulkan: written })
})

test('records leave no trace once nothing is known, and a profile that cannot be written none at all', () => {
  const { folder, verdict, read } = createVerdict({ state: 'on', runtime })
  using _ = folder
  expect(writeGpuVerdict({ ...verdict, route: 'other' }, { state: 'on', runtime })).toBe(true)
  // Without a record the call removes the route's entry and keeps those of other routes.
  writeGpuVerdict(verdict)
  expect(Object.keys(read()!)).toEqual(['other'])
  writeGpuVerdict({ ...verdict, route: 'other' })
  // After the last entry goes, the verdict file itself must be gone. Names with `lock` in them are
  // left out of the check.
  expect(readdirSync(folder.path).filter((name) => !name.includes('lock'))).toEqual([])
  writeFileSync(verdict.file, '')
  // The path runs through a plain file instead of a folder, so nothing can be written there
  // whatever rights the test has.
  expect(claimGpuRoute({ ...verdict, file: join(verdict.file, 'no-folder') }, runtime)).toEqual({
    status: 'unrecorded',
  })
})

/** A GPU process that comes up in one mode after the other. */
function createGpu(modes: [vulkan: string, compositing: string][]) {
  // `at` is the index of the current mode. Each kill moves it on by one and reports again, as a
  // restarted process would.
  let listener = () => {}
  let at = 0
  const gpu: Gpu = {
    // There must be one more mode than there are kills, or the index runs past the list: the row
    // with two kills lists three modes.
    status: async () => ({ vulkan: modes[at]![0], gpu_compositing: modes[at]![1] }),
    processes: async () => [{ pid: at, type: 'GPU' }],
    // Keeps the listener for later kills, and calls it once by itself in a microtask, after
    // `onInfo` has returned. The function it returns puts a listener back that does nothing.
    onInfo: (hear) => ((listener = hear), queueMicrotask(hear), () => (listener = () => {})),
  }
  const kill = vi.fn<(pid: number) => void>(() => {
    at++
    listener()
  })
  return { gpu, kill }
}

const bad: [string, string] = ['enabled_on', 'disabled_software']

// The last number is how many kills are expected. A process without Vulkan counts as fine even
// though it composes in software, so it is not restarted; one with Vulkan that does not compose
// gets two more starts.
test.each<[string, [string, string][], GpuOutcome, number]>([
  ['composes at once', [['enabled_on', 'enabled']], 'ok', 0],
  ['came up without Vulkan', [['disabled_off', 'disabled_software']], 'ok', 0],
  ['composes after one more start', [bad, ['enabled_on', 'enabled']], 'fell-back', 1],
  ['never composes', [bad, bad, bad], 'gave-up', 2],
])('a GPU process that %s', async (_name, modes, outcome, kills) => {
  const { gpu, kill } = createGpu(modes)
  expect(await checkGpuMode(gpu, kill)).toBe(outcome)
  expect(kill).toHaveBeenCalledTimes(kills)
})

test('a GPU process that says nothing is not waited for', async () => {
  const { gpu, kill } = createGpu([bad])
  // `onInfo` never calls back here, so only the time limit can end the check.
  expect(await checkGpuMode({ ...gpu, onInfo: () => () => {} }, kill, 10)).toBe('timed-out')
})

const painted = async () => ({ empty: false, png: Buffer.from('') })
const blank = async () => ({ empty: true, png: Buffer.from('') })

// `outcome` defaults to `ok` in the test body, and rows without `quits` expect neither a relaunch
// nor a quit.
test.each<{
  name: string
  capture: TestWindow['page']['capture']
  outcome?: GpuOutcome
  expected: object
  quits?: true
}>([
  { name: 'that paints speaks for the route', capture: painted, expected: { state: 'on' } },
  {
    name: 'that paints without its hardware speaks against it',
    capture: painted,
    outcome: 'gave-up',
    expected: { state: 'off', reason: 'software' },
  },
  { name: 'that stays empty ends it', capture: blank, expected: { state: 'off', reason: 'no-paint' }, quits: true },
  {
    name: 'that does not answer ends it',
    // Never settles, so only the deadline of the probe can decide.
    capture: () => new Promise(() => {}),
    expected: { state: 'off', reason: 'no-paint' },
    quits: true,
  },
])('a first window $name', async ({ capture, outcome = 'ok', expected, quits }) => {
  const { folder, verdict, read } = createVerdict()
  using _ = folder
  // Leaves a pending record with the pid of this process, which `judgeFirstPaint` then marks as
  // opening.
  claimGpuRoute(verdict, runtime)
  let created: (window: ShellWindow) => void = () => {}
  const app = { relaunch: vi.fn<() => void>(), quit: vi.fn<() => void>() }
  const relaunch = { path: 'orvane', args: [] }
  const stop = judgeFirstPaint({
    app,
    gpu: createGpu([bad]).gpu,
    // Hands the window listener out to the test, so that it decides when windows appear.
    onWindowCreated: (hear) => ((created = hear), () => {}),
    verdict,
    version: runtime,
    outcome: Promise.resolve(outcome),
    relaunch,
    log: createTestLogger(),
    probe: { deadlineMs: 50, pauseMs: 5 },
  })
  expect(read()).toMatchObject({ vulkan: { state: 'pending', opening: true } })
  // Were this window judged, its failing capture would count as blank and turn the route off,
  // which the rows that paint would notice.
  const hidden = createTestWindow({ visible: false, page: { capture: () => Promise.reject(new Error('hidden')) } })
  const shown = createTestWindow({ page: { capture } })
  // All windows are created before any of them loads, because the judge starts listening for
  // `loaded` only when it takes a window.
  for (const window of [hidden, shown]) created(window)
  for (const window of [hidden, shown]) window.page.events.emit('loaded')
  await vi.waitFor(() => expect(read()).toMatchObject({ vulkan: expected }))
  expect(app.relaunch.mock.calls).toEqual(quits ? [[relaunch]] : [])
  expect(app.quit).toHaveBeenCalledTimes(quits ? 1 : 0)
  stop()
})

test('a launch whose browser hangs is recorded by another thread', async () => {
  const { folder, verdict, read } = createVerdict()
  using _ = folder
  const hungRecord: GpuRecord = { state: 'off', runtime, reason: 'hung' }
  const onError = vi.fn<(err: unknown) => void>()
  const options = { verdict, hungRecord, onError, stallMs: 1_500 }
  const answeredAt: number[] = []
  const disarm = startGpuWatchdog({ ...options, askBrowser: async () => void answeredAt.push(performance.now()) })
  await vi.waitUntil(() => answeredAt.at(-1)! - answeredAt[0]! > options.stallMs)
  // The browser has answered throughout, so nothing may have been written yet.
  expect(read()).toBeNull()
  disarm?.()
  // Now the question is never answered, while everything else stays the same, so the record can
  // only come from the missing answer. The wait of ten seconds leaves ample room beyond the stall
  // time of 1.5 seconds.
  startGpuWatchdog({ ...options, askBrowser: () => new Promise(() => {}) })
  await vi.waitFor(() => expect(read()).toEqual({ vulkan: hungRecord }), 10_000)
  expect(onError).not.toHaveBeenCalled()
})

test.skipIf(process.platform !== 'linux')(
  'only a launch that wants the route claims it, and one that ends well clears its name',
  () => {
    using folder = temporaryFolder()
    const switches: string[] = []
    const beforeQuit: ((event: { defaultPrevented: boolean }) => void)[] = []
    // Starts the guard with a fake app in which each switch has the given value. Switches and quit
    // listeners gather in the arrays above, across both starts.
    const start = (webgpu: string) =>
      runGpuLaunchGuard({
        app: {
          runtimeVersion: runtime,
          switchValue: () => webgpu,
          appendSwitch: (name: string) => switches.push(name),
          onBeforeQuit: (listener: never) => beforeQuit.push(listener),
        } as never,
        gpu: createGpu([['enabled_on', 'enabled']]).gpu,
        onWindowCreated: () => () => {},
        userDataDir: folder.path,
        hiddenDriver: true,
      })
    start('')
    expect([switches, readdirSync(folder.path)]).toEqual([[], []])
    const guard = start('on')
    guard.reportAndJudge({ log: createTestLogger(), outcome: guard.settled })
    const record = () => JSON.parse(readFileSync(join(folder.path, 'gpu-verdict.json'), 'utf8')) as unknown
    // The exact list also shows that the first start added no switch.
    expect(switches).toEqual(['enable-features', 'enable-unsafe-webgpu'])
    // Nobody looks at its windows, so nobody judges them.
    expect(JSON.stringify(record())).not.toContain('opening')
    // Plays a quit that nobody prevented, on the listener added last. The record stays pending
    // because no window was judged, and its strikes remain at 0.
    beforeQuit.at(-1)!({ defaultPrevented: false })
    expect(record()).toMatchObject({ routes: { vulkan: { state: 'pending', strikes: 0 } } })
  },
)
