/*
 * Follows one task from an empty installation to the archive and back. A scripted agent is added
 * through the start screen and records the requests it gets, so the test can tell in which folder
 * each session really began. The first session and a second one each get a worktree; a terminal
 * then leaves an uncommitted file in one of them, which decides later what archiving may delete.
 * The number of worktrees tells the story: three before the archive, two after it, and three again
 * once a session is resumed.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

test('whoever has nothing but a repository and an agent takes a task from its prompt to the archive and back', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using folder = temporaryFolder({ 'plan.md': 'Plan\n' })
  using agent = scriptedAgent({})
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/task-life-${name}.png` })
  // Cutting 18 characters removes `branch refs/heads/`, so `branch refs/heads/main` becomes
  // `main`.
  const listBranches = async () =>
    (await repository.git('worktree', 'list', '--porcelain')).match(/^branch .*$/gm)?.map((line) => line.slice(18))
  // The folders come in the order in which the agent was asked for sessions, so the newest is
  // last.
  const folders = () => agent.received('session/new').map(({ params }) => (params as { cwd: string }).cwd)

  await page.getByRole('heading', { level: 1, name: 'Start or continue a task' }).waitFor({ state: 'attached' })
  await addAgent(page, { name: 'Scripted', ...agent })
  await startTask(page, { folder: repository.path, prompt: 'Mend the cart' })
  await page.getByText('You said: Mend the cart').waitFor()
  await page.locator('[data-slot-id=worktree]').getByRole('heading', { name: 'mend-the-cart' }).waitFor()
  const [first] = folders()
  // The repository's own folder stays on `main`, and the agent was started in another folder, on a
  // branch with a name the test does not fix.
  expect([await listBranches(), first === repository.path]).toEqual([['main', expect.any(String)], false])

  const rail = page.getByRole('navigation', { name: 'What the task holds' })
  const row = (name: string | RegExp) => rail.getByRole('button', { name })
  await row('New session').click()
  await page.getByRole('button', { name: /^Works in: / }).click()
  await page
    .getByRole('option', { name: /^repository/ })
    .last()
    .click()
  await page.getByRole('textbox', { name: 'First message' }).fill('say Elsewhere')
  await page.keyboard.press('Enter')
  // The exact match matters: the typed message `say Elsewhere` contains the word too, but only the
  // answer consists of it alone.
  await page.getByText('Elsewhere', { exact: true }).waitFor()
  const second = folders().at(-1)!
  // There are three branches, and the set has three members only if the second session runs
  // neither in the repository nor in the first worktree.
  expect([(await listBranches())!.length, new Set([repository.path, first, second]).size]).toEqual([3, 3])
  await screenshot('sessions')

  await row('New terminal').click()
  await page
    .getByRole('menuitem', { name: /^mend-the-cart/ })
    .first()
    .click()
  // Keys go to whatever has the focus, so typing any earlier would miss the terminal. Its text
  // field is not visible, hence the wait for `attached`.
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
  await page.keyboard.type('pwd > here.txt\n')
  // Counts in how many of the two worktrees the command has run. One is enough, since the test
  // does not say which of them the menu lists first.
  const wasTypedIn = () => [first!, second].filter((path) => existsSync(join(path, 'here.txt'))).length
  await expect.poll(wasTypedIn, { timeout: 60_000 }).toBe(1)
  const drawer = page.locator('[data-slot-id=terminal]')
  await drawer.getByRole('button', { name: 'New terminal' }).click()
  const [places, terminals] = await Promise.all([page.getByRole('menu').boundingBox(), drawer.boundingBox()])
  // Beside the button, at the drawer's other end.
  expect(places!.x).toBeGreaterThan(terminals!.x + terminals!.width / 2)
  await page.keyboard.press('Escape')
  // Each way back to a terminal that is shown leads into it. What is typed next is none of the agent's business.
  for (const goBack of [
    () => rail.getByRole('button', { name: 'Terminal', exact: true }).click(),
    () => drawer.getByRole('tab').click(),
    () => page.keyboard.press('ControlOrMeta+Shift+J'),
  ]) {
    // The prompt takes the focus away first; otherwise the terminal could still have it from
    // before, and the way back would prove nothing.
    await page.getByRole('textbox', { name: 'Prompt' }).click()
    await goBack()
    await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
  }
  await drawer.getByRole('button', { name: 'Restore terminals' }).click()

  await row('Add resource').click()
  const dialog = page.getByRole('dialog', { name: 'Add to the task' })
  await dialog.getByRole('button', { name: 'Notes' }).click()
  await dialog.getByRole('textbox', { name: 'Title' }).fill('Rules')
  await dialog.getByRole('textbox', { name: 'Note', exact: true }).fill('Never drop a cart')
  await dialog.getByRole('button', { name: 'Add note' }).click()
  await dialog.getByRole('row', { name: 'Rules' }).waitFor()
  await dialog.getByRole('button', { name: 'Files' }).click()
  await dialog.getByRole('button', { name: 'Choose a file' }).click()
  const picker = page.getByRole('dialog', { name: 'Choose a file' })
  await picker.locator('input[type=file]').setInputFiles([join(folder.path, 'plan.md')])
  const file = dialog.getByRole('row', { name: 'plan.md' })
  await file.getByRole('button', { name: 'Remove plan.md' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete file' }).click()
  // The deletion can be taken back while the dialog is open, and the button to remove the file
  // returns with it.
  await file.getByRole('button', { name: 'Restore plan.md' }).click()
  await file.getByRole('button', { name: 'Remove plan.md' }).waitFor()
  await dialog.getByRole('button', { name: 'Done' }).click()

  await row('Rules').click()
  await page.getByRole('button', { name: 'Edit note' }).click()
  await page.getByRole('textbox', { name: 'Rules' }).press('ControlOrMeta+End')
  await page.keyboard.type(' again')
  await page.keyboard.press('Escape')
  // The note is shown with its new ending although the editor was left with Escape, so leaving it
  // that way keeps the text.
  await page.getByText('Never drop a cart again').waitFor()
  await screenshot('all')

  // What was typed in the terminal is in no commit, so only the other worktree goes.
  await page.getByRole('button', { name: 'Actions of the task' }).click()
  await page.getByRole('menuitem', { name: 'Archive task' }).click()
  const cleanup = page.getByRole('dialog', { name: /^Archive “/ })
  await cleanup.getByRole('checkbox', { name: 'Delete worktrees' }).click()
  await screenshot('archive')
  await cleanup.getByRole('button', { name: 'Archive' }).click()
  // Of the three, the repository's own folder and the worktree with `here.txt` remain.
  await expect.poll(async () => (await listBranches())!.length, { timeout: 60_000 }).toBe(2)
  // The file from the terminal must still be there, which shows that the right one of the two was
  // spared.
  expect(wasTypedIn()).toBe(1)

  // After a reload the page holds nothing from before, so what is restored has to come from the
  // server.
  await page.reload()
  await page.getByRole('button', { name: 'Restore', exact: true }).first().click()
  await row('New session').waitFor()
  // Restoring must also put the focus on a useful control, not leave it on a button that has gone.
  await page.locator('[aria-label="Actions of the task"]:focus').waitFor({ timeout: 20_000 })
  await row('Rules').click()
  await page.getByText('Never drop a cart again').waitFor()
  await row('plan.md').waitFor()
  await screenshot('restored')

  await row(/^Ended Mend the cart/).click()
  await page.getByText('The worktree of this session was cleaned up.').waitFor()
  // Resuming has to bring the removed worktree back before the agent can work in it, which the
  // count of three at the end confirms.
  await page.getByRole('button', { name: 'Resume', exact: true }).click()
  await page.getByRole('textbox', { name: 'Prompt' }).fill('say Back again')
  await page.keyboard.press('Enter')
  await page.getByText('Back again', { exact: true }).waitFor()
  expect(await listBranches()).toHaveLength(3)
}, 400_000)
