/*
 * Times the global key until the launcher paints, against an empty app window opened in a browser
 * that already runs. It furnishes a profile, starts the program on it, starts a second browser on
 * a bare profile, and connects to both over their debugging ports. Each round measures one after
 * the other, and the medians are compared. Key presses and window requests are stamped with the
 * wall clock, and paints are converted to it.
 */
import { execFileSync, spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Browser, type Page } from 'playwright-core'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { furnishProfile } from '#test/kit/lived-in/profile.ts'
import { startProgram, waitUntil } from '#test/kit/processes.ts'
import type { BenchRow } from './bench.ts'
import { emptyPage, median, writeWatchedBrowser } from './watched-browser.ts'

const root = fileURLToPath(new URL('../../', import.meta.url))
const rounds = 9
const startMs = 120_000

/** Measures the time from the global key to the launcher's form, in a lived-in profile whose window is open. */
export default async function launcher(): Promise<BenchRow[]> {
  const closeScreen = await openTestScreen()
  using temporary = temporaryFolder()
  const folder = temporary.path
  const watchedBrowser = writeWatchedBrowser(folder)

  const back = openScratchBackend(folder, createRecordingLogger().logger)
  // The back end that furnishes the profile is shut down even if furnishing fails, and before the
  // program starts on the same data.
  using _profile = await furnishProfile(back).finally(() => back.shutdown({ endSessions: true }))
  await using orvane = await startProgram({
    command: 'npm',
    args: ['start', '--', `--user-data-dir=${join(folder, 'data')}`],
    cwd: root,
    env: { ORVANE_BROWSER: watchedBrowser },
  })
  const bare = join(folder, 'bare')
  // Chromium refuses to start its sandbox as root. On Windows getuid does not exist, and the
  // optional call then leaves the list empty.
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  /** Opens a window as Orvane does: the browser hands the command over to the one that runs. */
  const openEmptyWindow = () =>
    spawn(watchedBrowser, [`--user-data-dir=${bare}`, '--no-first-run', ...sandbox, `--app=${emptyPage}`])
  // No browser uses the bare profile yet, so this first call becomes the running browser. The
  // calls made later from the rounds hand their window over to it.
  const yardstick = openEmptyWindow()
  const [ours, theirs] = [await connect(join(folder, 'data/browser')), await connect(bare)]

  const times = { ours: [] as number[], yardstick: [] as number[] }
  try {
    await ours.contexts()[0]!.pages()[0]!.waitForSelector('[data-slot="top-bar"]')
    // Ten rounds run and nine count, so the median is a single middle value.
    for (let round = 0; round <= rounds; round++) {
      const [one, other] = [await timeLauncher(ours), await timeEmptyWindow(theirs, openEmptyWindow)]
      // The first key waits for the desktop's services, and fills the caches.
      if (round === 0) continue
      times.ours.push(one)
      times.yardstick.push(other)
    }
  } finally {
    await Promise.all([ours.close(), theirs.close()])
    yardstick.kill()
    // A negative id signals the whole process group, which reaches the programs that npm started.
    // Their exit is awaited before the screen closes under them.
    process.kill(-orvane.pid, 'SIGINT')
    await orvane.exited
    closeScreen()
  }
  return [
    {
      what: 'the global key to the painted launcher, against an empty window opened in the running browser',
      ours: median(times.ours),
      yardstick: median(times.yardstick),
      unit: 'ms',
      wanted: { atMost: 1.5 },
    },
  ]
}

async function timeLauncher(browser: Browser): Promise<number> {
  const context = browser.contexts()[0]!
  // Zero makes the first poll press the key at once. Later polls press again after more than five
  // seconds without a launcher, and the time counts from the last press.
  let pressed = 0
  const find = () => context.pages().find((page) => page.url().includes('mode=launcher'))
  const page = await waitUntil(
    () => {
      // Early on, nobody hears the key yet.
      if (Date.now() - pressed > 5_000) {
        pressed = Date.now()
        execFileSync('xdotool', ['key', 'shift+alt+n'])
      }
      return find()
    },
    { what: 'the launcher', timeoutMs: startMs },
  )
  const painted = await firstPaintOf(page)
  // The delayed close lets this evaluation return before its page goes away. The page must then be
  // gone before the next round, or find would return the old launcher.
  await page.evaluate('setTimeout(() => launcher.close(), 20)')
  await waitUntil(() => !find(), { what: 'the end of the launcher' })
  return painted - pressed
}

async function timeEmptyWindow(browser: Browser, open: () => unknown): Promise<number> {
  // The wait is set up before the window is asked for, so a page that opens quickly is not missed.
  const opening = browser.contexts()[0]!.waitForEvent('page')
  const asked = Date.now()
  open()
  const page = await opening
  const painted = await firstPaintOf(page)
  await page.close()
  return painted - asked
}

async function connect(profile: string): Promise<Browser> {
  // The browser writes its port on the first line of this file. Until the file exists the read
  // throws, and turning that into null keeps the wait polling.
  const readPort = () =>
    Promise.try(() => readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')[0]).catch(() => null)
  const port = await waitUntil(readPort, { what: 'a browser', timeoutMs: startMs })
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`)
}

/** The launcher's first frame has the field that takes what is typed. */
const firstPaintOf = (page: Page): Promise<number> =>
  page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        // A paint's start counts from the page's time origin. Adding the two gives epoch
        // milliseconds, which can be compared with Date.now().
        const observer = new PerformanceObserver((list) =>
          resolve(performance.timeOrigin + list.getEntries()[0]!.startTime),
        )
        // Buffered entries are delivered too, so a paint from before this script ran still
        // resolves the promise.
        observer.observe({ type: 'paint', buffered: true })
      }),
  )
