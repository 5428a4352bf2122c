/*
 * Drags cards and groups around a dashboard with mouse, finger and keyboard, and compares what the
 * page shows with what the server has stored. lift starts a drag and moveOver carries it on, while
 * the release is left to the test, which can first take a picture or press Escape. Both rely on
 * centreOf for a point that no longer moves. The steps of a test share one server, so later
 * expectations build on earlier drops. Changes of the view's state through the client are mostly
 * followed by a reload.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

const screenshots = '.cache/screenshots'

test('cards are dragged between stages, into groups and into an order', async () => {
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1100, height: 800 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  // They are made one after another, and the list shows the newest first. That is where 'Delta
  // Gamma Beta' comes from further down.
  for (const name of ['Alpha', 'Beta', 'Gamma', 'Delta']) await app.createTask(name, '')
  // A hold wins over a stage that was set by hand. A task with neither gives null, as Beta does
  // after its cancelled drag.
  const stageOf = async (name: string) => {
    const task = (await app.listTasks()).find((each) => each.name === name)!
    const stored = (await app.listTaskStages()).find(({ taskId }) => taskId === task.id)
    return task.hold?.kind ?? stored?.explicit?.stage ?? null
  }
  await page.goto(`${server.origin}/#/dashboard`)
  const tasks = page.getByRole('region', { name: 'Tasks' })
  // hasText matches part of the text, so the names must not contain one another.
  const card = (name: string) => tasks.locator('[data-stage-card]', { hasText: name })
  await card('Alpha').waitFor()

  await lift(page, card('Alpha'))
  const bar = page.locator('[data-drop-bar]')
  // The bar exists only during a drag, so its appearance shows that the drag has begun.
  await bar.waitFor()
  await moveOver(page, card('Gamma'))
  await page.screenshot({ path: `${screenshots}/drag-list.png` })
  await moveOver(page, bar.getByText('Done'))
  await page.screenshot({ path: `${screenshots}/drag-chip.png` })
  await page.mouse.up()
  // The drop is stored after the release, so the server is asked until it has the new stage.
  await expect.poll(() => stageOf('Alpha')).toBe('done')

  // Escape puts a card back, and the release opens nothing.
  await lift(page, card('Beta'))
  await moveOver(page, bar.getByText('Review'))
  await page.keyboard.press('Escape')
  await bar.waitFor({ state: 'detached' })
  // The button is still down after Escape. Its release must not count as a click on the card's
  // link, which would leave the dashboard.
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
  // Alpha is done by now and no longer among these cards.
  expect(await order()).toBe('Delta Gamma Beta')
  await lift(page, card('Beta'))
  const { x, y } = await centreOf(card('Delta'))
  // A point 12 pixels above the middle of Delta means the place before it, so 'Delta Gamma Beta'
  // becomes 'Beta Delta Gamma'.
  await page.mouse.move(x - 100, y - 12, { steps: 4 })
  await page.screenshot({ path: `${screenshots}/drag-order.png` })
  await page.mouse.up()
  await expect.poll(order).toBe('Beta Delta Gamma')
  await expect.poll(() => page.url()).toContain('sort=manual')
  await card('Gamma').getByRole('link').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move up' }).click()
  // Gamma changes places with Delta, the card just above it.
  await expect.poll(order).toBe('Beta Gamma Delta')
  // In another sort the order by hand is replaced only when the person agrees.
  const findTab = async () => (await app.listDashboardViews()).find(({ name }) => name === 'Tasks')
  // The page saves its view by itself. Waiting for that gives a stored tab whose id can be used,
  // and keeps the page's own save from arriving after the next update.
  await expect.poll(async () => (await findTab())?.state).toMatchObject({ sort: 'manual' })
  const tab = await findTab()
  await app.updateDashboardView(tab!.id, { state: { sort: 'created' } })
  await page.reload()
  await expect.poll(order).toBe('Delta Gamma Beta')
  // It ends with the question open, and the caller decides between Cancel and Replace.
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
  // The new order by hand starts from the one on show. 'Delta Gamma Beta' with Delta one down
  // gives 'Gamma Delta Beta'; the older order 'Beta Gamma Delta' already had Delta at its end.
  await expect.poll(order).toBe('Gamma Delta Beta')

  // A card that rests on another one's pill makes a group with it.
  await lift(page, card('Beta'))
  await moveOver(page, card('Delta'))
  // The pill shows up while the card is held over another one, so the drag goes to the card first
  // and to the pill second.
  const pill = page.getByText('Group together')
  await moveOver(page, pill)
  // The pill has to be marked as the target before the release, or the drop could count for
  // something else.
  await page.locator('[data-hot]', { hasText: 'Group together' }).waitFor()
  await page.mouse.up()
  await page.getByRole('dialog').getByRole('textbox', { name: 'Name' }).fill('Shop')
  await page.keyboard.press('Enter')
  // Beta and Delta are the two that now have a group.
  await expect.poll(async () => (await app.listTasks()).filter(({ groupId }) => groupId).length).toBe(2)

  // Groups stand as lanes. A card changes its lane, and a lane its place.
  await app.createTaskGroup({ name: 'Tools' })
  // The update goes to the server, and the reload makes the page start from it.
  await app.updateDashboardView(tab!.id, { state: { sort: 'manual', groupsTogether: true, view: 'columns' } })
  await page.reload()
  const lane = (name: string) => tasks.getByRole('region', { name, exact: true })
  await lane('Tools').waitFor()
  await lift(page, card('Gamma'))
  // The lane has no cards yet, so its heading serves as the target. The pattern fixes only the
  // start of the name and allows more text after it.
  await moveOver(page, lane('Tools').getByRole('button', { name: /^Tools/ }))
  await page.screenshot({ path: `${screenshots}/drag-lanes.png` })
  await page.mouse.up()
  // A task without a group finds no match in the list and gives undefined.
  const groupOf = async (name: string) => {
    const { groupId } = (await app.listTasks()).find((each) => each.name === name)!
    return (await app.listTaskGroups()).find(({ id }) => id === groupId)?.name
  }
  await expect.poll(() => groupOf('Gamma')).toBe('Tools')
  await lift(page, lane('Tools').getByRole('button', { name: /^Tools/ }))
  // The lane is measured after the lift, since a drag that has begun may have changed the layout.
  const shop = (await lane('Shop').boundingBox())!
  // Four pixels below the upper edge of Shop means the place before it, so Tools comes first.
  await page.mouse.move(shop.x + 60, shop.y + 4, { steps: 4 })
  await page.screenshot({ path: `${screenshots}/drag-group.png` })
  await page.mouse.up()
  await expect.poll(async () => (await app.listTaskGroups()).map(({ name }) => name)).toEqual(['Tools', 'Shop'])

  // By progress, a lane has a cell for each stage, and a card can be the first in it.
  const lanes = { sort: 'manual', groupsTogether: true, view: 'columns' }
  await app.updateDashboardView(tab!.id, { state: { ...lanes, groupBy: 'progress' } })
  await page.reload()
  await lift(page, card('Gamma'))
  // The key of a cell ends with its stage. The search stays inside the lane, because other lanes
  // have a cell for the same stage.
  await moveOver(page, lane('Tools').locator('[data-drop-key$="review"]'))
  await page.screenshot({ path: `${screenshots}/drag-empty-cell.png` })
  await page.mouse.up()
  await expect.poll(() => stageOf('Gamma')).toBe('review')

  // Groups alone are columns, which change their places like lanes.
  await page.getByRole('button', { name: /^View options/ }).click()
  await page.getByRole('menuitem', { name: /^Group by/ }).click()
  await page.getByRole('menuitemradio', { name: 'Only your groups' }).click()
  // The choice in the menu has to be stored before the drags go on, and with it the view stays on
  // columns.
  await expect.poll(async () => (await findTab())?.state).toMatchObject({ groupBy: 'groups', view: 'columns' })
  await lift(page, card('Gamma'))
  await moveOver(page, lane('Shop'))
  await page.mouse.up()
  // Here a column stands for a group alone, so the drop changes the group and no stage.
  await expect.poll(() => groupOf('Gamma')).toBe('Shop')
  await lift(page, lane('Tools').getByRole('button', { name: /^Tools/ }))
  // This button lies inside the Shop column, at a point that means the place behind it. The order
  // turns from Tools, Shop to Shop, Tools.
  await moveOver(page, lane('Shop').getByRole('button', { name: /^Clean up/ }))
  await page.screenshot({ path: `${screenshots}/drag-group-column.png` })
  await page.mouse.up()
  await expect.poll(async () => (await app.listTaskGroups()).map(({ name }) => name)).toEqual(['Shop', 'Tools'])
  await app.updateDashboardView(tab!.id, { state: lanes })
  await page.reload()

  // Archiving asks first; an archived card is dragged back to life.
  const statusOf = async (name: string) => (await app.listTasks()).find((each) => each.name === name)?.status
  // It stops at the open question. The card has to be gone from the board already, before anybody
  // has agreed.
  const archive = async () => {
    await lift(page, card('Delta'))
    await moveOver(page, bar.getByText('Archive…'))
    await page.mouse.up()
    await page.getByRole('dialog').getByRole('button', { name: 'Archive', exact: true }).waitFor()
    expect(await card('Delta').count()).toBe(0)
  }
  await archive()
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
  // Cancelling must bring the card back, otherwise the second round would have nothing to lift.
  await card('Delta').waitFor()
  await archive()
  await page.getByRole('dialog').getByRole('button', { name: 'Archive', exact: true }).click()
  await expect.poll(() => statusOf('Delta')).toBe('archived')
  await app.updateDashboardView(tab!.id, { state: { ...lanes, groupBy: 'progress' } })
  // There is no reload this time: the open page has to take up the new state by itself, and its
  // address shows when it has.
  await page.waitForURL(/groupBy=progress/)
  await tasks.getByRole('button', { name: /^Archived/ }).click()
  const restored = page.getByRole('region', { name: 'Archived tasks' }).locator('[data-stage-card]')
  // The columns to which it could go are wider than the window, and empty.
  await expect.poll(async () => (await restored.boundingBox())?.x).toBeLessThan(100)
  await lift(page, restored)
  await moveOver(page, bar.getByText('Restore'))
  await page.mouse.up()
  // Dropping the card on Restore makes the task active again, without a question in between.
  await expect.poll(() => statusOf('Delta')).toBe('active')
  // An archive that is empty now gives way to the other tasks.
  await page
    .getByRole('region', { name: 'Tasks', exact: true })
    .getByRole('link', { name: /^Delta/ })
    .waitFor()
}, 300_000)

test('a card shows at once where it was put, and goes back only when that fails', async () => {
  // The agent never finishes, so its task counts as running until somebody stops it.
  using scripted = scriptedAgent({ prompts: { Work: [{ do: 'hang' }] } })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1400, height: 800 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { agent, app } = pageClient(server.origin, token!)
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))
  for (const name of ['Alpha', 'Beta', 'Gamma']) await app.createTask(name, '')
  await app.launchTask({ adapterId: 'custom:a', taskName: 'Busy', prompt: 'Work', repos: [] })
  await page.goto(`${server.origin}/#/dashboard`)
  const tasks = page.getByRole('region', { name: 'Tasks' })
  const card = (name: string) => tasks.locator('[data-stage-card]', { hasText: name })
  const column = (name: string) => tasks.getByRole('region', { name, exact: true })
  // This reads the column on the page, while stages further down reads the server. The two may
  // differ while an answer is pending, and that is what the test is about.
  const columnOf = (name: string) =>
    card(name).evaluate((each) => each.closest('section[data-drop-key]')?.getAttribute('aria-label'))
  await card('Busy').waitFor()
  // Where a card can't go, it is said why.
  const bar = page.locator('[data-drop-bar]')
  await lift(page, card('Alpha'))
  await moveOver(page, card('Busy'))
  await page.getByText('Tasks stand here while an agent works').waitFor()
  await page.screenshot({ path: `${screenshots}/drag-refused.png` })
  await page.mouse.up()
  await bar.waitFor({ state: 'detached' })
  // The reason has to outlast the drag, for someone who lets go before reading it.
  await page.getByText('Tasks stand here while an agent works').waitFor()

  const findTab = async () => (await app.listDashboardViews()).find(({ name }) => name === 'Tasks')
  // The server may not have the tab yet, and its id is needed for the update.
  await expect.poll(findTab).toBeDefined()
  const tab = await findTab()
  await app.updateDashboardView(tab!.id, { state: { groupBy: 'progress', view: 'columns' } })
  await page.reload()
  await card('Busy').waitFor()

  // The answers come late, and the first one is a failure: the card stays where the second drop has put it.
  const answers = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  let asked = 0
  // Requests are numbered as they arrive. The first waits and then fails, the second waits and is
  // passed on. For later ones answers[at] is undefined, so they go through at once.
  await page.route('**/api/task-stages/explicit', async (route) => {
    const at = asked++
    await answers[at]?.promise
    if (at === 0) await route.fulfill({ status: 500, body: '{"message":"The disk is full."}' })
    else await route.continue()
  })
  await lift(page, card('Alpha'))
  await moveOver(page, column('Review'))
  await page.screenshot({ path: `${screenshots}/drag-board.png` })
  await page.mouse.up()
  // No answer has come yet, so the page must have moved the card by itself.
  await expect.poll(() => columnOf('Alpha')).toBe('Review')
  // The second drop happens while the first request is still open.
  await lift(page, card('Alpha'))
  await moveOver(page, column('Development'))
  await page.mouse.up()
  await expect.poll(() => columnOf('Alpha')).toBe('Development')
  // Now the older request fails. Its message appears, but undoing it must not touch the newer
  // drop.
  answers[0]!.resolve()
  await page.getByText('Unable to change the stage').first().waitFor()
  expect(await columnOf('Alpha')).toBe('Development')
  answers[1]!.resolve()
  const stages = async () => (await app.listTaskStages()).flatMap(({ explicit }) => explicit?.stage ?? []).toSorted()
  // The first request never got to the server, so 'development' is the only stage that it has
  // stored.
  await expect.poll(stages).toEqual(['development'])
  expect(await columnOf('Alpha')).toBe('Development')
  await lift(page, card('Beta'))
  await moveOver(page, column('Done'))
  await page.mouse.up()
  await expect.poll(stages).toEqual(['development', 'done'])

  // Whoever keeps a task for later is asked about its agents, and calls it off with nothing lost.
  const keepForLater = async () => {
    await lift(page, card('Busy'))
    await moveOver(page, bar.getByText('Later'))
    await page.mouse.up()
    await page.getByRole('alertdialog', { name: 'Stop the agents?' }).waitFor()
  }
  const busy = async () => (await app.listTasks()).find(({ name }) => name === 'Busy')!
  const stateOfAgent = async () => (await agent.listSessions()).find(({ taskId }) => taskId !== null)?.state
  await keepForLater()
  await page.screenshot({ path: `${screenshots}/drag-later.png` })
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await expect.poll(() => columnOf('Busy')).toBe('Exploration')
  // After Cancel the agent is still running and the task has no hold: asking alone must change
  // nothing.
  expect([await stateOfAgent(), (await busy()).hold]).toEqual(['running', null])
  // Nor has it another place in an order by hand.
  await app.setTaskStage((await app.createTask('Lazy', '')).id, 'later')
  // Lazy stands under Later, so Busy can be dropped next to another card there, which in a manual
  // sort would also give it a place.
  await app.updateDashboardView(tab!.id, { state: { groupBy: 'progress', sort: 'manual' } })
  await page.reload()
  await tasks.getByRole('button', { name: /^Later/ }).click()
  await lift(page, card('Busy'))
  const lazy = await centreOf(card('Lazy'))
  // Slightly above the middle of Lazy, the drop asks for the place before it.
  await page.mouse.move(lazy.x - 100, lazy.y - 12, { steps: 4 })
  await page.mouse.up()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  // An empty list shows that the cancelled drop has stored no place either.
  expect((await app.listDashboardViewTaskOrders()).flatMap(({ keys }) => Object.keys(keys))).toEqual([])
  await app.updateDashboardView(tab!.id, { state: { groupBy: 'progress', view: 'columns' } })
  await page.reload()
  await keepForLater()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Stop' }).click()
  // Stop does both things: it sets the hold and ends the agent's run.
  await expect.poll(async () => (await busy()).hold?.kind).toBe('later')
  await expect.poll(stateOfAgent).not.toBe('running')

  // The keyboard moves a card by one stage.
  await card('Beta').getByRole('link').focus()
  await page.keyboard.press('ControlOrMeta+Shift+ArrowLeft')
  // From Done, one step to the left is Review.
  await expect.poll(() => columnOf('Beta')).toBe('Review')
  await expect.poll(stages).toEqual(['development', 'review'])
  // The card keeps the focus in its new column, so the next key press can move it again.
  await expect.poll(() => card('Beta').evaluate((each) => each.contains(document.activeElement))).toBe(true)
  await page.keyboard.press('ControlOrMeta+Shift+ArrowRight')
  await expect.poll(stages).toEqual(['development', 'done'])

  // Two cards that are picked go together.
  await card('Gamma')
    .getByRole('link')
    .click({ modifiers: ['ControlOrMeta'] })
  await card('Alpha')
    .getByRole('link')
    .click({ modifiers: ['ControlOrMeta'] })
  // Only Gamma is lifted, yet Alpha has to come along. Beta isn't picked and remains in Done.
  await lift(page, card('Gamma'))
  await moveOver(page, column('Review'))
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.screenshot({ path: `${screenshots}/drag-several.png` })
  await page.mouse.up()
  await expect.poll(async () => (await stages()).toSorted()).toEqual(['done', 'review', 'review'])
  // The text only has to be in the document, as it may not be visible on the screen.
  await page.getByText('2 tasks: Review').waitFor({ state: 'attached' })
}, 300_000)

test('a finger drags a card on a phone, and the row menu is still there', async () => {
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 390, height: 780 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  // Thirty tasks make the list longer than the window. The newest come first, so Task 29 and Task
  // 28 are near the top.
  for (let at = 0; at < 30; at++) await app.createTask(`Task ${at}`, '')
  await page.goto(`${server.origin}/#/dashboard`)
  // Touches are sent through the browser's debugging protocol, because Playwright's mouse would
  // not test a finger.
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setTouchEmulationEnabled', { enabled: true })
  // The page is loaded again so that it starts with touch turned on.
  await page.reload()
  const tasks = page.getByRole('region', { name: 'Tasks' })
  const card = (name: string) => tasks.locator('[data-stage-card]', { hasText: name })
  await card('Task 28').waitFor()
  // The end of a touch is sent with an empty list of points, since no finger is left on the
  // screen.
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', point?: { x: number; y: number }) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints: point ? [point] : [] })
  const scrolled = () => page.evaluate(() => document.querySelector('[data-focus-region="list"]')?.scrollTop ?? 0)

  const from = await centreOf(card('Task 28'))
  await touch('touchStart', from)
  const bar = page.locator('[data-drop-bar]')
  // The finger rests until the bar appears. Moving earlier would scroll the list, as a later step
  // shows.
  await bar.waitFor()
  await touch('touchMove', { x: from.x, y: from.y + 40 })
  await page.screenshot({ path: `${screenshots}/drag-phone.png` })
  const done = await centreOf(bar.getByText('Done'))
  // The finger goes 50, 80 and 100 percent of the way, so that the page sees a movement and not a
  // single jump.
  for (const part of [0.5, 0.8, 1]) {
    await touch('touchMove', { x: from.x + (done.x - from.x) * part, y: from.y + (done.y - from.y) * part })
  }
  // The release counts for the marked target, so the mark has to be there first.
  await page.locator('[data-hot]', { hasText: 'Done' }).waitFor()
  await touch('touchEnd')
  const stages = async () => (await app.listTaskStages()).flatMap(({ explicit }) => explicit?.stage ?? [])
  await expect.poll(stages).toEqual(['done'])
  expect(page.url()).toContain('/dashboard')

  // Held and let go in place, a card opens its menu.
  await touch('touchStart', await centreOf(card('Task 27')))
  // The same wait as for a drag, but with no movement after it, so the release opens the menu.
  await bar.waitFor()
  await touch('touchEnd')
  await page.getByRole('menuitem', { name: 'Progress' }).waitFor()
  await page.screenshot({ path: `${screenshots}/drag-phone-menu.png` })
  await page.keyboard.press('Escape')

  // A finger that doesn't wait scrolls the list.
  const { x, y } = await centreOf(card('Task 24'))
  await touch('touchStart', { x, y })
  // Ten moves of 20 pixels follow the touch directly, without the pause that would lift the card.
  for (let moved = 20; moved <= 200; moved += 20) await touch('touchMove', { x, y: y - moved })
  await touch('touchEnd')
  // The finger travels 200 pixels; the limit of 50 leaves room for a part that doesn't turn into
  // scrolling.
  await expect.poll(scrolled).toBeGreaterThan(50)

  // A board is wider than a phone: it scrolls while a card is held at its edge.
  const tab = (await app.listDashboardViews()).find(({ name }) => name === 'Tasks')
  await app.updateDashboardView(tab!.id, { state: { groupBy: 'progress', view: 'columns' } })
  await page.reload()
  const column = tasks.getByRole('region', { name: 'Development', exact: true })
  await column.waitFor()
  const start = await centreOf(card('Task 29'))
  await touch('touchStart', start)
  await bar.waitFor()
  // The window is 390 pixels wide, so the finger is 8 pixels from its right edge, and the board
  // scrolls with no further movement.
  await touch('touchMove', { x: 382, y: start.y })
  await expect.poll(async () => (await column.boundingBox())!.x).toBeLessThan(100)
  // Away from the edge the scrolling ends, and the column under the finger can be read.
  await touch('touchMove', { x: 200, y: start.y })
  // How far the board got depends on how busy the machine is.
  const reached = await page.locator('section[data-drop-over=accepts]').getAttribute('aria-label')
  await page.screenshot({ path: `${screenshots}/drag-phone-board.png` })
  await touch('touchEnd')
  // The column's label in lower case is the name of its stage, such as 'Development' and
  // 'development'. The other entry is Task 28, dropped on Done earlier.
  await expect.poll(async () => (await stages()).toSorted()).toEqual([reached!.toLowerCase(), 'done'].toSorted())
}, 300_000)

type Target = ReturnType<Page['locator']>

/**
 * Gives the middle of an element in the window's coordinates: a box at x 20 with a width of 100
 * gives 70. The element has to be visible, since without a box the function throws.
 */
async function centreOf(target: Target) {
  // What just appeared may still move the rest of the page.
  await (await target.elementHandle())!.waitForElementState('stable')
  const { height, width, x, y } = (await target.boundingBox())!
  return { x: x + width / 2, y: y + height / 2 }
}
/**
 * The way is split into four moves, so the page gets events in between, as from a hand. The button
 * is left as it is.
 */
async function moveOver(page: Page, target: Target) {
  const { x, y } = await centreOf(target)
  await page.mouse.move(x, y, { steps: 4 })
}
/**
 * Presses in the middle and moves down 12 pixels in three steps, because a press without movement
 * would only be a click. The button stays down, so the caller has to release it, even after
 * Escape.
 */
async function lift(page: Page, target: Target) {
  const { x, y } = await centreOf(target)
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x, y + 12, { steps: 3 })
}
