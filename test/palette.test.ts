/*
 * Leads the command palette through its uses by keyboard: answering a permission, finding tasks
 * and files, running commands, changing a shortcut, and passing on a number or a question. The two
 * tasks are started through the API, one that asks for permission twice and one that just speaks.
 * The steps build on one another in one page, so each has to leave the palette as the next one
 * expects it. Most of them wait for the highlighted row before Enter, since that row is what Enter
 * acts on.
 */
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('one key leads to tasks, files, chats and commands, and answers what waits', async () => {
  using repository = await createRepository({ 'src/axle.ts': 'export const axle = 1\n' })
  // The cart's two permissions follow each other, so the second appears once the first has been
  // answered.
  using scripted = scriptedAgent({
    prompts: {
      'Mend the cart': [
        { do: 'tool', call: { title: 'npm publish', kind: 'execute' }, permission: {} },
        { do: 'tool', call: { title: 'rm cart', kind: 'execute' }, permission: {} },
      ],
      'Paint the boat': [{ do: 'say', text: 'The hull is turquoise.' }],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { agent, app } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  // Trust is given beforehand, so the launches need no question in the page.
  await app.updateRepo(repoId, { trusted: true })
  // The agent's id `a` is what the launches name as `custom:a`.
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))
  // The branch is the task's name in lower case, `Boat` giving `boat`, so the two tasks get
  // separate branches in the one repository.
  const launch = (taskName: string, prompt: string) =>
    app.launchTask({
      adapterId: 'custom:a',
      taskName,
      prompt,
      repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: taskName.toLowerCase() }],
    })
  const { task: boat } = await launch('Boat', 'Paint the boat')
  const { task: cart } = await launch('Cart', 'Mend the cart')
  // Pictures are for looking at; nothing compares them, and a later run writes over them.
  const picture = (name: string) => page.screenshot({ path: `.cache/screenshots/palette-${name}.png` })
  const palette = page.getByRole('dialog', { name: 'Go to' })
  // Matches only while the list is not busy. A row that is still highlighted from the previous
  // search is therefore not mistaken for the result of the new one.
  const highlighted = palette.locator('[role=listbox][aria-busy=false]').getByRole('option', { selected: true })

  // The permission is granted from here, by keys alone.
  await page.getByText('1 needs you').waitFor()
  await page.keyboard.press('F1')
  await palette.getByRole('group', { name: 'Needs you' }).getByText('npm publish').waitFor()
  await expect.poll(() => highlighted.textContent()).toContain('Cart')
  await picture('waiting')
  await page.keyboard.press('Alt+Enter')
  await page
    .getByRole('menuitem', { name: /^Allow/ })
    .first()
    .waitFor()
  await picture('answers')
  // Closes the menu alone. The palette stays open, and the next steps need it.
  await page.keyboard.press('Escape')
  await page.getByRole('menu').waitFor({ state: 'detached' })

  // Answered elsewhere, it makes way for the next one. A key that was meant for the first doesn't grant the second.
  const countAnswers = () =>
    scripted.log().filter(({ kind, text }) => kind === 'line' && text.includes('"optionId"')).length
  const session = (await agent.listSessions()).find(({ taskId }) => taskId === cart.id)!
  const asked = session.pendingRequests!.find((request) => request.kind === 'permission')!
  // The id is the agent's own choice, so the option is found by its kind.
  const { optionId } = asked.options.find(({ kind }) => kind === 'allow_once')!
  await agent.answerRequest(session.id, asked.requestId, { kind: 'permission', optionId })
  await palette.getByRole('group', { name: 'Needs you' }).getByText('rm cart').waitFor()
  // Pressed right after the rows have changed, as by somebody who still means `npm publish`.
  await page.keyboard.press('Control+Enter')
  // Pointing at the row makes it a deliberate choice, after which the same key may grant it.
  await palette.getByRole('option', { name: /rm cart/ }).hover()
  await expect.poll(() => highlighted.textContent()).toContain('rm cart')
  // The one answer is that of the API call above; the key press added none. The next press brings
  // the count to two.
  expect(countAnswers()).toBe(1)
  await page.keyboard.press('Control+Enter')
  await expect.poll(countAnswers).toBe(2)

  await page.keyboard.type('boa')
  await expect.poll(() => highlighted.textContent()).toContain('Boat')
  await picture('tasks')
  await page.keyboard.press('Enter')
  await page.waitForURL((url) => url.hash.startsWith(`#/task-detail/${boat.id}`))

  await page.keyboard.press('Control+p')
  await page.keyboard.type('axle')
  await palette.getByRole('option', { name: /axle\.ts/ }).waitFor()
  await picture('files')
  await page.keyboard.press('Alt+Enter')
  const copyPath = page.getByRole('menuitem', { name: /^Copy/ }).first()
  await copyPath.waitFor()
  await page.keyboard.press('Escape')
  // The menu has to be gone before the focus is checked, since it gives the focus back on closing.
  // Without that, the following keys would miss the search field.
  await copyPath.waitFor({ state: 'detached' })
  const search = palette.getByRole('combobox')
  const searchHasFocus = () => expect.poll(() => search.evaluate((field) => field.matches(':focus'))).toBe(true)
  await searchHasFocus()
  await page.keyboard.press('Alt+s')
  await page.getByRole('menuitemradio', { name: 'Everywhere' }).click()
  // The button shows the new range, and the file has to be found in it as well before Enter opens
  // it.
  await palette.getByRole('button', { name: 'Search in: Everywhere' }).waitFor()
  await palette
    .getByRole('option', { name: /axle\.ts/ })
    .first()
    .waitFor()
  await searchHasFocus()
  await page.keyboard.press('Enter')
  await page.getByText('export const axle = 1').first().waitFor()
  await page.keyboard.press('Escape')

  await page.keyboard.press('F1')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.type('new task')
  await expect.poll(() => highlighted.textContent()).toContain('New task')
  // The button is hidden from the accessibility tree, and a search by role would pass it over
  // without `includeHidden`.
  await palette.getByRole('button', { name: 'Change shortcut', includeHidden: true }).click()
  const shortcut = page.getByRole('dialog', { name: 'New task' })
  await shortcut.getByRole('button', { name: 'Change' }).first().click()
  // The dialog records this combination instead of carrying it out.
  await page.keyboard.press('Control+Shift+F9')
  await shortcut.getByText('F9').waitFor()
  await picture('shortcut')
  await page.keyboard.press('Escape')
  await shortcut.waitFor({ state: 'detached' })
  // The row behind the dialog shows the new key without the palette being opened again.
  await expect.poll(() => highlighted.textContent()).toContain('F9')
  await picture('commands')
  await expect.poll(() => search.evaluate((field) => field.matches(':focus'))).toBe(true)
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').getByRole('textbox').first().waitFor()
  await page.keyboard.press('Escape')

  const scheme = () => page.evaluate(() => getComputedStyle(document.documentElement).colorScheme)
  // Whatever the page began with, the second round has to change it, because the first has just
  // made it dark.
  for (const mode of ['dark', 'light']) {
    await page.keyboard.press('F1')
    await page.keyboard.type(`use ${mode} appearance`)
    // Enter pressed too early would run whichever row was highlighted before.
    await expect.poll(() => highlighted.textContent()).toContain(`Use ${mode} appearance`)
    await page.keyboard.press('Enter')
    await expect.poll(scheme).toBe(mode)
  }
  await page.keyboard.press('F1')
  await page.keyboard.type('clean up worktrees')
  await expect.poll(() => highlighted.textContent()).toContain('Clean up worktrees')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Clean up worktrees' }).waitFor()

  await page.keyboard.press('F1')
  await page.keyboard.type('#12')
  await palette.getByRole('option', { name: 'Find #12 in to-dos' }).click()
  // In the address the `#` of `#12` is written as `%23`, which gives `%2312`.
  await page.waitForURL((url) => url.hash.includes('seg=todo') && url.hash.includes('%2312'))

  await page.keyboard.press('F1')
  await page.keyboard.type('Who sails')
  await palette.getByRole('option', { name: /Ask Orvane/ }).click()
  // The words typed as a search arrive in the panel as the question.
  await page.getByRole('complementary', { name: 'Ask Orvane' }).getByText('Who sails').waitFor()
}, 300_000)
