/*
 * Compares a launch from the page, from the click to the drawn answer, with a launch asked of the
 * back end directly. Both go to one back end and one repository, one after the other within a
 * round. The reply carries the round's number, `Drawn3` or `Told3`, so text from an earlier launch
 * can't be taken for the awaited one.
 */
import { chromium } from 'playwright-core'
import { prepareDist } from '../../scripts/build/prepare.ts'
import { browserOptions } from '../kit/browser.ts'
import type { Bench } from './bench.ts'
import { openWindow } from './served-window.ts'
import { median } from './watched-browser.ts'

const files = 5_000
const rounds = 5

/** The pages may add little to the time that a launch itself takes. */
const bench: Bench = async () => {
  await prepareDist()
  const names = Array.from({ length: files }, (_, file) => `area-${file % 50}/file-${file}.ts`)
  const browser = await chromium.launch(browserOptions())
  try {
    // Declared inside the `try`, so the window's back end is disposed of before `finally` closes
    // the browser.
    await using window = await openWindow(browser, Object.fromEntries(names.map((name) => [name, `export {}\n`])))
    const { events, page, repoId, repoPath, requests } = window
    const times = { ours: [] as number[], yardstick: [] as number[] }

    /** The time from the press on the button until the agent's words are drawn. */
    async function launchInPage(reply: string): Promise<number> {
      await page.evaluate(() => {
        location.hash = '#/dashboard'
      })
      await page.getByRole('group', { name: 'shop' }).getByRole('switch').waitFor()
      await page.getByRole('textbox', { name: 'What is to be done' }).fill(`say ${reply}`)
      // The form has to be ready before the clock starts, or its loading would count as part of
      // the launch.
      await page.getByRole('button', { name: 'Agent: A' }).waitFor()
      return page.evaluate(
        (text) =>
          new Promise<number>((resolve) => {
            // Clock and click are both in the page, so the way from this process to the browser
            // isn't counted.
            const started = performance.now()
            const buttons = [...document.querySelectorAll<HTMLButtonElement>('main button')]
            buttons.find((button) => button.textContent === 'Start task')!.click()
            const look = () => {
              const rows = [...document.querySelectorAll('[data-tab-content] p')]
              // The callback of an animation frame runs before that frame is painted. The timer
              // normally fires after it, so the drawing is in the time.
              if (rows.some((row) => row.textContent === text)) setTimeout(() => resolve(performance.now() - started))
              else requestAnimationFrame(look)
            }
            look()
          }),
        reply,
      )
    }

    /** The time until the back end tells of the same words. */
    async function launchAlone(reply: string): Promise<number> {
      const { promise: said, resolve } = Promise.withResolvers<void>()
      // The prompt is `say Told3`, so an update that repeats it doesn't match `"text":"Told3"`.
      // The reply has to come whole in one frame to be heard.
      const hear = (frame: unknown) => JSON.stringify(frame).includes(`"text":"${reply}"`) && resolve()
      // Listens before the launch, since the words may come before `launchTask` returns.
      events.on('session-update', hear)
      const started = performance.now()
      await requests.app.launchTask({
        prompt: `say ${reply}`,
        adapterId: 'custom:a',
        repos: [{ repoId, repoPath, strategy: 'new-branch' }],
      })
      await said
      events.off('session-update', hear)
      return performance.now() - started
    }

    // The first round only warms up.
    for (let round = 0; round <= rounds; round++) {
      const [inPage, alone] = [await launchInPage(`Drawn${round}`), await launchAlone(`Told${round}`)]
      if (round === 0) continue
      times.ours.push(inPage)
      times.yardstick.push(alone)
    }
    return [
      {
        what: `start to the agent's first text on screen, in a repository of ${files} files, against launchTask without a page`,
        ours: median(times.ours),
        yardstick: median(times.yardstick),
        unit: 'ms',
        wanted: { atMost: 1.3 },
      },
    ]
  } finally {
    await browser.close()
  }
}

export default bench
