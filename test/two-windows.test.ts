/*
 * Opens two pages in one browser context, so that they share a sign-in, and lets both change the
 * same dashboard tab before either hears of the other. `holdRequests` makes that overlap certain
 * by keeping requests back until the expected number has come. First two moves in the manual order
 * meet, then a search text meets a new grouping. Both changes must survive each time, in what the
 * pages show or have in their address.
 */
import type { Page, Route } from 'playwright-core'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { pageClient } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

test('two windows change one tab at the same moment, and it keeps what was done in each', async () => {
  await using server = await startServer()
  await using browser = await startBrowser()
  const first = await browser.signIn(server)
  first.context().setDefaultTimeout(15_000)
  const token = await first.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  // Created one after another, because the starting order checked below has the newest task on
  // top.
  for (const name of ['Alpha', 'Beta', 'Gamma', 'Delta']) await app.createTask(name, '')
  const second = await first.context().newPage()
  const tasksOf = (page: Page) => page.getByRole('region', { name: 'Tasks' })
  for (const page of [first, second]) {
    await page.goto(`${server.origin}/#/dashboard`)
    await tasksOf(page).getByRole('link', { name: /Alpha/ }).waitFor()
  }
  const findTab = async () => (await app.listDashboardViews()).find(({ name }) => name === 'Tasks')!
  // Sorts by the position on the screen, as the order of the elements in the document may differ
  // from what a person sees.
  const order = (page: Page) =>
    tasksOf(page)
      .locator('[data-stage-card] [data-weight]')
      .evaluateAll((names) =>
        names
          .toSorted((one, other) => one.getBoundingClientRect().top - other.getBoundingClientRect().top)
          .map((name) => name.textContent)
          .join(' '),
      )
  expect(await order(first)).toBe('Delta Gamma Beta Alpha')

  // Neither window knows of the other's move when it makes its own, which is the first of this tab.
  const moves = await holdRequests([first, second], '**/api/dashboard-view-task-order')
  // From Delta Gamma Beta Alpha, the first move gives Alpha Delta Gamma Beta, and moving Gamma
  // down then gives Alpha Delta Beta Gamma. Had the second window's whole list won, the result
  // would be Delta Beta Gamma Alpha.
  for (const [page, name, item] of [
    [first, 'Alpha', /^Move to the top/],
    [second, 'Gamma', 'Move down'],
  ] as const) {
    await tasksOf(page)
      .getByRole('link', { name: new RegExp(name) })
      .click({ button: 'right' })
    await page.getByRole('menuitem', { name: item }).click()
  }
  await moves.letGo(2)
  for (const page of [first, second]) await expect.poll(() => order(page)).toBe('Alpha Delta Beta Gamma')

  // One person's words are still on their way when another window changes how the tasks are shown, and by which filter.
  const saves = await holdRequests([first], '**/api/dashboard-view-update')
  await first.getByRole('combobox', { name: 'Find a task' }).fill('a')
  await saves.held(1)
  await second.getByRole('button', { name: /^View options/ }).click()
  await second.getByRole('menuitem', { name: /^Group by/ }).click()
  await second.getByRole('menuitemradio', { name: 'Progress' }).click()
  // The grouping must be stored before the held save goes on, so that the older window writes last
  // and could undo it.
  await expect.poll(async () => (await findTab()).state).toMatchObject({ groupBy: 'progress' })
  await saves.letGo(1)
  const both = { groupBy: 'progress', q: 'a', sort: 'manual' }
  await expect.poll(async () => (await findTab()).state).toMatchObject(both)
  // The two lookaheads accept the parameters in either order.
  for (const page of [first, second]) await page.waitForURL(/(?=.*groupBy=progress)(?=.*q=a)/)
})

/** Requests wait until as many as are expected have come, and then go on in their order. */
async function holdRequests(pages: readonly Page[], address: string) {
  const routes: Route[] = []
  let isHeld = true
  for (const page of pages) await page.route(address, (route) => (isHeld ? void routes.push(route) : route.continue()))
  // Waits for exactly this many requests, so one too many fails as well as one too few.
  const held = (count: number) => expect.poll(() => routes.length).toBe(count)
  return {
    held,
    async letGo(count: number) {
      await held(count)
      isHeld = false
      for (const route of routes) {
        // The answer is asked for before the request goes on and awaited after it, so the next
        // request leaves only when this one is answered. Without that, the server might take them
        // in another order.
        const answered = route.request().response()
        await route.continue()
        await answered
      }
    },
  }
}
