/*
 * Runs the dashboard in a browser against a started server, in three tests that each have their
 * own server and sign-in. Tasks come from the API client, in the first two tests with a scripted
 * agent behind them, and the page is then worked by mouse and keyboard. Results are read from the
 * page or from the server, depending on whether a step is about what is shown or what is kept.
 * Within a test the state carries on: tabs, open panels, widths and the selection made by one step
 * are what the next one starts from, so steps can't be moved on their own.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { hasUnreadReply } from '#ui/session/view/status/session-facts.ts'
import { startBrowser } from './kit/browser.ts'
import { previewTask } from './kit/preview-task.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('the first page shows what each task wants, and how far it is without anybody opening it', async () => {
  using repository = await createRepository()
  // The two scripts give the two states the list has to tell apart: Ask stops at a permission
  // request and counts under “Needs you”, while Finish replies at once and counts under “Unread”.
  using scripted = scriptedAgent({
    prompts: {
      Ask: [{ do: 'tool', call: { title: 'npm test', kind: 'execute' }, permission: {} }],
      Finish: [{ do: 'say', text: 'Done.' }],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  // The API client uses the token of the signed-in page, so the page and the client work as the
  // same session.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { agent, app } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))
  await page.goto(`${server.origin}/#/dashboard`)

  // One word serves as task name, prompt and, in lower case, branch: “Ask” picks the script of
  // that name and works on the branch “ask”. Every launch therefore needs a word of its own.
  const launch = (prompt: string) =>
    app.launchTask({
      adapterId: 'custom:a',
      taskName: prompt,
      prompt,
      repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: prompt.toLowerCase() }],
    })
  await launch('Ask')
  // The task and its worktree are kept for later: the hold, the session lookup and the commit all
  // refer to them.
  const { task, worktrees } = await launch('Finish')
  const tasks = page.getByRole('region', { name: 'Tasks' })
  // The closing `$` makes the count exact. Without it, “Needs you 12” would pass as well.
  await tasks.getByRole('button', { name: /^Needs you\s*1$/ }).waitFor()
  await tasks.getByRole('button', { name: /^Unread\s*1$/ }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/dashboard-buckets.png' })

  // A tab keeps how its tasks are grouped, also for the next page.
  const tabs = page.getByRole('tablist', { name: 'Tabs of the dashboard' })
  await tabs.getByRole('tab', { name: /^Agent graph/ }).click()
  await page.getByRole('slider').fill('2')
  // The slider is moved on the page, but the depth is read from the server, which shows that the
  // state of the tab was saved and not only drawn.
  await expect
    .poll(async () => (await app.listDashboardViews()).find(({ name }) => name === 'Agent graph')?.state)
    .toMatchObject({ view: 'graph', graph: { depth: 2 } })
  await page.screenshot({ path: '.cache/screenshots/dashboard-graph.png' })
  await tabs.getByRole('tab', { name: /^Tasks/ }).click()
  await tabs.getByRole('tab', { name: /^Tasks/, selected: true }).waitFor()
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Tasks' }).click()
  // `nth` counts from zero, so this is the fourth tab. The locator goes by position, which lets it
  // follow the tab through its new name.
  const added = tabs.getByRole('tab').nth(3)
  await expect.poll(() => added.getAttribute('aria-selected')).toBe('true')
  await added.dblclick()
  await page.getByRole('textbox', { name: 'Tab name' }).fill('Stages')
  await page.keyboard.press('Enter')
  // The keyboard goes on from the tab.
  await expect.poll(() => added.evaluate((tab) => tab === document.activeElement)).toBe(true)
  await page.getByRole('button', { name: /^View options/ }).click()
  await page.getByRole('menuitem', { name: /^Group by/ }).click()
  await page.getByRole('menuitemradio', { name: 'Progress' }).click()
  await tasks.getByRole('button', { name: /^Exploration/ }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/dashboard-tabs.png' })
  // The new view is the last in the server's list, so `at(-1)` finds it without its id.
  // `toMatchObject` leaves room for other fields in the state.
  await expect
    .poll(async () => (await app.listDashboardViews()).at(-1))
    .toMatchObject({ name: 'Stages', state: { groupBy: 'progress' } })
  await added.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Icon' }).hover()
  await page.getByRole('menuitemradio', { name: 'Rocket' }).click()
  await expect.poll(async () => (await app.listDashboardViews()).at(-1)?.icon).toBe('rocket')
  await added.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Position' }).hover()
  await page.getByRole('menuitemradio', { name: 'At the side' }).click()
  await expect.poll(() => tabs.getAttribute('aria-orientation')).toBe('vertical')
  await page.screenshot({ path: '.cache/screenshots/dashboard-rail.png' })
  await tabs.getByRole('tab', { name: /^Tasks/ }).click()
  await tasks.getByRole('button', { name: /^Needs you/ }).waitFor()
  // Stages groups by progress and Tasks by what is wanted. After the reload, Tasks must still have
  // its own grouping, untouched by the change in the other tab.
  await page.reload()
  await tasks.getByRole('button', { name: /^Needs you/ }).waitFor()
  await tabs.getByRole('tab', { name: /^Stages/ }).click()
  await page.getByRole('combobox', { name: 'Find a task' }).fill('fin')
  await tasks.getByRole('link', { name: /Ask/ }).waitFor({ state: 'detached' })

  // One task waits until the other one is done, by the menu of its row.
  await page.getByRole('combobox', { name: 'Find a task' }).fill('')
  await tasks.getByRole('link', { name: /Ask/ }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Progress' }).click()
  await page.getByRole('menuitem', { name: 'On hold' }).click()
  await page.getByRole('menuitem', { name: 'Until another task is done' }).click()
  // More than one search box can match this name while the menu is open. The one of the menu comes
  // last in the document.
  await page.getByRole('searchbox', { name: 'Find a task' }).last().fill('fin')
  await page.screenshot({ path: '.cache/screenshots/dashboard-hold.png' })
  await page.getByRole('menuitem', { name: 'Finish' }).click()
  // The hold has to name the id of Finish, not its text, so renaming that task later would not
  // break the link.
  await expect
    .poll(async () => (await app.listTasks()).find(({ name }) => name === 'Ask')?.hold?.wake)
    .toEqual({ on: 'task-done', taskId: task.id })
  await tasks.getByRole('button', { name: /^On hold/ }).click()
  await tasks.getByRole('link', { name: /Ask/ }).focus()
  await page.keyboard.press('h')
  // A hold that is absent and one that is null both count as released. `?? null` makes them the
  // same value for the comparison.
  await expect.poll(async () => (await app.listTasks()).find(({ name }) => name === 'Ask')?.hold ?? null).toBe(null)

  await page.keyboard.press('F6')
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('data-focus-region'))).toBe('list')

  // Two tasks stand beside the list, and each is answered there.
  for (const name of ['Ask', 'Finish']) await previewTask(page, name)
  // `exact` keeps “Ask” from matching longer names that begin with it. Locators look the element
  // up at each use, so these two stay usable after their panels were closed and opened again.
  const [asks, finished] = ['Ask', 'Finish'].map((name) => page.getByRole('region', { name, exact: true }))
  await asks!.getByRole('button', { name: /Allow/ }).first().click()
  await finished!.getByText('Done.').waitFor()
  await finished!.getByRole('textbox').fill('Thanks')
  await page.keyboard.press('Enter')
  await finished!.getByText('You said: Thanks').waitFor()
  await page.screenshot({ path: '.cache/screenshots/dashboard-panels.png' })

  // A panel that is out of sight reads nothing, and has its draft when the person comes back.
  await finished!.getByRole('textbox').fill('A draft')
  // Four more panels are needed to push Finish out of view. They are plain tasks made without a
  // launch.
  const far = await Promise.all(['Far 1', 'Far 2', 'Far 3', 'Far 4'].map((name) => app.createTask(name, '')))
  for (const { name } of far) await previewTask(page, name)
  // A right edge below zero means that the whole panel lies to the left of the window, so no part
  // of it can count as seen.
  await expect.poll(() => finished!.evaluate((column) => column.getBoundingClientRect().right < 0)).toBe(true)
  // The session is fetched anew at each call, because whether a reply is unread changes on the
  // server between the checks.
  const replied = async () => (await agent.listSessions()).find(({ taskId }) => taskId === task.id)!
  // The prompt goes through the API, as typing it would bring the panel into view. The reply must
  // stay unread until the shortcut for the second panel shows it.
  await agent.sendPrompt((await replied()).id, 'Finish')
  await expect.poll(async () => hasUnreadReply(await replied())).toBe(true)
  await page.keyboard.press('ControlOrMeta+2')
  await expect.poll(async () => hasUnreadReply(await replied())).toBe(false)
  expect(await finished!.getByRole('textbox').textContent()).toBe('A draft')
  // The draft and the extra tasks are removed so that the measuring below starts with just the two
  // panels. Far 4 is deleted last, so its panel is the one to wait for.
  await finished!.getByRole('textbox').fill('')
  for (const { id } of far) await app.deleteTask(id, {})
  await page.getByRole('region', { name: 'Far 4', exact: true }).waitFor({ state: 'detached' })
  // Boxes can have fractions of a pixel, so widths are rounded before they are compared.
  const widthOf = async (column: typeof asks) => Math.round((await column!.boundingBox())!.width)
  const [evenWidth, edge] = [await widthOf(asks), page.getByRole('separator', { name: 'Width of Ask' })]
  const { x, y, height } = (await edge.boundingBox())!
  // The pointer takes the edge 4 pixels in and lets go at 84, which is 80 pixels further. The
  // panel must therefore be exactly 80 wider than before. The four steps send moves in between, as
  // a hand would.
  await page.mouse.move(x + 4, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + 84, y + height / 2, { steps: 4 })
  await page.mouse.up()
  await expect.poll(() => widthOf(asks)).toBe(evenWidth + 80)
  await page.screenshot({ path: '.cache/screenshots/dashboard-panel-sizes.png' })
  // A double click on the edge gives the even width back, which undoes the drag for the steps that
  // follow.
  await edge.dblclick()
  await expect.poll(() => widthOf(asks)).toBe(evenWidth)
  await page.keyboard.press('ControlOrMeta+1')
  await expect.poll(() => asks!.evaluate((column) => column.contains(document.activeElement))).toBe(true)
  // The same keys switch the single view on here and off again further down. In between, a panel
  // that isn't shown is hidden.
  await page.keyboard.press('ControlOrMeta+Shift+M')
  await finished!.waitFor({ state: 'hidden' })
  await page.screenshot({ path: '.cache/screenshots/dashboard-solo.png' })
  // Whatever the person goes to next has the whole view, also after a look at its own page.
  await page.keyboard.press('ControlOrMeta+2')
  await finished!.waitFor()
  await asks!.waitFor({ state: 'hidden' })
  await expect.poll(() => finished!.evaluate((column) => column.contains(document.activeElement))).toBe(true)
  await finished!.getByRole('button', { name: 'Finish', exact: true }).click()
  await page.waitForURL(/task-detail/)
  await page.goBack()
  await finished!.waitFor()
  // `isVisible` answers at once and doesn't wait. It can be trusted here only because Finish has
  // already been waited for.
  expect(await asks!.isVisible()).toBe(false)
  await page.keyboard.press('ControlOrMeta+Shift+M')
  await asks!.waitFor()
  const arrange = async (how: string) => {
    await asks!.getByRole('button', { name: 'More actions' }).click()
    await page.getByRole('menuitem', { name: 'Panel' }).click()
    await page.getByRole('menuitem', { name: how }).click()
  }
  await arrange('Arrange in a grid')
  // Only panels side by side have an edge to drag, so the separator leaving and returning tells
  // which arrangement is on.
  await edge.waitFor({ state: 'detached' })
  await arrange('Arrange side by side')
  await edge.waitFor()
  const chooseLayout = async (layout: string) => {
    await page.getByRole('button', { name: /^View options/ }).click()
    await page.getByRole('menuitemradio', { name: layout }).click()
  }
  // What a tab had open is there again with it.
  await tabs.getByRole('tab', { name: /^Tasks/ }).click()
  await asks!.waitFor({ state: 'detached' })
  await tabs.getByRole('tab', { name: /^Stages/ }).click()
  await finished!.waitFor()
  await asks!.waitFor()

  // An empty commit on the branch of the task is enough to move it from exploration to
  // development. It is made outside the app, which has to notice it by itself, so the wait is
  // longer.
  await repository.git('-C', worktrees[0]!.worktreePath, 'commit', '--allow-empty', '-m', 'Work')
  await expect
    .poll(async () => (await app.listTaskStages()).find(({ taskId }) => taskId === task.id)?.stage, { timeout: 60_000 })
    .toBe('development')
  await tasks.getByRole('button', { name: /^Development/ }).waitFor()

  // An agent is answered from its row. The other task is renamed, picked and archived by keyboard.
  await tabs.getByRole('tab', { name: /^Tasks/ }).click()
  await launch('Ask2')
  const waiting = page.getByRole('region', { name: 'Ask2', exact: true })
  // The request must have arrived before F8 is pressed below, since that key leads to a task that
  // waits for an answer.
  await tasks.getByRole('group', { name: 'Answers for Ask2' }).waitFor()
  // A graph has no place for a panel: the task comes on its own page, or beside a list where the person wants it there.
  await tabs.getByRole('tab', { name: /^Stages/ }).click()
  await finished!.waitFor()
  await chooseLayout('Graph')
  await finished!.waitFor({ state: 'detached' })
  await page.keyboard.press('F8')
  await page.waitForURL(/task-detail/)
  await page.goBack()
  // The value is JSON text, so the string needs its own quotes inside the literal.
  await app.setSetting('tasks.openTarget', '"panel"')
  // The wait is set up before the reload, because a response that came before anybody listened
  // would be missed. Pressing F8 before the settings are read could still open the task on its own
  // page.
  const settingsRead = page.waitForResponse('**/api/settings')
  await page.reload()
  await settingsRead
  await page.getByRole('slider').waitFor()
  await page.keyboard.press('F8')
  await waiting.waitFor()
  // The graph can't hold the panel, so F8 has to change to the Tasks tab as well as open it.
  await tabs.getByRole('tab', { name: /^Tasks/, selected: true }).waitFor()
  await waiting.getByRole('button', { name: 'Close' }).click()

  await tasks.getByRole('group', { name: 'Answers for Ask2' }).getByRole('button', { name: 'Allow' }).click()
  // The request of Ask was allowed earlier in its panel, so Ask2 is the last one waiting and the
  // whole heading goes away.
  await tasks.getByRole('button', { name: /^Needs you/ }).waitFor({ state: 'detached' })
  await tasks.getByRole('link', { name: /^Finish/ }).focus()
  await page.keyboard.press('r')
  await page.getByRole('textbox', { name: 'Task name' }).fill('Finished')
  await page.keyboard.press('Enter')
  const renamed = tasks.getByRole('link', { name: /^Finished/ })
  // The renamed row must have the focus again, or the next key would not reach it.
  await expect.poll(() => renamed.evaluate((link) => link === document.activeElement)).toBe(true)
  await page.keyboard.press('x')
  await page.getByRole('region', { name: '1 task selected' }).getByRole('button', { name: 'Archive…' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Archive', exact: true }).click()
  await renamed.waitFor({ state: 'detached' })
  // The focus has gone on to what is left.
  await expect.poll(() => tasks.evaluate((region) => region.contains(document.activeElement))).toBe(true)

  // On a phone a panel stands in place of the list, which is there again once the task is deleted elsewhere.
  await page.setViewportSize({ width: 390, height: 800 })
  // The id is looked up by name, since the launch of Ask2 didn't keep its result.
  const last = (await app.listTasks()).find(({ name }) => name === 'Ask2')!
  await page.goto(`${server.origin}/#/dashboard?item=${last.id}`)
  const panel = page.getByRole('region', { name: 'Ask2', exact: true })
  await panel.waitFor()
  // The list is hidden, not removed, while the panel stands in its place. After the deletion the
  // panel is expected to be gone from the document.
  await tasks.waitFor({ state: 'hidden' })
  await app.deleteTask(last.id, {})
  await panel.waitFor({ state: 'detached' })
  await tasks.waitFor()
  await page.reload()
  await tasks.waitFor()
}, 300_000)

test('who presses an answer while another agent begins to ask allows nothing unread', async () => {
  using repository = await createRepository()
  // The title is both the text shown with the request and what the observer below looks for, so
  // each request needs a different one. `as const` keeps the literal types of the steps.
  const ask = (title: string) => [{ do: 'tool', call: { title, kind: 'execute' }, permission: {} } as const]
  using scripted = scriptedAgent({ prompts: { Look: ask('ls'), Clean: ask('rm -rf build') } })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { agent, app } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))
  await page.goto(`${server.origin}/#/dashboard?seg=tasks`)
  const launch = (prompt: string) =>
    app.launchTask({
      adapterId: 'custom:a',
      taskName: prompt,
      prompt,
      repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: prompt.toLowerCase() }],
    })
  // Gives the labels of the sessions that still wait, read from the server. A press that was taken
  // as an answer would remove its label here.
  const waiting = async () =>
    (await agent.listSessions()).filter(({ state }) => state === 'waiting').map(({ label }) => label)
  const answersOf = (name: string) => page.getByRole('group', { name: `Answers for ${name}` })
  // Where the tasks aren't listed, notices ask.
  const elsewhere = await page.context().newPage()
  await elsewhere.goto(`${server.origin}/#/dashboard?seg=insights`)
  // The second page must be ready before the launch, so that it is there to show the notice when
  // the request comes.
  await elsewhere.getByRole('region', { name: 'Agents and models' }).waitFor()

  await launch('Look')
  await elsewhere.getByText('Look: Needs your permission').waitFor()
  // A trial click waits until the button could be pressed but doesn't press it. This way Look is
  // known to be answerable before the race, and still unanswered.
  await answersOf('Look').getByRole('button', { name: 'Allow' }).click({ trial: true })
  /** Presses all answers at such places in the moment in which one of them shows the next request. */
  const pressAtOnce = (of: Page, places: string) =>
    of.evaluate(
      (selector) =>
        new Promise<number>((resolve) => {
          // The callback runs right after the change to the document, before the browser can paint
          // it. That is the worst moment for a press: the button is there, but nobody can have
          // read the request.
          const changes = new MutationObserver(() => {
            const shown = [...document.querySelectorAll(selector)]
            if (!shown.some(({ textContent }) => textContent.includes('rm -rf build'))) return
            // The observer stops before anything is pressed, so changes caused by the clicks can't
            // start a second round.
            changes.disconnect()
            const buttons = shown.flatMap((place) => [...place.querySelectorAll('button')])
            // Only buttons that say exactly “Allow” are pressed. The count goes back to the test,
            // so a run in which nothing was pressed can't pass unnoticed.
            const answers = buttons.filter(({ textContent }) => textContent === 'Allow')
            for (const answer of answers) answer.click()
            resolve(answers.length)
          })
          // `characterData` also catches a request whose text is replaced within an existing
          // element, which adds no node.
          changes.observe(document.body, { childList: true, subtree: true, characterData: true })
        }),
      places,
    )
  // Both observers are started before Clean is launched and are not awaited yet. Awaiting them
  // here would never end, as the text they look for comes only with that launch.
  const pressed = Promise.all([
    pressAtOnce(page, '[data-stage-card]'),
    pressAtOnce(elsewhere, '[data-sonner-toast]:first-child'),
  ])
  await launch('Clean')
  // The list has two answers to press, those of Look and Clean, and the other page has one in its
  // first notice.
  expect(await pressed).toEqual([2, 1])
  // That this button is still there shows that the hasty press didn't answer Look either. After
  // this unhurried click Clean alone must be waiting; an empty list would mean that an unread
  // request had been allowed.
  await answersOf('Look').getByRole('button', { name: 'Allow' }).click()
  await expect.poll(waiting).toEqual(['Clean'])
})

test('a search hides no task that is asked for, and the next start finds the dashboard as it was', async () => {
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  for (const name of ['Ask', 'Ask2', 'Finish']) await app.createTask(name, '')
  await page.goto(`${server.origin}/#/dashboard?seg=tasks`)
  const tabs = page.getByRole('tablist', { name: 'Tabs of the dashboard' })
  const tasks = page.getByRole('region', { name: 'Tasks' })
  await tasks.getByRole('link', { name: /^Ask2/ }).waitFor()
  // The view is made through the API while the page is open, so its tab has to appear without a
  // reload.
  await app.createDashboardView({ type: 'tasks', name: 'Stages', state: { groupBy: 'progress' } })

  // The palette leads to a row, also from a search that leaves it out.
  await page.getByRole('combobox', { name: 'Find a task' }).fill('fin')
  await tasks.getByRole('link', { name: /^Ask2/ }).waitFor({ state: 'detached' })
  await page.keyboard.press('F1')
  const found = page.getByRole('dialog', { name: 'Go to' })
  await found.getByRole('combobox').fill('Ask2')
  // `aria-busy=false` waits for a finished search, so that the selected option belongs to “Ask2”
  // and not to an earlier list.
  const results = found.locator('[role=listbox][aria-busy=false]').getByRole('group', { name: 'Tasks' })
  await results.getByRole('option', { name: /Ask2/, selected: true }).waitFor()
  await page.keyboard.press('Alt+Enter')
  await page.getByRole('menuitem', { name: 'Show in the list' }).click()
  // The query “fin” leaves Ask2 out, so its row can only get the focus if the search gives way to
  // it.
  await expect
    .poll(() => tasks.getByRole('link', { name: /^Ask2/ }).evaluate((link) => link === document.activeElement))
    .toBe(true)
  // What is done is cleaned up together, and the next start finds the rest as it was.
  for (const name of ['Old', 'Older']) await app.setTaskStage((await app.createTask(name, '')).id, 'done')
  // The count of two makes sure that both new tasks have arrived before the cleanup picks them. A
  // cleanup begun earlier would have a different name from the one awaited below.
  await tasks.getByRole('button', { name: /^Done\s*2$/ }).hover()
  await tasks.getByRole('button', { name: 'Clean up Done' }).click()
  const cleanup = page.getByRole('region', { name: '2 of 2 in “Done” selected' })
  // Other tasks open as ever meanwhile, and so does the list of another tab.
  await cleanup.waitFor()
  await tasks.getByRole('link', { name: /^Finish/ }).click()
  await page.waitForURL(/task-detail/)
  await page.goBack()
  await cleanup.waitFor()
  await tabs.getByRole('tab', { name: /^Tasks/ }).click()
  await cleanup.waitFor({ state: 'detached' })
  // The selection belongs to its tab: it is gone while Tasks is shown, and here with both tasks
  // still picked. The archiving relies on that.
  await tabs.getByRole('tab', { name: /^Stages/ }).click()
  await cleanup.getByRole('button', { name: 'Archive…' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Archive', exact: true }).click()
  await cleanup.waitFor({ state: 'detached' })
  const archived = async () => (await app.listTasks()).filter(({ status }) => status === 'archived').length
  await expect.poll(archived).toBe(2)
  await tabs.getByRole('tab', { name: /^Stages/ }).click()
  for (const name of ['Ask', 'Finish']) await previewTask(page, name)
  const asks = page.getByRole('region', { name: 'Ask', exact: true })
  await asks.waitFor()
  const explored = tasks.getByRole('button', { name: /^Exploration/ })
  await explored.click()
  await expect.poll(() => explored.getAttribute('aria-expanded')).toBe('false')
  // Restarting the server and reloading the page leave only what was stored. The open panel, the
  // chosen tab and the closed heading all have to come from there.
  await server.restart()
  await page.reload()
  await asks.waitFor()
  await tabs.getByRole('tab', { name: /^Stages/, selected: true }).waitFor()
  await expect.poll(() => explored.getAttribute('aria-expanded')).toBe('false')

  // In a narrow window one press leads back to the list, and all panels are there again once there is room.
  await page.setViewportSize({ width: 390, height: 800 })
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await tasks.waitFor()
  // The last task can be picked too, whatever covers the end of the list. With Shift, all up to there are.
  await explored.click()
  await tasks.getByRole('link', { name: /^Finish/ }).focus()
  // This row is where the range starts. The click with Shift on the last checkbox takes everything
  // between, which makes three: Ask, Ask2 and Finish, as Old and Older are archived.
  await page.keyboard.press('x')
  await page.getByRole('region', { name: '1 task selected' }).waitFor()
  const last = tasks.getByRole('checkbox').last()
  await last.click({ modifiers: ['Shift'] })
  await page.getByRole('region', { name: '3 tasks selected' }).getByRole('button', { name: 'Clear' }).click()
  await page.setViewportSize({ width: 1280, height: 720 })
  // Nothing opens the panel again here; the wider window alone has to bring it back.
  await asks.waitFor()

  // The edge of a column stays below the pointer, also where the column begins out of sight.
  await previewTask(page, 'Ask2')
  // The third panel moves the row of panels to the left. The drag must start only after Ask has
  // moved, or the measured edge would be out of date.
  await expect.poll(async () => (await asks.boundingBox())!.x).toBeLessThan(300)
  // With Ask2 open too, the name without `exact` would match both edges.
  const edge = page.getByRole('separator', { name: 'Width of Ask', exact: true })
  const { x, y } = (await edge.boundingBox())!
  await page.mouse.move(x + 4, y + 300)
  await page.mouse.down()
  await page.mouse.move(x + 64, y + 300, { steps: 4 })
  // Measured while the button is still down: from 4 to 64 is 60 pixels, and the edge must have
  // moved just as far.
  await expect.poll(async () => Math.round((await edge.boundingBox())!.x - x)).toBe(60)
  await page.mouse.up()

  // Who deletes a tab goes on at the one beside it.
  await tabs.getByRole('tab', { name: /^Stages/ }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete tab' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete tab' }).click()
  const graph = tabs.getByRole('tab', { name: /^Agent graph/, selected: true })
  // The focus has to move along with the selection, or the keyboard would be left without a place
  // once the deleted tab is gone.
  await expect.poll(() => graph.evaluate((tab) => tab === document.activeElement)).toBe(true)
}, 300_000)
