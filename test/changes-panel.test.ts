/*
 * Drives the changes panel in a real browser against a real server and worktree, and asks Git
 * itself after each kind of action whether just the intended files changed. The steps build on one
 * another: the index that staging and discarding leave is what the commit steps try to commit, and
 * the branch that results is then rebased and merged into a conflict. Hooks written by the test
 * decide when a commit fails, hangs or ends, so that the panel can be watched in each of these
 * states.
 */
import { chmodSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('files are staged, discarded, committed and resolved from the panel, and nothing else changes', async () => {
  // To Git a lone star is also a pattern that matches all files. Staging the file of that name
  // must therefore leave the others alone.
  using repository = await createRepository({
    '*': 'star\n',
    'both.txt': '1\n',
    'plain.txt': '1\n',
    'src/a.txt': '1\n',
    'conflict.txt': '1\n',
  })
  using scripted = scriptedAgent({})
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 900 })
  // The test's own requests use the session that the page has signed in with.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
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
  const git = (...args: string[]) => repository.git('-C', worktreePath, ...args)
  const write = (name: string, text: string) => writeFileSync(join(worktreePath, name), text)
  // The two columns are index and working tree, so "M " is staged, " M" is not, and "MM" is both.
  // A clean tree gives an empty list.
  const status = async () => (await git('status', '--porcelain')).split('\n').filter(Boolean)

  write('both.txt', '2\n')
  await git('add', 'both.txt')
  // As both.txt was staged with 2 and now holds 3, it alone has a staged and an unstaged change.
  for (const name of ['*', 'both.txt', 'plain.txt', 'src/a.txt']) write(name, '3\n')

  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page.locator('[data-rail-row]').getByRole('button', { name: 'prices', exact: true }).click()
  const row = (path: string) => page.locator(`[data-item-path="${path}"]`)
  /** Chooses a command in a row's menu, which needs no pointer that stays on the row while the list moves. */
  const choose = async (path: string, name: string) => {
    await row(path).click({ button: 'right' })
    await page.getByRole('menuitem', { name, exact: true }).click()
  }
  const question = page.getByRole('alertdialog')

  // On a phone a touch of a row opens its file, and stages nothing.
  const context = page.context()
  // A context of its own is needed for touch and a small screen; the copied storage state keeps it
  // signed in.
  const phone = await context.browser()!.newContext({
    hasTouch: true,
    isMobile: true,
    viewport: { width: 390, height: 844 },
    storageState: await context.storageState(),
  })
  const phonePage = await phone.newPage()
  await phonePage.goto(page.url())
  await phonePage.locator('[data-item-path="plain.txt"]').tap({ timeout: 120_000 })
  const review = phonePage.getByRole('dialog')
  await review.getByRole('button', { name: 'Close', exact: true }).tap({ timeout: 60_000 })
  await review.waitFor({ state: 'detached' })
  expect(await status()).toEqual([' M *', 'MM both.txt', ' M plain.txt', ' M src/a.txt'])
  await phone.close()

  await choose('*', 'Stage file')
  await expect.poll(status).toEqual(['M  *', 'MM both.txt', ' M plain.txt', ' M src/a.txt'])

  await page.getByRole('button', { name: 'Filter files' }).click()
  await page.getByPlaceholder('Filter files').fill('plain')
  await page.getByPlaceholder('Filter files').press('Enter')
  await page.locator('[data-item-path="plain.txt"]:focus').waitFor()
  await page.getByRole('checkbox', { name: 'Stage file', exact: true }).click()
  await expect.poll(status).toEqual(['M  *', 'MM both.txt', 'M  plain.txt', ' M src/a.txt'])
  await page.getByRole('checkbox', { name: 'Unstage file', exact: true }).click()
  await expect.poll(status).toEqual(['M  *', 'MM both.txt', ' M plain.txt', ' M src/a.txt'])
  await page.getByPlaceholder('Filter files').press('Escape')

  await choose('both.txt', 'Discard changes')
  await question.getByText('Its staged changes stay').waitFor()
  await question.getByRole('button', { name: 'Discard unstaged changes' }).click()
  // The first column of both.txt stays: its content went back to the staged one, not to that of
  // the last commit.
  await expect.poll(status).toEqual(['M  *', 'M  both.txt', ' M plain.txt', ' M src/a.txt'])

  // What an agent writes while the person is asked is none of what they agree to.
  await choose('plain.txt', 'Discard changes')
  await question.waitFor()
  write('plain.txt', '3\nAn agent wrote it after the question\n')
  await question.getByRole('button', { name: 'Discard changes' }).click()
  await page.getByText('plain.txt changed since you looked').waitFor()
  expect(await status()).toEqual(['M  *', 'M  both.txt', ' M plain.txt', ' M src/a.txt'])

  await choose('src/', 'Discard folder')
  await question.getByText('1 file in src').waitFor()
  write('src/late.txt', 'An agent wrote it after the question\n')
  await question.getByRole('button', { name: 'Discard changes' }).click()
  // The question counted one file, and one file was restored. The file that came later is still
  // there, untracked.
  await expect.poll(status).toEqual(['M  *', 'M  both.txt', ' M plain.txt', '?? src/late.txt'])

  const hook = join(repository.path, '.git/hooks/pre-commit')
  // A linked worktree runs the hooks of the main repository, so the hook goes there and not below
  // the worktree's path.
  mkdirSync(join(hook, '..'), { recursive: true })
  writeFileSync(hook, '#!/bin/sh\nfor line in $(seq 20); do echo "problem $line" >&2; done\nexit 1\n')
  chmodSync(hook, 0o755)
  await page.getByRole('button', { name: 'Commit…' }).click()
  // So far the branch's last commit is that of its base.
  await expect.poll(() => page.getByRole('checkbox', { name: 'Amend last commit' }).isDisabled()).toBe(true)
  const message = page.getByLabel('Commit message')
  await message.fill('Prices go up')
  await page.setViewportSize({ width: 1280, height: 500 })
  await page.getByRole('button', { name: 'Commit', exact: true }).click()
  const stopped = page.getByRole('alert').getByText('A Git hook stopped the commit')
  await stopped.waitFor()
  // It shows without scrolling, however low the panel is.
  const isSeen = (element: HTMLElement) => {
    // What lies at a point just inside the element's corner must belong to it. If something covers
    // that corner or it is out of view, another element or null is found, and the answer is false.
    const { left, top } = element.getBoundingClientRect()
    return element.contains(document.elementFromPoint(left + 2, top + 2))
  }
  await expect.poll(() => stopped.evaluate(isSeen)).toBe(true)
  await page.setViewportSize({ width: 1280, height: 900 })
  expect(await page.getByText('problem 20').isVisible()).toBe(true)
  // At first just the end of the output is there: its twentieth line can be seen, while the
  // twelfth isn't even in the page.
  expect(await page.getByText('problem 12').count()).toBe(0)
  await page.getByRole('button', { name: 'Show output' }).click()
  // What mends the problem isn't staged yet.
  write('both.txt', 'mended\n')
  const leftOut = page.getByText('1 staged file has changed since')
  await leftOut.waitFor()
  await page.screenshot({ path: '.cache/screenshots/changes-panel-hook.png' })
  await page.getByRole('checkbox', { name: 'Stage both.txt' }).click()
  await leftOut.waitFor({ state: 'detached' })

  // It fails while the panel shows something else, and is found again from there.
  const finished = join(repository.path, '.git/finished')
  // The hook waits for a file, so the test chooses the moment of failure. Writing over an existing
  // hook keeps its mode, which is why no chmod follows here.
  writeFileSync(hook, `#!/bin/sh\nuntil [ -e '${finished}' ]; do sleep 0.1; done\nexit 1\n`)
  await message.press('Control+Enter')
  await page.getByRole('button', { name: 'Cancel commit' }).waitFor()
  await page.getByRole('radio', { name: /comment/i }).click()
  // The hook is let go after the message field has left the page, so the failure is sure to arrive
  // while the panel shows the comments.
  await message.waitFor({ state: 'detached' })
  writeFileSync(finished, '')
  await page.getByText('Unable to commit to prices').waitFor()
  await page.getByRole('button', { name: 'Show', exact: true }).click()
  expect(await message.inputValue()).toBe('Prices go up')

  // The hook takes no notice.
  writeFileSync(hook, '#!/bin/sh\ntrap "" INT TERM\nsleep 600\n')
  await message.press('Control+Enter')
  await page.getByRole('button', { name: 'Cancel commit' }).click()
  await page.getByRole('status').getByText('Cancelling…').waitFor()
  // The hook would sleep for 600 seconds, as long as the whole test may take, so waiting for its
  // own end would not pass.
  await page.getByRole('button', { name: 'Cancel commit' }).waitFor({ state: 'detached' })
  rmSync(hook)

  const lost = join(repository.path, '.git/lost')
  // A linked worktree has its index in a Git folder of its own, so Git is asked where that is.
  // While this file exists, Git refuses to write the index.
  const lock = join(await git('rev-parse', '--absolute-git-dir'), 'index.lock')
  writeFileSync(lock, '')
  await message.press('Control+Enter')
  await page.getByRole('alert').getByText('Another Git process is busy').waitFor({ timeout: 60_000 })
  rmSync(lock)
  expect(await message.inputValue()).toBe('Prices go up')
  // Git finishes a commit of which the page hears nothing more.
  writeFileSync(hook, `#!/bin/sh\nuntil [ -e '${lost}' ]; do sleep 0.1; done\n`)
  // The hook was removed above, so this one is a new file and needs its mode set again.
  chmodSync(hook, 0o755)
  await page.route('**/git/commit', (route) => {
    // The request does reach the server, but the page sees a broken connection. It isn't awaited,
    // because the hook holds the commit back until the file below is written.
    void route.fetch().catch(() => {})
    return route.abort('connectionreset')
  })
  await message.press('Control+Enter')
  await page.getByRole('alert').getByText('Orvane did not answer').waitFor()
  writeFileSync(lost, '')
  // Nobody presses anything after the error: the field goes once the commit that the page heard
  // nothing of has been made.
  await message.waitFor({ state: 'detached' })
  rmSync(hook)
  // The commit has the two staged files. Neither plain.txt nor src/late.txt was staged, so neither
  // is in it.
  expect(await git('show', '--format=%s', '--name-only')).toBe('Prices go up\n\n*\nboth.txt')
  await row('both.txt').waitFor({ state: 'detached' })

  await choose('plain.txt', 'Delete')
  await question.getByRole('button', { name: 'Delete file' }).click()
  await expect.poll(() => existsSync(join(worktreePath, 'plain.txt'))).toBe(false)

  // The rest is committed along with the new text, which leaves a clean tree for the rebase. Main
  // then changes the same single line, so that both rebase and merge must stop at it.
  await git('add', '--all')
  write('conflict.txt', 'ours\n')
  await git('commit', '--all', '--message', 'Ours')
  await repository.commit({ 'conflict.txt': 'theirs\n' })
  const isConflicted = () => row('conflict.txt').getByText('unresolved conflict').waitFor({ state: 'attached' })
  // Git exits with an error when it stops at a conflict, which is what is wanted here.
  await git('rebase', 'main').catch(() => {})
  await isConflicted()
  await choose('conflict.txt', 'Use current version')
  await question.getByText('In a rebase, your own version is the incoming one.').waitFor()
  await question.getByRole('button', { name: 'Cancel' }).click()
  // The rebase has to be gone before the merge can begin from the branch's own commit.
  await git('rebase', '--abort')
  await row('conflict.txt').getByText('unresolved conflict').waitFor({ state: 'detached' })
  await git('merge', 'main').catch(() => {})
  await isConflicted()
  await choose('conflict.txt', 'Mark resolved')
  await question.getByText('still has conflict markers').waitFor()
  await question.getByRole('button', { name: 'Cancel' }).click()
  await choose('conflict.txt', 'Use incoming version')
  await question.getByRole('button', { name: 'Use incoming version' }).click()
  // One staged change and no unmerged entry: the conflict is settled in the index, whose content
  // is read next.
  await expect.poll(status).toEqual(['M  conflict.txt'])
  expect(await git('show', ':conflict.txt')).toBe('theirs')
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.screenshot({ path: '.cache/screenshots/changes-panel-merge.png' })
}, 600_000)
