/*
 * Measures the time from a key typed in the palette to its rows, with a large profile behind a
 * real server, against the same typing in a bare search page. The issues come from a route inside
 * the browser, so no host is asked. The palette is searched once and left to go quiet before the
 * bare page is opened and the timing starts. One function types into both pages, with the same
 * digits in the same round.
 */
import { chromium, type Page } from 'playwright-core'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import { pagesFolder } from '#server/built-files.ts'
import { prepareDist } from '../../scripts/build/prepare.ts'
import { browserOptions } from '../kit/browser.ts'
import { createRepository } from '../kit/repositories.ts'
import { openServedPage } from '../kit/served-page.ts'
import type { Bench } from './bench.ts'
import { inTurns, openProfile } from './many-tasks.ts'
import { untilQuiet } from './quiet-page.ts'

const rounds = 40

/** Whoever types in the palette sees what fits at once, however much there is. */
const bench: Bench = async () => {
  await prepareDist()
  using repository = await createRepository()
  await using many = openProfile(2000, repository.path)
  const server = await startBackendServer({ root: many.root, pagesFolder, port: 0, version: {} })
  const origin = `http://127.0.0.1:${server.port}`
  const browser = await chromium.launch(browserOptions(['--disable-frame-rate-limit', '--disable-gpu-vsync']))
  try {
    const page = await browser.newPage({ reducedMotion: 'reduce' })
    const issues = Array.from({ length: 5000 }, (_, at) => issueRow(at))
    // Set up before the page is opened, so that its first requests are caught as well. `hasMore`
    // is false, which makes the single page of 5,000 the whole list.
    await page.route(/\/api\/(issues|pull-requests)$/, (route) => {
      const rows = route.request().url().endsWith('issues') ? { issues } : { pullRequests: [] }
      return route.fulfill({
        json: { ...rows, page: { currentPage: 1, itemsPerPage: 5000 }, hasMore: false, warnings: [] },
      })
    })
    const { token } = issueRemoteSessionToken(many.root.db, { role: 'owner' })
    await page.goto(`${origin}/?token=${token}`)
    await page.waitForSelector('[data-slot=top-bar]')
    await page.getByText('Go to a task or command').click()
    const palette = page.getByRole('dialog')
    // The rows are numbered from 0, so 4999 is the last of them, and finding it shows that the
    // whole list has arrived.
    await palette.getByRole('combobox').fill('4999')
    await palette.getByRole('option', { name: /^Issue 4999/ }).waitFor()

    // Work left over from loading would otherwise fall into the measured rounds.
    await untilQuiet(page)

    const plain = await browser.newPage()
    // Belongs to the `try` block, so it is disposed before `finally` closes the browser and the
    // server.
    using served = await openServedPage(plain, { origin }, 'plain-search')
    await served.open({})
    await plain.getByRole('combobox').waitFor()
    return [
      {
        what: 'a key in the palette to its rows, over 2,000 tasks and 5,000 issues, against a bare search',
        ...(await inTurns(rounds, { ours: (round) => type(page, round), yardstick: (round) => type(plain, round) })),
        unit: 'ms',
        wanted: { atMost: 2 },
      },
    ]
  } finally {
    await browser.close()
    // The profile is disposed only when the function ends, so its back end outlives the server
    // that uses it.
    await server.close()
  }
}

export default bench

const issueRow = (at: number) => ({
  providerId: 'github',
  issue: {
    id: `issue-${at}`,
    identifier: `#${at}`,
    url: `https://github.com/ada/shop/issues/${at}`,
    title: `Issue ${at}`,
    description: '',
    issueType: 'issue',
    assignees: [],
    updatedAt: new Date().toISOString(),
  },
})

/** Types a few digits, each after the rows of the last were painted. */
const type = (page: Page, round: number) =>
  page.evaluate(
    async (text) => {
      // One selector serves both pages: a combobox inside a dialog, or one directly under the
      // root.
      const field = document.querySelector<HTMLInputElement>('[role=dialog] [role=combobox], #root > [role=combobox]')!
      // Past what the page has put over it.
      const value = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!
      // Round 3 types 1021 as `1`, `10`, `102` and `1021`. The last round reaches 1280, so there
      // are four inputs in each.
      for (let length = 1; length <= text.length; length++) {
        // React keeps its own `value` on the element and ignores an input event whose text it has
        // already seen assigned there. The prototype's setter goes around that.
        value.set!.call(field, text.slice(0, length))
        field.dispatchEvent(new InputEvent('input', { bubbles: true }))
        // Rows of the text before may be painted first.
        do await new Promise(requestAnimationFrame)
        while (document.querySelector('[role=listbox][aria-busy=true]'))
        // Frame callbacks run before the browser paints, so a timeout is awaited to let that paint
        // come first.
        await new Promise((resolve) => setTimeout(resolve))
        if (!document.querySelector('[role=option]')) throw new Error('Nothing was found.')
      }
    },
    String(1000 + round * 7),
  )
