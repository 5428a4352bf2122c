import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { pageClient } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

const screenshots = '.cache/screenshots'

test('cards are dragged between stages, into groups and into an order', async () => {
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1100, height: 800 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  for (const name of ['Alpha', 'Beta', 'Gamma', 'Delta']) await app.createTask(name, '')
  const stageOf = async (name: string) => {
    const task = (await app.listTasks()).find((each) => each.name === name)!
    const stored = (await app.listTaskStages()).find(({ taskId }) => taskId === task.id)
    return task.hold?.kind ?? stored?.explicit?.stage ?? null
  }
  await page.goto(`${server.origin}/#/dashboard`)
  const tasks = page.getByRole('region', { name: 'Tasks' })
  const card = (name: string) => tasks.locator('[data-stage-card]', { hasText: name })
  await card('Alpha').waitFor()

  await lift(page, card('Alpha'))
  const bar = page.locator('[data-drop-bar]')
  await bar.waitFor()
  await moveOver(page, card('Gamma'))
  await page.screenshot({ path: `${screenshots}/drag-list.png` })
  await moveOver(page, bar.getByText('Done'))
  await page.screenshot({ path: `${screenshots}/drag-chip.png` })
  await page.mouse.up()
  await expect.poll(() => stageOf('Alpha')).toBe('done')

  // Escape puts a card back, and the release opens nothing.
  await lift(page, card('Beta'))
  await moveOver(page, bar.getByText('Review'))
  await page.keyboard.press('Escape')
  await bar.waitFor({ state: 'detached' })
  await page.mouse.up()
  expect(await stageOf('Beta')).toBe(null)
  expect(page.url()).toContain('/dashboard')

  // Among the others of its group a card gets a place of its own, and the tab keeps it.
  const order = async () => {
    const cards = await tasks
      .locator('[data-stage-card]')
      .evaluateAll((all) =>
        all
          .toSorted((one, other) => one.getBoundingClientRect().top - other.getBoundingClientRect().top)
          .map((each) => each.querySelector('[data-weight]')?.textContent),
      )
    return cards.join(' ')
  }
  expect(await order()).toBe('Delta Gamma Beta')
  await lift(page, card('Beta'))
  const { x, y } = await centreOf(card('Delta'))
  await page.mouse.move(x - 100, y - 12, { steps: 4 })
  await page.screenshot({ path: `${screenshots}/drag-order.png` })
  await page.mouse.up()
  await expect.poll(order).toBe('Beta Delta Gamma')
  await expect.poll(() => page.url()).toContain('sort=manual')
  await card('Gamma').getByRole('link').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move up' }).click()
  await expect.poll(order).toBe('Beta Gamma Delta')
  // In another sort the order by hand is replaced only when the person agrees.
  await tasks.getByRole('button', { name: /^Sort/ }).click()
  await page.getByRole('menuitemradio', { name: 'Newest first' }).click()
  await expect.poll(order).toBe('Delta Gamma Beta')
  const moveDown = async () => {
    await card('Delta').getByRole('link').click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Move down' }).click()
    await page.getByRole('dialog', { name: 'Replace the order by hand' }).waitFor()
  }
  await moveDown()
  await page.screenshot({ path: `${screenshots}/drag-question.png` })
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(await order()).toBe('Delta Gamma Beta')
  await moveDown()
  await page.getByRole('button', { name: 'Replace' }).click()
  await expect.poll(order).toBe('Gamma Delta Beta')

  // A card that rests on another one's pill makes a group with it.
  await lift(page, card('Beta'))
  await moveOver(page, card('Delta'))
  const pill = page.getByText('Group together')
  await moveOver(page, pill)
  await page.locator('[data-hot]', { hasText: 'Group together' }).waitFor()
  await page.mouse.up()
  await page.getByRole('dialog').getByRole('textbox', { name: 'Name' }).fill('Shop')
  await page.keyboard.press('Enter')
  await expect.poll(async () => (await app.listTasks()).filter(({ groupId }) => groupId).length).toBe(2)
}, 300_000)

type Target = ReturnType<Page['locator']>

async function centreOf(target: Target) {
  const { height, width, x, y } = (await target.boundingBox())!
  return { x: x + width / 2, y: y + height / 2 }
}
async function moveOver(page: Page, target: Target) {
  const { x, y } = await centreOf(target)
  await page.mouse.move(x, y, { steps: 4 })
}
async function lift(page: Page, target: Target) {
  const { x, y } = await centreOf(target)
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x, y + 12, { steps: 3 })
}
