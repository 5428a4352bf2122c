/*
 * Drives a real browser against a started server to check the menu of a worktree row while a
 * rebase stands stopped in that worktree. Git is run there directly to make the conflict, and the
 * page is then asked to abort the rebase and later to continue it. The order matters: the abort
 * puts the branch back on its old tip, which lets the same conflict be made a second time.
 * Outcomes are read from git, the clipboard and the file on disk as well as from the page.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('the menu of a worktree goes on with its stopped rebase, or gives it up, and its row is copied by key', async () => {
  using repository = await createRepository({ 'price.txt': '1\n' })
  using scripted = scriptedAgent({})
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  // The id a given here is what custom:a refers to in the launch below, so the setting has to be
  // stored first.
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const { task, worktrees } = await app.launchTask({
    taskName: 'Prices',
    prompt: 'Mend the prices',
    adapterId: 'custom:a',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'prices' }],
  })
  const { worktreePath } = worktrees[0]!
  const inWorktree = (...args: string[]) => repository.git('-C', worktreePath, ...args)
  const price = join(worktreePath, 'price.txt')
  writeFileSync(price, '2\n')
  await inWorktree('commit', '--all', '--message', 'Raise the price')
  // Taken before any rebase moves HEAD: an abort has to lead back to this commit.
  const tip = await inWorktree('rev-parse', 'HEAD')
  await repository.commit({ 'price.txt': '3\n' })
  // The line was 1, became 2 in the worktree and 3 on main, so git stops with a conflict and
  // reports failure. That is the state wanted here, hence the swallowed rejection.
  const stopRebase = () => inWorktree('rebase', 'main').catch(() => {})
  await stopRebase()

  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  const rail = page.locator('[data-rail-row]')
  await rail.getByText('Mend the prices').hover()
  await page.getByRole('tooltip').getByText(worktreePath).waitFor({ state: 'attached' })
  await page.screenshot({ path: '.cache/screenshots/menus-session-tip.png' })

  const row = rail.getByRole('button', { name: 'prices', exact: true })
  const menu = page.getByRole('menu')
  await row.click({ button: 'right' })
  // The conflict is still unresolved, so going on must be disabled while aborting is possible.
  await expect
    .poll(() => menu.getByRole('menuitem', { name: 'Continue rebase' }).getAttribute('aria-disabled'))
    .toBe('true')
  await page.screenshot({ path: '.cache/screenshots/menus-worktree.png' })
  await menu.getByRole('menuitem', { name: 'Abort rebase' }).click()
  const question = page.getByRole('alertdialog', { name: 'Abort the rebase?' })
  await page.screenshot({ path: '.cache/screenshots/menus-abort.png' })
  await question.getByRole('button', { name: 'Abort rebase' }).click()
  await expect.poll(() => inWorktree('rev-parse', 'HEAD')).toBe(tip)
  await question.waitFor({ state: 'detached' })

  // The closed question has to give the focus back to the row, because the key press below goes to
  // whatever holds it.
  await expect.poll(() => row.evaluate((element) => element === document.activeElement)).toBe(true)
  await page.keyboard.press('Control+C')
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  await expect.poll(copied).toBe(worktreePath)
  // The next row adds something, and has nothing to copy.
  await page.evaluate(() => navigator.clipboard.writeText('as before'))
  await page.keyboard.press('ArrowDown')
  await rail.getByRole('button', { name: 'New terminal' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Control+C')
  expect(await copied()).toBe('as before')

  // The branch is back on its old tip, so replaying it onto main stops at the same line again.
  await stopRebase()
  writeFileSync(price, '4\n')
  // Staging the file is how git learns that the conflict is resolved; before this it would refuse
  // to go on.
  await inWorktree('add', 'price.txt')
  await row.click({ button: 'right' })
  await menu.getByRole('menuitem', { name: 'Continue rebase' }).click()
  // Not `git status`: it would hold the lock that the rebase needs.
  await expect.poll(() => inWorktree('rev-parse', '--abbrev-ref', 'HEAD')).toBe('prices')
  // During a rebase HEAD is detached and the query above answers HEAD, so a branch name means that
  // it has ended and status can no longer get in its way.
  expect(await inWorktree('status', '--porcelain')).toBe('')
  expect(readFileSync(price, 'utf8')).toBe('4\n')
  // The merge base is the tip of main once the branch sits on top of it, which tells a finished
  // rebase from an aborted one.
  expect(await inWorktree('merge-base', 'main', 'HEAD')).toBe(await repository.git('rev-parse', 'main'))

  // The pane that shows the worktree offers the same.
  const pane = page.locator('[data-slot-id=worktree]')
  await pane.getByRole('button', { name: 'Actions of this tab' }).click()
  await menu.getByRole('menuitem', { name: 'Copy path' }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/menus-pane.png' })
  await menu.getByRole('menuitem', { name: 'Open changes' }).click()
  await page.getByRole('dialog').getByText('price.txt').first().waitFor()
  await page.screenshot({ path: '.cache/screenshots/menus-changes.png' })
})
