import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('the first page shows what each task wants, and how far it is without anybody opening it', async () => {
  using repository = await createRepository()
  using scripted = scriptedAgent({
    prompts: {
      Ask: [{ do: 'tool', call: { title: 'npm test', kind: 'execute' }, permission: {} }],
      Finish: [{ do: 'say', text: 'Done.' }],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))
  await page.goto(`${server.origin}/#/dashboard`)

  const launch = (prompt: string) =>
    app.launchTask({
      adapterId: 'custom:a',
      taskName: prompt,
      prompt,
      repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: prompt.toLowerCase() }],
    })
  await launch('Ask')
  const { task, worktrees } = await launch('Finish')
  const tasks = page.getByRole('region', { name: 'Tasks' })
  await tasks.getByRole('button', { name: /^Needs you\s*1$/ }).waitFor()
  await tasks.getByRole('button', { name: /^Unread\s*1$/ }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/dashboard-buckets.png' })

  await repository.git('-C', worktrees[0]!.worktreePath, 'commit', '--allow-empty', '-m', 'Work')
  await expect
    .poll(async () => (await app.listTaskStages()).find(({ taskId }) => taskId === task.id)?.stage, { timeout: 60_000 })
    .toBe('development')
}, 300_000)
