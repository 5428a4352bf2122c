/*
 * Times two programs from launch to paint, by turns: `npm start` with a furnished profile, and a
 * browser window with an empty page. `timePaint` starts a program, finds the browser's debugging
 * port in its profile folder, attaches over it and asks the page itself when it painted. The
 * profiles are kept from round to round, so a program has to have ended before its next start.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { localOrigin } from '#platform/shell.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { furnishProfile } from '#test/kit/lived-in/profile.ts'
import { startProgram, waitUntil } from '#test/kit/processes.ts'
import type { BenchRow } from './bench.ts'
import { emptyPage, median, writeWatchedBrowser } from './watched-browser.ts'

const root = fileURLToPath(new URL('../../', import.meta.url))
const rounds = 7
const timeoutMs = 60_000

/**
 * Measures the time from the command to the painted tasks of a lived-in profile, everything being installed, built and
 * started once before.
 */
export default async function start(): Promise<BenchRow[]> {
  const closeScreen = await openTestScreen()
  using temporary = temporaryFolder()
  const folder = temporary.path
  const watchedBrowser = writeWatchedBrowser(folder)

  const back = openScratchBackend(folder, createRecordingLogger().logger)
  // The back end that furnished the profile is shut down here, even if furnishing failed, and so
  // doesn't run beside the timed starts.
  using _profile = await furnishProfile(back, 'large').finally(() => back.shutdown({ endSessions: true }))

  const ours: Start = {
    command: ['npm', 'start', '--', `--user-data-dir=${join(folder, 'data')}`],
    profile: join(folder, 'data/browser'),
    page: `${localOrigin}/index.html`,
    shows: '[data-row-time]',
  }
  const bare = join(folder, 'bare')
  // Chromium refuses to run as root with its sandbox on. Where `getuid` doesn't exist, as on
  // Windows, the sandbox stays.
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const yardstick: Start = {
    command: [watchedBrowser, `--user-data-dir=${bare}`, '--no-first-run', ...sandbox, `--app=${emptyPage}`],
    profile: bare,
    page: 'data:',
  }
  const env = { ORVANE_BROWSER: watchedBrowser }
  const times = { ours: [] as number[], yardstick: [] as number[] }
  try {
    for (let round = 0; round <= rounds; round++) {
      // The elements are awaited in order, so the two programs don't run at the same time.
      const [one, other] = [await timePaint(ours, env), await timePaint(yardstick, env)]
      // The first round installs, builds and makes the profiles.
      if (round === 0) continue
      times.ours.push(one)
      times.yardstick.push(other)
    }
  } finally {
    closeScreen()
  }
  return [
    {
      what: 'a second `npm start` to the painted dashboard, against an empty page in a new application window',
      ours: median(times.ours),
      yardstick: median(times.yardstick),
      unit: 'ms',
      wanted: { atMost: 1.5 },
    },
  ]
}

/**
 * What to start and how to tell that it is there. `profile` has to be the folder where the started
 * browser keeps its profile, because the port file is looked up in it.
 */
interface Start {
  command: string[]
  profile: string
  /** How the address of the awaited page begins. */
  page: string
  /** What the page has to show; without it, its first paint is enough. */
  shows?: string
}

async function timePaint({ command, profile, page, shows }: Start, env: NodeJS.ProcessEnv): Promise<number> {
  const portFile = join(profile, 'DevToolsActivePort')
  // A file left by the round before would give a port on which that browser no longer listens.
  rmSync(portFile, { force: true })
  const [file = '', ...args] = command
  // Wall clock, because it is compared with `performance.timeOrigin` plus an offset from another
  // process: a start at 10,000, an origin of 10,400 and a paint at 350 make 750 ms.
  const started = Date.now()
  await using program = await startProgram({ command: file, args, cwd: root, env })
  let ended = false
  void program.exited.then(() => (ended = true))
  const waitFor = <T>(what: string, look: () => T | Promise<T>) =>
    waitUntil(
      () => {
        // Thrown outside `Promise.try`, so the `catch` below doesn't turn it into null, as it does
        // with the errors of `look`, such as that of a port file that doesn't exist yet.
        if (ended) throw new Error(`It ended without ${what}:\n${program.output}`)
        return Promise.try(look).catch(() => null)
      },
      { what, timeoutMs },
    )

  const port = await waitFor('a browser', () => readFileSync(portFile, 'utf8').split('\n')[0])
  await waitFor('its page', async () => {
    const answer = await fetch(`http://127.0.0.1:${port}/json/list`)
    return ((await answer.json()) as { url: string }[]).some(({ url }) => url.startsWith(page))
  })
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const pages = browser.contexts().flatMap((context) => context.pages())
  const shown = pages.find((each) => each.url().startsWith(page))
  // Before the first paint the list is empty and its first element undefined, so there is no time
  // to go on with yet.
  const painted = await waitFor('a paint', () =>
    shown?.evaluate(
      () => performance.getEntriesByType('paint').map((paint) => performance.timeOrigin + paint.startTime)[0],
    ),
  )
  const finished =
    shows === undefined ? painted : await waitFor('its content', () => shown?.evaluate(timeOfFrame, shows))
  await browser.close()
  // The browser saves its profile, so that the next start finds it as a person's would.
  process.kill(-program.pid, 'SIGINT')
  await program.exited
  return finished - started
}

/** When the page painted the element; if that was before it was asked, the time of the question. */
function timeOfFrame(selector: string): Promise<number> {
  // Runs inside the page, so it can use nothing of this module but its argument. An element that
  // is found is timed in the next animation frame; otherwise that frame looks again.
  return new Promise((resolve) => {
    const look = () => {
      const isThere = document.querySelector(selector) !== null
      requestAnimationFrame(isThere ? () => resolve(performance.timeOrigin + performance.now()) : look)
    }
    look()
  })
}
