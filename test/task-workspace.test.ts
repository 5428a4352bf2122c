/*
 * Works the tabs and panes of a task: a shell is opened, kept and closed, a repository command is
 * stopped and run again, and an old session is continued. The page does what a person would do,
 * while the terminal API and files on disk tell what really ran. Long sleeps keep the processes
 * alive, so the dialog before closing, the busy state and the Stop button have something to refer
 * to. The shell opened first is left running until the last step closes it.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { openTerminalPages } from './kit/terminal-pages.ts'

test('the terminals and sessions of a task are started, stopped and closed from its tabs and panes', async () => {
  await using pages = await openTerminalPages('workspace-page')
  using scripted = scriptedAgent({})
  using repository = await createRepository()
  const { app, terminal } = pages.requests
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const { task, worktrees } = await app.launchTask({
    adapterId: 'custom:a',
    taskName: 'Cart',
    prompt: 'Mend the cart',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  const { worktreePath, worktreeId } = worktrees[0]!
  await using window = await pages.open([], { task: task.id, width: 1280, height: 800 })
  const { page } = window
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/task-workspace-${name}.png` })
  const tabs = page.getByRole('tab')

  await page.getByRole('button', { name: 'New terminal' }).click()
  await page.getByRole('menuitem', { name: 'cart' }).click()
  await expect.poll(() => tabs.count()).toBe(1)
  // Whoever opens a terminal types into it next.
  await window.type('echo typed > typed.txt\n')
  await expect.poll(() => existsSync(join(worktreePath, 'typed.txt'))).toBe(true)
  // Keeps the shell busy for the rest of the test; both attempts to close it have to ask first
  // because of that.
  await page.keyboard.type('sleep 600\n')
  // No other terminal has been started yet, so the first in the list is this shell.
  const { id: shellId } = (await terminal.list())[0]!
  await expect.poll(() => terminal.probeBusy(shellId)).toMatchObject({ busy: true })

  const dialog = page.getByRole('alertdialog')
  await page.getByRole('button', { name: 'Close terminal' }).click()
  await dialog.getByText('sleep 600').waitFor()
  await screenshot('close')
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  // Cancel must leave the running process alone, not just close the dialog.
  expect(await terminal.probeBusy(shellId)).toMatchObject({ busy: true })

  const count = join(repository.path, 'count.txt')
  // Each start appends one line before it sleeps, so the lines in the file count the starts. The
  // file lies in the repository's folder, and its full path makes it independent of where the
  // command runs.
  const line = `echo run >> ${count}; sleep 600`
  const command = { name: 'Serve', command: line, trigger: 'manual' } as const
  const [serve] = await app.editRepoCommands(repoId, [{ kind: 'add', command }])
  const commandId = serve!.id
  await app.runRepoCommand({ repoId, commandId, worktreePath, worktreeId, taskId: task.id })
  // Gives `false` until the file exists, so the poll goes on instead of failing on the read.
  const runs = () => existsSync(count) && readFileSync(count, 'utf8')
  await expect.poll(runs).toBe('run\n')
  await page.getByRole('tab', { name: 'Serve' }).click()
  await page.getByRole('button', { name: 'Stop' }).click()
  // A double click has to start one run, not two: `run` from the first start plus a single new
  // line. One Stop button then shows that a single run is alive.
  await page.getByRole('button', { name: 'Run again' }).dblclick()
  await expect.poll(runs).toBe('run\nrun\n')
  await expect.poll(() => page.getByRole('button', { name: 'Stop' }).count()).toBe(1)
  await screenshot('command')

  await page
    .getByRole('button', { name: /^Go on from/ })
    .first()
    .click()
  await page.getByText(/^Continues “/).waitFor()
  await screenshot('sessions')

  await page.getByRole('tab', { name: 'Terminal' }).focus()
  // The count is taken relative to what is open, since the command and the sessions may have added
  // tabs. Delete acts on the focused tab and, as the sleep still runs, has to be confirmed.
  const before = await tabs.count()
  await page.keyboard.press('Delete')
  await dialog.getByRole('button', { name: 'Close terminal' }).click()
  await expect.poll(() => tabs.count()).toBe(before - 1)
}, 240_000)
