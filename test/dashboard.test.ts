import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('the first page shows what each task wants, and how far it is without anybody opening it', async () => {
  using repository = await createRepository()
  using scripted = scriptedAgent({
    prompts: {
      Ask: [{ do: 'tool', call: { title: 'npm test', kind: 'execute' }, permission: {} }],
      Finish: [{ do: 'say', text: 'Done.' }],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))
  await page.goto(`${server.origin}/#/dashboard`)

  const launch = (prompt: string) =>
    app.launchTask({
      adapterId: 'custom:a',
      taskName: prompt,
      prompt,
      repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: prompt.toLowerCase() }],
    })
  await launch('Ask')
  const { task, worktrees } = await launch('Finish')
  const tasks = page.getByRole('region', { name: 'Tasks' })
  await tasks.getByRole('button', { name: /^Needs you\s*1$/ }).waitFor()
  await tasks.getByRole('button', { name: /^Unread\s*1$/ }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/dashboard-buckets.png' })

  // A tab keeps how its tasks are grouped, also for the next page.
  const tabs = page.getByRole('tablist', { name: 'Tabs of the dashboard' })
  await tabs.getByRole('tab', { name: /^Agent graph/ }).click()
  await page.getByRole('slider').fill('2')
  await expect
    .poll(async () => (await app.listDashboardViews()).find(({ name }) => name === 'Agent graph')?.state)
    .toMatchObject({ view: 'graph', graph: { depth: 2 } })
  await page.screenshot({ path: '.cache/screenshots/dashboard-graph.png' })
  await tabs.getByRole('tab', { name: /^Tasks/ }).click()
  await tabs.getByRole('tab', { name: /^Tasks/, selected: true }).waitFor()
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Tasks' }).click()
  const added = tabs.getByRole('tab').nth(3)
  await expect.poll(() => added.getAttribute('aria-selected')).toBe('true')
  await added.dblclick()
  await page.getByRole('textbox', { name: 'Tab name' }).fill('Stages')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: /^View options/ }).click()
  await page.getByRole('menuitem', { name: /^Group by/ }).click()
  await page.getByRole('menuitemradio', { name: 'Progress' }).click()
  await tasks.getByRole('button', { name: /^Exploration/ }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/dashboard-tabs.png' })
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
  await page.getByRole('searchbox', { name: 'Find a task' }).last().fill('fin')
  await page.screenshot({ path: '.cache/screenshots/dashboard-hold.png' })
  await page.getByRole('menuitem', { name: 'Finish' }).click()
  await expect
    .poll(async () => (await app.listTasks()).find(({ name }) => name === 'Ask')?.hold?.wake)
    .toEqual({ on: 'task-done', taskId: task.id })
  await tasks.getByRole('button', { name: /^On hold/ }).click()
  await tasks.getByRole('link', { name: /Ask/ }).focus()
  await page.keyboard.press('h')
  await expect.poll(async () => (await app.listTasks()).find(({ name }) => name === 'Ask')?.hold ?? null).toBe(null)

  await page.keyboard.press('F6')
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('data-focus-region'))).toBe('list')

  // Two tasks stand beside the list, and each is answered there.
  await page.getByRole('button', { name: 'Preview Ask' }).click()
  await page.getByRole('button', { name: 'Preview Finish' }).click()
  const [asks, finished] = ['Ask', 'Finish'].map((name) => page.getByRole('region', { name, exact: true }))
  await asks!.getByRole('button', { name: /Allow/ }).first().click()
  await finished!.getByText('Done.').waitFor()
  await finished!.getByRole('textbox').fill('Thanks')
  await page.keyboard.press('Enter')
  await finished!.getByText('You said: Thanks').waitFor()
  await page.screenshot({ path: '.cache/screenshots/dashboard-panels.png' })
  const widthOf = async (column: typeof asks) => Math.round((await column!.boundingBox())!.width)
  const [evenWidth, edge] = [await widthOf(asks), page.getByRole('separator', { name: 'Width of Ask' })]
  const { x, y, height } = (await edge.boundingBox())!
  await page.mouse.move(x + 4, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + 84, y + height / 2, { steps: 4 })
  await page.mouse.up()
  await expect.poll(() => widthOf(asks)).toBe(evenWidth + 80)
  await page.screenshot({ path: '.cache/screenshots/dashboard-panel-sizes.png' })
  await edge.dblclick()
  await expect.poll(() => widthOf(asks)).toBe(evenWidth)
  await page.keyboard.press('ControlOrMeta+1')
  await expect.poll(() => asks!.evaluate((column) => column.contains(document.activeElement))).toBe(true)
  await page.keyboard.press('ControlOrMeta+Shift+M')
  await finished!.waitFor({ state: 'hidden' })
  await page.screenshot({ path: '.cache/screenshots/dashboard-solo.png' })
  await page.keyboard.press('ControlOrMeta+Shift+M')
  const arrange = async (how: string) => {
    await asks!.getByRole('button', { name: 'More actions' }).click()
    await page.getByRole('menuitem', { name: 'Panel' }).click()
    await page.getByRole('menuitem', { name: how }).click()
  }
  await arrange('Arrange in a grid')
  await edge.waitFor({ state: 'detached' })
  await arrange('Arrange side by side')
  await edge.waitFor()
  // What a tab had open is there again with it.
  await tabs.getByRole('tab', { name: /^Tasks/ }).click()
  await asks!.waitFor({ state: 'detached' })
  await tabs.getByRole('tab', { name: /^Stages/ }).click()
  await finished!.waitFor()
  await asks!.waitFor()

  await repository.git('-C', worktrees[0]!.worktreePath, 'commit', '--allow-empty', '-m', 'Work')
  await expect
    .poll(async () => (await app.listTaskStages()).find(({ taskId }) => taskId === task.id)?.stage, { timeout: 60_000 })
    .toBe('development')
  await tasks.getByRole('button', { name: /^Development/ }).waitFor()

  // An agent is answered from its row. The other task is renamed, picked and archived by keyboard.
  await tabs.getByRole('tab', { name: /^Tasks/ }).click()
  await launch('Ask2')
  await tasks.getByRole('group', { name: 'Answers for Ask2' }).getByRole('button', { name: 'Allow' }).click()
  await tasks.getByRole('button', { name: /^Needs you/ }).waitFor({ state: 'detached' })
  await tasks.getByRole('link', { name: /^Finish/ }).focus()
  await page.keyboard.press('r')
  await page.getByRole('textbox', { name: 'Task name' }).fill('Finished')
  await page.keyboard.press('Enter')
  const renamed = tasks.getByRole('link', { name: /^Finished/ })
  await expect.poll(() => renamed.evaluate((link) => link === document.activeElement)).toBe(true)
  await page.keyboard.press('x')
  await page.getByRole('region', { name: '1 task selected' }).getByRole('button', { name: 'Archive…' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Archive', exact: true }).click()
  await renamed.waitFor({ state: 'detached' })
  // The focus has gone on to what is left.
  await expect.poll(() => tasks.evaluate((region) => region.contains(document.activeElement))).toBe(true)

  // On a phone a panel stands in place of the list, which is there again once the task is deleted elsewhere.
  await page.setViewportSize({ width: 390, height: 800 })
  const last = (await app.listTasks()).find(({ name }) => name === 'Ask2')!
  await page.goto(`${server.origin}/#/dashboard?item=${last.id}`)
  const panel = page.getByRole('region', { name: 'Ask2', exact: true })
  await panel.waitFor()
  await tasks.waitFor({ state: 'hidden' })
  await app.deleteTask(last.id, {})
  await panel.waitFor({ state: 'detached' })
  await tasks.waitFor()
  await page.reload()
  await tasks.waitFor()
}, 300_000)
