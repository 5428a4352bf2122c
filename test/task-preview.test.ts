/*
 * Takes one task through a real browser: its conversation and sessions, a terminal, its worktrees,
 * links and notes, first on a wide screen and then at phone width. The stage is set through an API
 * client that carries the page's own session token, while the outcome is mostly awaited on the
 * page. The locators `column` (the opened task) and `region` (its resources) are looked up anew at
 * each use, so they survive the reloads and the change of viewport. The steps form one chain: what
 * is opened, written or closed in one place is what a later step finds, so they cannot be
 * reordered freely.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { previewTask } from './kit/preview-task.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('what a task holds is previewed, opened and removed beside the list of tasks', async () => {
  // Disposal runs in reverse order of declaration: the browser goes first, then the server, then
  // the agent and at last the repository the server was given.
  using repository = await createRepository()
  using scripted = scriptedAgent({})
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  // The token can be read once `signIn` is through; the API client then acts in the same session
  // as the page.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { agent, app } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  // The setting holds a JSON string, not an object. The entry with id `a` is addressed as
  // `custom:a` wherever a session is launched.
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { task, worktrees } = await app.launchTask({
    adapterId: 'custom:a',
    taskName: 'Cart',
    prompt: 'Mend the cart',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  await app.addTaskContextItem(task.id, { title: 'Plan', content: 'It needs *an axle*.' })
  await app.addTaskLink(task.id, { url: 'https://example.com/wheels' })
  // One link is a plain address and this one a pull request, because the links panel is later
  // expected to treat the two apart.
  await app.addTaskLink(task.id, { url: 'https://github.com/ada/shop/pull/12' })
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/task-preview-${name}.png` })

  await previewTask(page, 'Cart')
  const column = page.getByRole('region', { name: 'Cart' })
  const region = page.getByRole('region', { name: 'Resources' })
  await column.getByText('You said: Mend the cart').waitFor()

  // Another session of the task stands in a tab of its own, also once it was put away, and with the next page.
  const { sessionId } = await agent.startSession({
    adapterId: 'custom:a',
    taskId: task.id,
    repoId,
    worktreeId: worktrees[0]!.worktreeId,
    worktreePath: worktrees[0]!.worktreePath,
    initialPrompt: 'Paint the cart',
  })
  // The click waits until the button speaks of 2 sessions, that is until the page has heard of the
  // one started through the API. The new session is the last radio item in the menu.
  await column.getByRole('button', { name: /^Session 1 of 2/ }).click()
  await page.getByRole('menuitemradio').last().click()
  await column.getByText('You said: Paint the cart').waitFor()
  await agent.closeSession(sessionId)
  await column.getByRole('button', { name: 'Resume' }).waitFor()
  await screenshot('session-tab')
  // The session was closed before the reload, so finding Resume afterwards shows that its tab was
  // kept although nothing ran in it.
  await page.reload()
  await column.getByRole('button', { name: 'Resume' }).click()
  await column.getByRole('textbox').waitFor()
  const sessionTab = column.getByRole('tab', { selected: true })
  // Delete goes to whatever has the focus, so the tab has to be focused before the key is pressed.
  await sessionTab.focus()
  await page.keyboard.press('Delete')
  await column.getByText('You said: Mend the cart').waitFor()
  // With the second session's tab gone the first conversation stands without a tab strip.
  // `count()` does not wait, which is why its text is awaited first.
  expect(await column.getByRole('tab').count()).toBe(0)

  // A terminal stands below the conversation, or in its place.
  await column.getByRole('button', { name: 'Terminals', exact: true }).click()
  await page.getByRole('menuitem', { name: 'cart' }).click()
  // `attached` instead of the default `visible`: xterm gives this textarea no size, so Playwright
  // would not count it as visible even while it has the focus.
  await column.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
  // The shell has to work out 6*7, so 42 in the file proves that a real shell ran the line. The
  // file goes one folder above the worktree; inside it, it would be a second change beside
  // axle.txt, and the later wait for "1 changed file" would fail.
  await page.keyboard.type('echo $((6*7)) > ../answer.txt\n')
  // A file that is not there yet reads as no text instead of throwing, so the poll goes on until
  // the shell has written it.
  const readAnswer = () => readFile(join(worktrees[0]!.worktreePath, '../answer.txt'), 'utf8').catch(() => '')
  await expect.poll(readAnswer).toBe('42\n')
  await screenshot('terminal')
  // The shortcut gives the terminal the place of the conversation, and the next press of the
  // button brings the conversation back. The two clicks on `toggle` then show and hide the
  // terminal once more, so it is hidden when the loop below begins.
  await page.keyboard.press('ControlOrMeta+Shift+J')
  await column.getByText('You said: Mend the cart').waitFor({ state: 'hidden' })
  await column.getByRole('button', { name: 'Terminals', exact: true }).click()
  await column.getByText('You said: Mend the cart').waitFor()
  const toggle = column.getByRole('button', { name: 'Terminals', exact: true })
  await toggle.click()
  await column.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
  await toggle.click()
  // The command for it leads into the shell and back to the agent.
  for (const place of ['.xterm-helper-textarea', '[contenteditable]']) {
    // The first pass finds the terminal hidden and has to end in its textarea; the second hides it
    // and has to end in the editable prompt field.
    await page.keyboard.press('F1')
    await page.keyboard.type('show or hide the terminal')
    // Enter runs the option that is selected, so the key waits until the typed words have selected
    // this one.
    await page.getByRole('option', { name: 'Show or hide the terminal', selected: true }).waitFor()
    await page.keyboard.press('Enter', { delay: 100 })
    await column.locator(`${place}:focus`).waitFor({ state: 'attached' })
  }

  const announced = page.locator('[data-slot="announcer"]')
  await column.getByRole('button', { name: 'Resources' }).click()
  // The announcement is read once, without polling, so the list must have been drawn before it.
  await region.getByRole('row', { name: /Plan/ }).waitFor()
  expect(await announced.innerText()).toBe('Showing Resources')
  // An agent has left a part of the work for another time.
  const axle = { name: 'Axle', prompt: 'Grease the axle', relation: 'subtask-of' }
  const [first] = await agent.listSessions()
  // The prompt itself carries the step: `promptOf` wraps a tool call that the scripted agent
  // carries out, and its `subtask-of` relation is what puts Axle under the related tasks.
  await agent.sendPrompt(first!.id, promptOf({ do: 'call', tool: 'task_create', args: axle }))
  await region.getByRole('region', { name: 'Related tasks' }).getByRole('button', { name: /^Axle/ }).waitFor()

  // A second worktree gives the switcher somewhere to go from cart.
  await app.createTaskWorktree(task.id, { repoId, repoPath, strategy: 'new-branch', branchName: 'bolt' })

  // How each worktree stands is told beside its name, which leads to its changes.
  await writeFile(join(worktrees[0]!.worktreePath, 'axle.txt'), 'M8')
  const places = region.getByRole('region', { name: 'Worktrees' })
  await places.getByRole('button', { name: '1 changed file' }).waitFor()
  await screenshot('list')
  await places.getByRole('button', { name: 'Actions for cart' }).click()
  await page.getByRole('menuitem', { name: 'Copy branch name' }).waitFor()
  await screenshot('worktree-menu')
  await page.keyboard.press('Escape')
  // `exact` is needed because a plain name matches any part of a label, and "Actions for cart"
  // holds the word too.
  await places.getByRole('button', { name: 'cart', exact: true }).click()
  await page.getByRole('region', { name: 'cart' }).getByText('axle.txt').waitFor()
  await screenshot('worktree')
  await page.getByRole('button', { name: 'Other worktrees' }).click()
  await page.getByRole('menuitem', { name: /^cart.*1 changed file/ }).waitFor()
  await screenshot('worktree-switcher')
  await page.getByRole('menuitem', { name: /^bolt/ }).click()
  await page.getByRole('region', { name: 'bolt' }).first().waitFor()
  await page.keyboard.press('Escape')
  await region.getByRole('button', { name: 'Links' }).click()
  const links = page.getByRole('region', { name: 'Links' }).first()
  await links.getByText('https://example.com/wheels').waitFor()
  await screenshot('links')
  await links.getByRole('button', { name: /^Pull requests/ }).click()
  expect(await links.getByText('https://github.com/ada/shop/pull/12').count()).toBe(0)
  await page.keyboard.press('Escape')
  await region.getByRole('row', { name: /Plan/ }).focus()
  await page.keyboard.press('Enter')
  // The note was stored as `It needs *an axle*.`, so this text without asterisks is found once the
  // Markdown has been rendered.
  await page.getByText('It needs an axle.').waitFor()
  await screenshot('note')

  // The column is there again with the next page, and on a phone in the place of the list.
  await page.reload()
  await page.getByText('It needs an axle.').waitFor()
  // At this width one level is shown at a time: Back leads from the note to the resources, and
  // further down from the session to the list of tasks.
  await page.setViewportSize({ width: 420, height: 800 })
  await page.emulateMedia({ colorScheme: 'dark' })
  await screenshot('phone')
  await column.getByRole('button', { name: 'Back' }).last().click()
  await region.getByRole('region', { name: 'Worktrees' }).getByRole('button', { name: 'cart', exact: true }).waitFor()
  await screenshot('phone-list')
  await region.getByRole('region', { name: 'Sessions' }).getByRole('button', { name: /^Mend/ }).click()
  await column.getByText('You said: Mend the cart').waitFor()
  await screenshot('phone-session')
  await column.getByRole('button', { name: 'More actions' }).first().click()
  await page.getByRole('menuitem', { name: 'Go to file' }).click()
  await page.getByRole('dialog', { name: 'Go to file' }).waitFor()
  await screenshot('phone-files')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Navigation' }).click()
  await screenshot('phone-drawer')
  await page.keyboard.press('Escape')
  await column.getByRole('button', { name: 'Back' }).click()
  await page.getByRole('link', { name: /^Cart/ }).waitFor()
  // The link to the task is awaited first; by then the column must be gone, not merely covered.
  expect(await column.count()).toBe(0)
}, 300_000)
