/*
 * Takes a task from its prompt to its waking, with a local GitHub in place of the public one. The
 * agent's output names two pull requests, the server links the one that fits the repository, and
 * the task is put on hold until its checks end. The server restarts in between, so the hold and a
 * pending removal have to come from what it stored.
 */
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { GitHubStandIn } from './kit/hosts/github/github.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClientAt } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('the pull request that an agent publishes is linked, and its checks wake the task after a restart', async () => {
  const github = new GitHubStandIn()
  const pat = github.addToken('ghp_ada', 'ada')
  // Without a conclusion the check is still running, which the task shows as pending. The object
  // is kept, because changing it later changes what this GitHub answers.
  const check = github.addCheck(github.addPullRequest('acme/app', { title: 'Mend' }), { conclusion: null })
  const notice = (repo: string) => {
    const facts = { provider: 'github', url: `https://github.com/${repo}/pull/1`, repo, identifier: '1' }
    const text = `Unexpected case: ${JSON.stringify({ type: 'system', subtype: 'code_change_published', ...facts })}`
    return { do: 'complain', text } as const
  }
  // Both notices have the same shape and number and differ in the repository alone. The link
  // expected below is a list of exactly one, so other/app must not be in it.
  using agent = scriptedAgent({ prompts: { Publish: [notice('other/app'), notice('acme/app')] } })
  using repository = await createRepository()
  await repository.git('remote', 'add', 'origin', 'https://github.com/acme/app.git')
  await using hosts = await startHosts([github])
  await using server = await startServer({ env: hosts.env })
  const { app, provider } = await pageClientAt(server.signInAddress)
  await provider.registerSelfHosted({ providerId: 'github', domain: 'github.com', pat, expectedAccountId: 'local' })
  const { command, args } = agent
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', command, args, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })

  const repos = [{ repoId, repoPath, strategy: 'main' as const }]
  const { task } = await app.launchTask({ adapterId: 'custom:a', prompt: 'Publish', repos })
  const patience = { timeout: 120_000, interval: 250 }
  await expect
    .poll(() => app.getTask(task.id), patience)
    .toMatchObject({ prLinks: [{ title: 'Mend', checks: 'pending' }] })
  await app.setTaskStage(task.id, 'on-hold', { wake: { on: 'ci', anyPr: true } })

  // A removal that can still be undone outlives the restart too.
  const note = await app.addTaskContextItem(task.id, { title: 'Note', content: 'Keep me' })
  await app.setTaskResourceState(task.id, [note.id], 'removing')

  await server.restart()
  expect(await app.listTaskResources(task.id)).toContainEqual(
    expect.objectContaining({ id: note.id, bindingState: 'removing' }),
  )
  // Set only after the restart, so the server that put the task on hold can't have seen it pass.
  check.conclusion = 'SUCCESS'
  await expect
    .poll(() => app.getTask(task.id), patience)
    .toMatchObject({ status: 'active', notices: [{ kind: 'woke', detail: 'ci-passed' }] })
}, 400_000)
