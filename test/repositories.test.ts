/*
 * Drives the repository settings in a browser, against a real git repository and a server started
 * for each test. The page does what a person would do, while an API client with the same session
 * token sets up what the page needs and reads back what it saved. The first test follows one
 * repository from being added to being removed. The second builds worktrees in different states
 * with git, before the server starts, and checks which of them a clean-up keeps. Files on disk
 * have the last word in both.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

test('a repository is added from its folder, told about, trusted, given a command and put into a project', async () => {
  using repository = await createRepository()
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  // The page's own token is used, so that the API calls belong to the session that the browser
  // signed in with.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/repositories-${name}.png` })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()

  await page.goto(`${server.origin}/#/settings/repositories`)
  await press('Add repository')
  const source = page.getByRole('textbox', { name: 'Folder or address' })
  await source.fill('/nowhere')
  await press('Continue')
  await page.getByText('There is nothing at this path.').waitFor()
  // The form stays open after the wrong path, and `fill` replaces what was in the field.
  await source.fill(repository.path)
  await press('Continue')
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Shop')
  await screenshot('add')
  await press('Add repository')

  await page.getByRole('switch', { name: 'Trusted' }).click()
  await press('New command…')
  // Typed without choosing a field, so this also needs the new command's name to have the focus
  // already. The same goes for the project's name further down.
  await page.keyboard.type('Note')
  // A name alone runs nothing, and isn't thrown away either.
  await press('Save commands')
  await page.getByRole('alert').filter({ hasText: 'Enter a command line' }).waitFor()
  await page.getByRole('textbox', { name: 'Command line' }).fill('touch noted')
  await screenshot('card')
  // Nothing that is half done is left behind.
  await press('Repositories')
  await page.getByRole('dialog').or(page.getByRole('alertdialog')).getByRole('button', { name: /Save/ }).click()
  const row = page.getByRole('list', { name: 'Repositories' }).getByRole('button', { name: /^Shop/ })
  // After the card is closed, the focus has to return to the row that opened it, or someone using
  // the keyboard would lose their place.
  await expect.poll(() => row.evaluate((button) => button === document.activeElement)).toBe(true)
  // No branch can begin with the name of another and a slash.
  await page.getByRole('textbox', { name: 'Branch prefix' }).fill('main/')
  await page.keyboard.press('Enter')
  await page.getByText('In Shop, the branch main is in the way of this prefix.').scrollIntoViewIfNeeded()
  await screenshot('prefix')
  await page.getByRole('textbox', { name: 'Branch prefix' }).fill('')
  await page.keyboard.press('Enter')
  // The set-up leads to the field itself, which is far down the page.
  await page.getByRole('button', { name: /^Set-up/ }).click()
  await page.getByRole('link', { name: 'A folder for worktrees' }).click()
  const root = page.getByRole('textbox', { name: 'Worktrees folder' })
  await expect.poll(() => root.evaluate((field) => field === document.activeElement)).toBe(true)
  // Read from the server, so the name and the trust were really saved and aren't only shown on the
  // page.
  const [repo] = await app.getRepos()
  expect(repo).toMatchObject({ customName: 'Shop', trusted: true })
  const [command] = await app.listRepoCommands(repo!.id)
  await app.runRepoCommand({ repoId: repo!.id, commandId: command!.id, worktreePath: repository.path })
  // The command was `touch noted`, so the file appears only if it really ran, and in the right
  // folder.
  await expect.poll(() => existsSync(join(repository.path, 'noted'))).toBe(true)

  await press('New project')
  await page.keyboard.type('Web')
  await page.getByRole('switch', { name: 'Shop' }).click()
  await press('Create project')
  await page.getByRole('button', { name: 'Delete project' }).waitFor()
  await screenshot('project')
  await press('Repositories')
  await page.getByRole('button', { name: /^Web\s*1 repository$/ }).waitFor()
  await screenshot('list')

  // Of several places, a repository in which something runs stays, as the question says.
  const notes = join(dirname(repository.path), 'notes')
  // An ordinary folder beside the repository, without git. It is there so that the removal covers
  // one place that can go and one that must stay.
  mkdirSync(notes)
  await app.addLocationByPath(notes)
  // Sleeps for 600 seconds, longer than the 200 that the test may take, so it is sure to be still
  // running when the removal is asked for.
  const wait = { name: 'Wait', command: 'sleep 600', trigger: 'manual' } as const
  const commands = await app.editRepoCommands(repo!.id, [{ kind: 'add', command: wait }])
  // The new command was added at the end, so the last of the returned list is the one to run.
  await app.runRepoCommand({ repoId: repo!.id, commandId: commands.at(-1)!.id, worktreePath: repository.path })
  await press('Select')
  for (const name of ['Shop', 'notes']) await page.getByRole('checkbox', { name: `Select ${name}` }).click()
  await press('Remove 2')
  await page.getByRole('alertdialog').getByText('Repositories that are in use are kept').waitFor()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await page.getByText('1 repository is used by tasks and stays').waitFor()
  // Shop is kept because of the running command, and only the folder `notes` has gone.
  expect(await app.getRepos()).toHaveLength(1)

  const { id: taskId } = await app.createTask('Prices', '')
  const place = { repoId: repo!.id, repoPath: repository.path, strategy: 'new-branch', branchName: 'prices' } as const
  // Gives the repository a task with a worktree, which the question for a single removal has to
  // name. Unlike the removal of several, this one goes through once it is confirmed.
  await app.createTaskWorktree(taskId, place)
  await row.hover()
  await press('Remove Shop')
  const question = page.getByRole('alertdialog')
  await question.getByText('The task “Prices” works in it.').waitFor()
  await question.getByText('all conversations in it are deleted').waitFor()
  await screenshot('remove')
  await question.getByRole('button', { name: 'Remove' }).click()
  await page.getByText('No repositories yet.').waitFor()
  // Removing takes the repository out of the program, together with its conversations, but leaves
  // the person's folder on disk.
  expect(existsSync(repository.path)).toBe(true)
}, 200_000)

test('worktrees that hold work survive a clean-up, until the person insists on those', async () => {
  using repository = await createRepository()
  const place = (name: string) => join(dirname(repository.path), name)
  // All four start at the same commit, and the next lines make three of them differ. Only `done`
  // has nothing to lose.
  for (const name of ['done', 'dirty', 'locked', 'ahead']) {
    await repository.git('worktree', 'add', '-b', name, place(name))
  }
  writeFileSync(join(place('dirty'), 'draft.txt'), 'not yet')
  await repository.git('-C', place('ahead'), 'commit', '--allow-empty', '-m', 'Work')
  await repository.git('worktree', 'lock', '--reason', 'on a stick', place('locked'))
  // Branches without a worktree and without commits of their own, which makes them the two
  // finished ones in the summary.
  for (const name of ['old', 'behind']) await repository.git('branch', name)
  // Moves the main branch on by one commit, so that every other branch is behind and has something
  // to update.
  await repository.git('commit', '--allow-empty', '-m', 'More')

  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  const { id } = await app.addRepo({ path: repository.path })
  await app.updateRepo(id, { trusted: true })
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/clean-up-${name}.png` })

  await page.goto(`${server.origin}/#/settings/repositories`)
  await page.getByRole('button', { name: 'Clean up…' }).click()
  // Five counts the repository's own folder and the four worktrees. Just one can be deleted
  // without a loss: `done`, as the others are dirty, locked or ahead.
  await page.getByText(/^5 worktrees and 2 finished branches in 1 repository\. 1 worktree can be deleted/).waitFor()
  await screenshot('list')

  // Updates leave out what isn't clean.
  await page.getByRole('button', { name: 'Select all', exact: true }).click()
  await page.getByRole('checkbox', { name: 'Select behind' }).click()
  await page.getByRole('button', { name: 'Update…' }).click()
  await page.getByText('Left out: has uncommitted changes').waitFor()
  await screenshot('plan')
  // Three are left once `dirty` is taken out because of its draft.
  await page.getByRole('button', { name: 'Update 3' }).click()
  // One after the other, each by several runs of git.
  await page.getByText('3 updated').waitFor({ timeout: 120_000 })
  await screenshot('updated')

  await page.getByRole('checkbox', { name: 'Select old' }).click()
  await page.getByRole('region', { name: '4 selected' }).getByRole('button', { name: 'Delete' }).click()
  const question = page.getByRole('alertdialog')
  await question.getByRole('listitem').filter({ hasText: 'dirty' }).getByText('1 uncommitted').waitFor()
  // One of three worktrees can go without a loss. The fourth thing selected is the branch `old`,
  // which has no folder.
  await question.getByText(/^1 of 3 /).waitFor()
  await screenshot('question')
  await question.getByRole('button', { name: 'Delete' }).click()
  // The two are `dirty` and `ahead`. The locked one wasn't part of the selection, though its
  // folder is still there as well.
  await page.getByText('2 worktrees were kept').waitFor()
  await screenshot('kept')
  const kept = () => ['done', 'dirty', 'locked', 'ahead'].filter((name) => existsSync(place(name)))
  expect(kept()).toEqual(['dirty', 'locked', 'ahead'])
  // Deleting the worktree `done` has to take its branch along, not just the folder.
  expect(await repository.git('branch', '--list', 'old', 'done')).toBe('')
  await page.getByRole('button', { name: 'Delete 2 anyway' }).click()
  // Insisting applies to the two that were kept, draft and unmerged commit included. The locked
  // worktree stays even then.
  await expect.poll(kept).toEqual(['locked'])
}, 300_000)
