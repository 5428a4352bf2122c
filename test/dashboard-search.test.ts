/*
 * Drives the dashboard's task search in a browser against a started server, with three tasks
 * launched through the API on a scripted agent. The page is worked by keys and menus, while the
 * API client changes data behind it and confirms what the server stored. The steps build on one
 * another: the stage given to Noted decides what the progress filter leaves, the group Fruit
 * becomes Jam, and Noted is archived only near the end, so their order matters. Lists are polled,
 * because the page catches up with the query and the server in its own time.
 */
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('tasks are found by their notes and conversations, and a typed query, filters and groups are changed from menus', async () => {
  // What `using` holds is released in reverse order when the test ends, also when it fails: the
  // browser first, then the server, and the repository last.
  using repository = await createRepository()
  using scripted = scriptedAgent({ prompts: { Talk: [{ do: 'say', text: 'The marmalade is ready.' }] } })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))
  const launch = (taskName: string, prompt: string) =>
    app.launchTask({
      adapterId: 'custom:a',
      taskName,
      prompt,
      repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: taskName.toLowerCase() }],
    })
  await launch('Talker', 'Talk')
  const { task: noted } = await launch('Noted', 'Write')
  await launch('Other', 'Write')
  // “quinces” stands in no task name or prompt, so a hit on it can only come from this note.
  await app.addTaskContextItem(noted.id, { title: 'Plan', content: 'Buy quinces.' })

  await page.goto(`${server.origin}/#/dashboard`)
  const tasks = page.getByRole('region', { name: 'Tasks' })
  // Five letters cut off whatever else the link of a row says: “Noted” and “Other” stay whole, and
  // “Talker” becomes “Talke”.
  const names = () => tasks.getByRole('link').evaluateAll((links) => links.map((link) => link.textContent?.slice(0, 5)))
  await tasks.getByRole('link', { name: /Other/ }).waitFor()
  const field = page.getByRole('combobox', { name: 'Find a task' })
  const type = async (text: string) => {
    // The shortcut has to leave the old query selected, or Delete would not clear it and the new
    // text would be joined to it.
    await page.keyboard.press('ControlOrMeta+F')
    await page.keyboard.press('Delete')
    await page.keyboard.type(text)
  }
  await type('quinces')
  await expect.poll(names).toEqual(['Noted'])
  await tasks.getByText('In notes').waitFor()
  await page.screenshot({ path: '.cache/screenshots/dashboard-found-in.png' })
  // What somebody types changes nothing above the page.
  await page.waitForURL(/quinces/)
  const tab = page.getByRole('tab', { name: /^Tasks/, selected: true })
  expect(await tab.getAttribute('aria-label')).not.toContain('1 task')
  await type('marmalade')
  // The word is only in the scripted reply of the agent, which may still be on its way, hence the
  // longer wait.
  await expect.poll(names, { timeout: 60_000 }).toEqual(['Talke'])
  await tasks.getByText('In conversations').waitFor()

  // A filter is written with what is suggested, and then changed in the menu.
  await type('pro')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.keyboard.type('exp')
  await page.getByRole('option', { name: 'Exploration, 3 matches' }).waitFor()
  await page.keyboard.press('Tab')
  await expect.poll(names).toHaveLength(3)
  expect(await field.inputValue()).toBe('progress:exploration ')
  await app.setTaskStage(noted.id, 'review')
  await expect.poll(names).toHaveLength(2)
  await page.getByRole('button', { name: /^View options/ }).press('Enter')
  const facet = page.getByRole('menuitem', { name: 'Progress Exploration' })
  await facet.press('ArrowRight')
  // Shift+Enter turns the filter round. Two of the three tasks are still in exploration, so
  // leaving those out shows just Noted, which was moved to review.
  await page.getByRole('menuitemcheckbox', { name: /^Exploration/ }).press('Shift+Enter')
  await expect.poll(names).toEqual(['Noted'])
  await page.screenshot({ path: '.cache/screenshots/dashboard-filters.png' })
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  expect(await field.inputValue()).toBe('-progress:exploration')
  await type('progress:moon')
  await page.getByText('moon isn’t one of').waitFor()
  await page.screenshot({ path: '.cache/screenshots/dashboard-search-problem.png' })
  await page.getByRole('button', { name: 'Clear the search' }).click()
  await expect.poll(names).toHaveLength(3)

  // A group is made from a row, named anew at its heading, and left again from the palette.
  await tasks.getByRole('link', { name: /^Other/ }).focus()
  // The key acts on the focused row, so the focus on Other has to come first.
  await page.keyboard.press('g')
  await page.getByRole('menuitem', { name: 'New group' }).press('Enter')
  await page.getByRole('textbox', { name: 'Name' }).fill('Fruit')
  await page.keyboard.press('Enter')
  await expect.poll(async () => (await app.listTaskGroups()).map(({ name }) => name)).toEqual(['Fruit'])
  await tasks.getByRole('link', { name: /^Other.*Fruit/ }).waitFor()
  await tasks.getByRole('link', { name: /^Other/ }).focus()
  // This puts the rows under headings of their groups. The next step needs the heading of Fruit
  // for its menu.
  await page.keyboard.press('Shift+G')
  await tasks.getByRole('button', { name: /^Fruit/ }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Edit “Fruit”' }).click()
  await page.getByRole('textbox', { name: 'Name' }).fill('Jam')
  await page.keyboard.press('Enter')
  await tasks.getByRole('button', { name: /^Jam/ }).waitFor()
  await page.keyboard.press('ControlOrMeta+Shift+P')
  await page.getByRole('dialog').getByRole('combobox').fill('other')
  // Keys mean the rows that fit what was typed.
  await page.getByRole('option', { name: /^Noted/ }).waitFor({ state: 'detached' })
  // Noted had to be gone first: Alt+Enter acts on the selected option, which could be another row
  // while the list is still unfiltered.
  await page.getByRole('option', { name: /^Other/, selected: true }).waitFor()
  await page.keyboard.press('Alt+Enter')
  await page.getByRole('menuitem', { name: 'Group Jam' }).press('ArrowRight')
  await page.getByRole('menuitem', { name: 'No group' }).press('Enter')
  // `some` gives false once no task at all has a `groupId`, so this covers more than Other.
  await expect.poll(async () => (await app.listTasks()).some(({ groupId }) => groupId)).toBe(false)

  // Work that was put away is not said to be gone.
  await app.archiveTask(noted.id)
  await page.keyboard.press('Escape')
  await type('noted')
  await tasks.getByText('Only archived tasks have these words.').waitFor()
  await tasks.getByRole('button', { name: 'Archived (1)' }).click()
  await page
    .getByRole('region', { name: 'Archived tasks' })
    .getByRole('link', { name: /^Noted/ })
    .waitFor()
}, 300_000)
