import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { rangeOfPeriod } from '#ui/insights/data/period.ts'
import { noLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { startBrowser } from './kit/browser.ts'
import { writeFiles } from './kit/folders.ts'
import { GitHubStandIn } from './kit/hosts/github/github.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { openServedPage } from './kit/served-page.ts'
import { startServer } from './kit/server.ts'

/**
 * For the steps that wait on a clone, a launch or an agent.
 */
const patience = { timeout: 60_000 }

test('"Review" on a pull request clones its repository and starts one task on its branch, also when the answer is lost', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  const remote = await repository.addRemote()
  await repository.git('switch', '-c', 'hold-wheels')
  // An empty commit sets the branch apart from its base without touching a file.
  await repository.git('commit', '--allow-empty', '-m', 'Hold the wheels')
  // The server clones from the remote, so the branch has to be there and not just in the local
  // repository.
  await repository.git('push', 'origin', 'hold-wheels')
  const address = 'https://github.com/ada/shop.git'

  const github = new GitHubStandIn()
  github.addToken('token-of-ada', 'ada')
  // Sixteen characters eight times, less the last space, make 127, which is longer than the 80
  // that a task's name is cut to below.
  const title = 'Hold the wheels '.repeat(8).trim()
  const pull = github.addPullRequest('ada/shop', { title, author: 'bob', headRef: 'hold-wheels' })
  using scripted = scriptedAgent({})
  await using hosts = await startHosts([github])
  // With insteadOf git replaces the public address by the local remote, so the clone needs no
  // network. Backslashes in the path become slashes, because git's configuration reads a backslash
  // as an escape.
  const gitConfig = `[user]\n\tname = Ada\n\temail = ada@example.com\n[url "${remote.replaceAll('\\', '/')}"]\n\tinsteadOf = ${address}\n`
  await using server = await startServer({ env: hosts.env, homeFiles: { '.gitconfig': gitConfig } })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app, insights, provider } = pageClient(server.origin, token!)
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const pat = { providerId: 'github', domain: github.origin, pat: 'token-of-ada', expectedAccountId: 'local' } as const
  await provider.registerSelfHosted(pat)

  // A mode remembered from an earlier launch. The test later makes sure that it is not applied to
  // a task begun from a pull request.
  const lastUsed = { ...noLaunchOverrides, adapterIdOverride: 'custom:a', modeId: 'code' }
  await page.evaluate((stored) => localStorage.setItem('orvane.launchChoice', stored), JSON.stringify(lastUsed))
  using items = await openServedPage(page, server, 'items-page')
  const answers: number[] = []
  // The request does reach the server, which does the work. A success is then cut off as a reset
  // connection, while a refusal such as the taken folder is passed on, so the page can show it.
  await page.route('**/task-launch', async (route) => {
    const answer = await route.fetch()
    answers.push(answer.status())
    if (answer.ok()) await route.abort('connectionreset')
    else await route.fulfill({ response: answer })
  })
  await items.open({ token: token!, pull: `https://github.com/ada/shop/pull/${pull.number}` })
  // Where it would be cloned to lies something of the person's own, so they choose the folder.
  const folder = join(server.home, 'Projects', 'shop')
  writeFiles(folder, { 'list.txt': 'Bread' })
  const outcome = () => page.getByRole('status').first().textContent()
  await page.getByRole('button', { name: 'Review' }).click()
  await expect.poll(outcome, patience).toBe('folder-taken')
  // Clears the way for the second attempt, which then gets as far as asking for trust.
  rmSync(folder, { recursive: true })

  await page.getByRole('button', { name: 'Review' }).click()
  await page.getByRole('button', { name: 'Trust' }).click()
  await expect.poll(outcome, patience).not.toBe('folder-taken')
  await page.screenshot({ path: '.cache/screenshots/item-actions.png' })

  const tasks = await app.listTasks()
  // One task, although the page never got the answer that told of it. The status 200 below proves
  // that a successful answer was in fact dropped.
  expect(tasks).toHaveLength(1)
  expect(answers).toContain(200)
  const [task] = tasks
  expect(task!.name).toHaveLength(80)
  expect(task!.worktreeEntries).toMatchObject([{ branch: 'hold-wheels' }])
  expect(task!.prLinks).toMatchObject([{ identifier: String(pull.number) }])
  // Somebody else has written what the agent reads first.
  await expect.poll(() => scripted.received('session/prompt').length, patience).toBe(1)
  // The stored mode "code" was not sent to the agent.
  expect(scripted.received('session/set_mode')).toEqual([])
  const range = rangeOfPeriod('7d', Date.now())
  // "Review" was clicked twice, but the attempt that met the taken folder doesn't count as fired.
  const countFired = () => insights.metric({ id: 'actions_fired', range, filters: { action: 'default-review' } })
  await expect.poll(countFired).toMatchObject({ value: 1 })

  // A panel beside a list tells of the task, of what is still to be read, and of what is gone.
  const [{ id: repoId, path: repoPath }] = (await app.getRepos()) as [RepoRecord]
  const repoConfig = { repoId, repoPath, strategy: 'new-branch', branchName: 'bolt' } as const
  // A second worktree for the same task. The file written into it is never committed, so "bolt"
  // shows 1 and "hold-wheels" 0.
  const { worktreePath } = await app.createTaskWorktree(task!.id, repoConfig)
  writeFileSync(join(worktreePath, 'bolt.txt'), 'M8')
  const panel = page.getByRole('region', { name: 'Panel' })
  const textsOf = (name: string) => panel.getByRole('list', { name }).getByRole('listitem').allTextContents()
  // The panel's entry carries the full title of 127 characters, unlike the task's shortened name.
  await expect.poll(() => textsOf('Panels'), patience).toEqual(['task', title, 'gone'])
  await expect.poll(() => textsOf('Lost'), patience).toEqual(['hold-wheels: 0', 'bolt: 1'])
  await panel.getByRole('note').getByText('Set up 1 of 1').waitFor()

  await panel.getByRole('button', { name: 'Unpin' }).click()
  await panel.getByRole('button', { name: 'Refresh' }).click()
  await panel.getByRole('button', { name: 'Back to the worktrees' }).click()
  const worktrees = panel.getByRole('button', { name: 'Worktrees', exact: true })
  // Going back must return the keyboard focus to the button of the worktrees, not merely show it.
  await expect.poll(() => worktrees.evaluate((button) => button === document.activeElement)).toBe(true)
  await page.screenshot({ path: '.cache/screenshots/item-panel.png' })

  // The task doesn't hold this issue, so its agent could not look it up.
  await panel.getByRole('button', { name: 'Plan #7' }).click()
  // The dialog's last button is the one that lets the action go on.
  await page.getByRole('alertdialog').getByRole('button').last().click()
  await panel.getByText('Told').waitFor()
}, 300_000)
