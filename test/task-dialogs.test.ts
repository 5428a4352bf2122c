/*
 * Walks one task through its dialogs: resources are added, removed and restored, and then the task
 * is archived. Two repositories take part. The first gets its worktree with the launch and later
 * an uncommitted file; the second joins through the dialog and stays unchanged, so at the end its
 * worktree goes while the first one's remains. Results are checked in the page as well as outside
 * it, in Git's list of worktrees, in the task's stored resources and on the disk.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

/** A picture of one pixel. */
const dot = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
)

test('a task gets places, links, notes and files, gives them back, and is archived with its worktrees', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using other = await createRepository({ 'README.md': '# Blog\n' })
  using folder = temporaryFolder({ 'plans/today.md': 'Plan\n', 'plans/later.md': 'Later\n', 'plans/logo.png': dot })
  using scripted = scriptedAgent({})
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  // The agent is registered under the id `a`, which the launch below refers to as `custom:a`.
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const repos = await Promise.all([repository, other].map(({ path }) => app.addRepo({ path })))
  for (const { id } of repos) await app.updateRepo(id, { trusted: true })
  // The cast tells the compiler that a first entry exists; the second repository is left for the
  // dialog to add.
  const [{ id: repoId, path: repoPath }] = repos as [(typeof repos)[0]]
  const { task, worktrees } = await app.launchTask({
    taskName: 'Cart',
    prompt: 'Mend the cart',
    adapterId: 'custom:a',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/dialogs-${name}.png` })

  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page.getByRole('button', { name: 'Add resource' }).click()
  const dialog = page.getByRole('dialog', { name: 'Add to the task' })
  // Git's porcelain list has one `branch` line for each worktree that is on a branch. A repository
  // with just its main folder gives one, and a second appears when the task gets a worktree there.
  const branches = async (at: typeof repository) =>
    (await at.git('worktree', 'list', '--porcelain')).match(/^branch .*$/gm)

  // Another repository, on a branch that is named here.
  await dialog.getByRole('button', { name: other.path.split('/').at(-2)! }).click()
  await screenshot('places')
  await dialog.getByRole('button', { name: 'Add 1' }).click()
  await expect.poll(() => branches(other)).toHaveLength(2)
  await screenshot('after-places')

  await page.getByRole('button', { name: 'Add resource' }).click()
  await dialog.getByRole('button', { name: 'Notes' }).click()
  await dialog.getByRole('textbox', { name: 'Title' }).fill('Rules')
  await dialog.getByRole('textbox', { name: 'Note', exact: true }).fill('Never drop a cart')
  await screenshot('notes-typed')
  await dialog.getByRole('button', { name: 'Add note' }).click()
  await dialog.getByRole('row', { name: 'Rules' }).waitFor()
  await screenshot('notes')

  await dialog.getByRole('button', { name: 'Links' }).click()
  await dialog.getByRole('textbox', { name: 'Address' }).fill('nonsense')
  await page.keyboard.press('Enter')
  await dialog.getByText('is no web address').waitFor()
  await screenshot('link-wrong')
  // Two addresses in one entry become two links, and the row of the second shows that the text was
  // split.
  await dialog.getByRole('textbox', { name: 'Address' }).fill('https://example.com/one https://example.com/two')
  await page.keyboard.press('Enter')
  await dialog.getByRole('row', { name: 'two' }).waitFor()
  await screenshot('links')

  await dialog.getByRole('button', { name: 'Files' }).click()
  // One is named where it lies, and one comes from this device.
  const choose = dialog.getByRole('button', { name: 'Choose a file' })
  const picker = page.getByRole('dialog', { name: 'Choose a file' })
  await choose.click()
  // It begins in the task's worktree.
  await picker.getByRole('option', { name: 'README.md' }).waitFor()
  // The slash typed in the list brings up the field for a path, which is how a file outside the
  // worktree is reached.
  await picker.getByRole('listbox').press('/')
  await picker.getByRole('combobox', { name: 'Path' }).fill(join(folder.path, 'plans/later.md'))
  await page.keyboard.press('Enter')
  await screenshot('picker')
  await picker.getByRole('button', { name: /^Select/ }).click()
  await dialog.getByRole('row', { name: 'later.md' }).waitFor()
  await choose.click()
  // Setting the files on the input itself avoids the system's file chooser, which the page cannot
  // operate.
  await picker
    .locator('input[type=file]')
    .setInputFiles(['today.md', 'logo.png'].map((name) => join(folder.path, 'plans', name)))
  // The row shows a thumbnail, which is why `logo.png` has to hold a real picture.
  await dialog.getByRole('row', { name: 'logo.png' }).locator('img').waitFor()
  const file = dialog.getByRole('row', { name: 'today.md' })
  await file.waitFor()
  const held = await app.listTaskResources(task.id)
  // `owned` sets the uploaded copy apart from a file that is only named where it lies. The entry
  // is fetched before the deletion, so that its path is still known afterwards.
  const copy = held.find((resource) => resource.kind === 'file' && resource.owned && resource.name === 'today.md')
  await file.focus()
  await page.keyboard.press('Delete')
  const confirm = page.getByRole('alertdialog')
  await screenshot('file-confirm')
  await confirm.getByRole('button', { name: 'Delete file' }).click()
  await file.getByRole('button', { name: 'Restore today.md' }).waitFor()
  await screenshot('file-held')
  // The deletion is held back: while the row offers to restore the file, the copy is still on the
  // disk. Checking `kind` narrows the type and also fails the test if no copy was found.
  expect(copy?.kind === 'file' && existsSync(copy.path)).toBe(true)
  // Pressing Delete on a row that is already removed must not ask a second time.
  await file.press('Delete')
  expect(await confirm.count()).toBe(0)
  await file.getByRole('button', { name: 'Restore today.md' }).click()
  await file.getByRole('button', { name: 'Remove today.md' }).waitFor()
  await dialog.getByRole('button', { name: 'Done' }).click()

  // An uncommitted file marks the first worktree as one with work to lose. It must survive the
  // archiving even though worktrees are to be deleted.
  writeFileSync(join(worktrees[0]!.worktreePath, 'draft.txt'), 'Not committed')
  await page.getByRole('button', { name: 'Actions of the task' }).click()
  await page.getByRole('menuitem', { name: 'Archive task' }).click()
  const cleanup = page.getByRole('dialog', { name: 'Archive “Cart”?' })
  await cleanup.getByRole('checkbox', { name: 'Delete worktrees' }).waitFor()
  await screenshot('archive')
  await cleanup.getByRole('checkbox', { name: 'Delete worktrees' }).click()
  await screenshot('archive-worktrees')
  // What the person keeps stays, whatever becomes of the branches.
  const safe = cleanup.getByRole('checkbox', { name: other.path.split('/').at(-2)! })
  const withBranches = cleanup.getByRole('checkbox', { name: 'Delete their branches too' })
  await safe.uncheck()
  await withBranches.check()
  expect(await safe.isChecked()).toBe(false)
  await withBranches.uncheck()
  await safe.check()
  await cleanup.getByRole('button', { name: 'Archive' }).click()
  // The count falls from two to one: the worktree that was added through the dialog is gone, and
  // the repository's own folder remains.
  await expect.poll(() => branches(other)).toHaveLength(1)
  expect(existsSync(join(worktrees[0]!.worktreePath, 'draft.txt'))).toBe(true)
  await screenshot('archived')
}, 300_000)
