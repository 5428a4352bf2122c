/*
 * Measures the processor time that a page's main thread spends on a typed letter and on a step of
 * the wheel, for the dashboard with 2,000 tasks and for a plain list. Both pages are open in one
 * browser, and `measured` gives each a debugging session with the same two actions. `inTurns` runs
 * an action on one page and then on the other, and compares the medians. Each result is the growth
 * of a counter in the browser, divided by the number of letters or steps.
 */
import { chromium, type CDPSession, type Page } from 'playwright-core'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import { pagesFolder } from '#server/built-files.ts'
import { prepareDist } from '../../scripts/build/prepare.ts'
import { browserOptions } from '../kit/browser.ts'
import { temporaryFolder } from '../kit/folders.ts'
import { createRepository } from '../kit/repositories.ts'
import { openServedPage } from '../kit/served-page.ts'
import type { Bench } from './bench.ts'
import { openProfile } from './many-tasks.ts'
import { untilQuiet } from './quiet-page.ts'

const rounds = 12
const words = 'task 12'
const wheelSteps = 20
/** How far one step of a mouse's wheel scrolls. */
const wheelStepPx = 120
/** Longer than whatever waits for a pause in the typing, which the tab's save does last. */
const pauseMs = 1200

/** What the page's own thread works for each letter and each step of the wheel, with real keys and a real wheel. */
const bench: Bench = async () => {
  await prepareDist()
  using repository = await createRepository()
  await using many = openProfile(2000, repository.path)
  const server = await startBackendServer({ root: many.root, pagesFolder, port: 0, version: {} })
  const origin = `http://127.0.0.1:${server.port}`
  using profile = temporaryFolder()
  // A window without a profile of its own reads the page's icon anew for each change of the address. People's don't.
  const browser = await chromium.launchPersistentContext(profile.path, { ...browserOptions(), reducedMotion: 'reduce' })
  try {
    const page = await browser.newPage()
    const { token } = issueRemoteSessionToken(many.root.db, { role: 'owner' })
    // The dashboard's address below carries no token, so the page is first opened with it and gets
    // as far as its top bar.
    await page.goto(`${origin}/?token=${token}`)
    await page.waitForSelector('[data-slot=top-bar]')
    await page.goto(`${origin}/#/dashboard`)
    await page.waitForSelector('[data-stage-card]')
    const plain = await browser.newPage()
    using served = await openServedPage(plain, { origin }, 'plain-list')
    await served.open({})
    await plain.waitForSelector('[data-scroller]')
    // Work left over from loading would otherwise be counted with the first letters.
    await untilQuiet(page)
    const pages = [await measured(page, 'Find a task'), await measured(plain, 'Find')] as const
    const letters = await inTurns(pages, (each) => each.type())
    const steps = await inTurns(pages, (each) => each.scroll())
    return [
      { what: 'a letter in "Find a task" over 2,000 tasks, against a bare field above a bare list', ...letters },
      { what: 'a step of the wheel over 2,000 tasks, against a bare list', ...steps },
    ].map((row) => ({ ...row, unit: 'ms of the processor', wanted: { atMost: 2 } }))
  } finally {
    await browser.close()
    await server.close()
  }
}

export default bench

type Measured = Awaited<ReturnType<typeof measured>>

/**
 * Runs 13 rounds and keeps 12. Taking the pages in turns lets a slow spell of the machine fall on
 * both.
 */
async function inTurns([ours, plain]: readonly [Measured, Measured], measure: (page: Measured) => Promise<number>) {
  const times = { ours: [] as number[], yardstick: [] as number[] }
  for (let round = 0; round <= rounds; round++) {
    const [one, other] = [await measure(ours), await measure(plain)]
    // The first round only warms up.
    if (round === 0) continue
    times.ours.push(one)
    times.yardstick.push(other)
  }
  // Sorts the list in place, which is fine as nobody reads its order later. Of 12 values it takes
  // the one at index 6, the upper of the two in the middle.
  const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!
  return { ours: median(times.ours), yardstick: median(times.yardstick) }
}

/**
 * The counter is in seconds and grows for as long as the session lasts, so only the difference
 * between two readings says anything.
 */
const readWorkMs = async (session: CDPSession): Promise<number> => {
  const { metrics } = await session.send('Performance.getMetrics')
  return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000
}

/**
 * With `threadTicks` the counter follows the thread's processor time and not the clock. That is
 * why the pauses and the delays between keys can lie inside a measurement without adding to it.
 */
async function measured(page: Page, fieldName: string) {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  const field = page.getByLabel(fieldName, { exact: true })
  // The page comes to the front first, since browsers slow down pages in the background. The first
  // pause lets earlier work run out before the counter is read, and the second lets delayed work
  // of the action still be counted. For the seven letters of `task 12`, 70 ms of work give 10 ms a
  // letter.
  async function workFor(count: number, act: () => Promise<void>): Promise<number> {
    await page.bringToFront()
    await page.waitForTimeout(pauseMs)
    const before = await readWorkMs(session)
    await act()
    await page.waitForTimeout(pauseMs)
    return ((await readWorkMs(session)) - before) / count
  }
  return {
    async type() {
      // Emptying the field happens before the counter is read, so each run types the same letters
      // into an empty field and pays only for those.
      await field.fill('')
      await field.focus()
      return workFor(words.length, () => page.keyboard.type(words, { delay: 100 }))
    },
    async scroll() {
      // What was typed before would leave a filtered list, so the field is emptied. The pointer
      // must be over the list for the wheel to reach it, and the huge step back returns to the top
      // from wherever the last run ended.
      await field.fill('')
      await page.mouse.move(400, 500)
      await page.mouse.wheel(0, -1_000_000)
      return workFor(wheelSteps, async () => {
        // Scrolls 20 times 120 pixels, 2,400 in all. The short wait lets the page handle each step
        // by itself instead of several together.
        for (let step = 0; step < wheelSteps; step++) {
          await page.mouse.wheel(0, wheelStepPx)
          await page.waitForTimeout(50)
        }
      })
    },
  }
}
