import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { GitHubStandIn } from './kit/hosts/github/github.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClientAt } from './kit/requests.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

/**
 * Two minutes, asked four times a second, instead of the short default of `expect.poll`: several
 * steps wait for an agent process, git and the host in turn.
 */
const patience = { timeout: 120_000, interval: 250 }

test('without an account a task goes from its prompt to the archive, and leaves no worktree or branch behind', async () => {
  const github = new GitHubStandIn()
  const pat = github.addToken('ghp_ada', 'ada')
  github.addRepository('acme/app')
  // The prompt picks the steps, so the `Look it over` that `task_create` hands to the sub-task is
  // what makes the second session send `Sound` to its parent. The `woken` steps read the inbox and
  // say `{answer}`, which brings the message into the history that `heard` searches.
  using scripted = scriptedAgent({
    prompts: {
      'Mend the cart': [
        { do: 'edit', path: 'cart.txt', text: 'mended\n' },
        { do: 'call', tool: 'task_note_write', args: { title: 'Cause', content: 'A total was rounded twice.' } },
        { do: 'call', tool: 'task_create', args: { name: 'Review', prompt: 'Look it over', relation: 'subtask-of' } },
      ],
      'Look it over': [{ do: 'call', tool: 'session_send', args: { to: 'parent', message: 'Sound', status: 'done' } }],
    },
    woken: [
      { do: 'call', tool: 'inbox_read' },
      { do: 'say', text: '{answer}', chunk: 10_000 },
    ],
  })
  using repository = await createRepository()
  const pushUrl = await repository.addRemote()
  // Records main as the default branch of origin in the clone, as `git clone` would do.
  await repository.git('remote', 'set-head', 'origin', 'main')
  await using hosts = await startHosts([github])
  await using server = await startServer({ env: hosts.env })
  const { app, agent, git, provider } = await pageClientAt(server.signInAddress)
  await provider.registerSelfHosted({ providerId: 'github', domain: 'github.com', pat, expectedAccountId: 'local' })
  const { command, args } = scripted
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', command, args, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })

  const { task, worktrees, sessionId } = await app.launchTask({
    adapterId: 'custom:a',
    taskName: 'Cart',
    prompt: 'Mend the cart',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  const { worktreePath } = worktrees[0]!
  const call = (tool: string, args: Record<string, unknown>) =>
    agent.sendPrompt(sessionId!, promptOf({ do: 'call', tool, args }))
  // A tool's answer is JSON inside a JSON string, so its quotes come out escaped. With the
  // backslashes dropped, `\"status\":\"done\"` reads `"status":"done"` however deep it was nested.
  const heard = async () => JSON.stringify((await agent.getSessionHistory(sessionId!)).updates).replaceAll('\\', '')

  const findSubTask = async () => (await app.listTasks()).find(({ name }) => name === 'Review')
  // Creating the sub-task is the last of the three scripted steps. Once it is found the edit and
  // the note are done too, so the two checks below need no polling.
  await expect.poll(findSubTask, patience).toMatchObject({ relations: [{ relation: 'subtask-of', taskId: task.id }] })
  expect((await app.getTaskContext(task.id)).items).toContainEqual(
    expect.objectContaining({ title: 'Cause', content: 'A total was rounded twice.' }),
  )
  // The agent worked in the worktree, so the file is there and not in the repository's own folder.
  expect([worktreePath, repoPath].map((folder) => existsSync(`${folder}/cart.txt`))).toEqual([true, false])

  const { id: subTaskId } = (await findSubTask())!
  await call('session_start', { taskId: subTaskId, role: 'reviewer' })
  await expect.poll(heard, patience).toContain('"status":"done","text":"Sound"')

  // Asks for the archiving through the agent, checks that the task stays active until the request
  // is approved, and then approves it. It ends by waiting for an empty list of approvals, so that
  // the first entry in the next call belongs to that call.
  async function approveArchiving(taskId: string, cleanup: boolean) {
    await call('task_archive', { taskId, cleanup })
    await expect.poll(() => agent.listPendingApprovals(), patience).toMatchObject([{ kind: 'task-archive' }])
    expect(await app.getTask(taskId)).toMatchObject({ status: 'active' })
    await agent.resolveApproval((await agent.listPendingApprovals())[0]!.id, 'approve')
    await expect.poll(() => app.getTask(taskId), patience).toMatchObject({ status: 'archived' })
    await expect.poll(() => agent.listPendingApprovals(), patience).toEqual([])
  }
  await approveArchiving(subTaskId, false)
  await expect.poll(heard, patience).toContain('"status":"approved"')

  // From here on the clone belongs to the host, and pushes go to a folder.
  await repository.git('remote', 'set-url', 'origin', 'https://github.com/acme/app.git')
  await repository.git('remote', 'set-url', '--push', 'origin', pushUrl)
  await repository.git('-C', worktreePath, 'add', 'cart.txt')
  await repository.git('-C', worktreePath, 'commit', '--quiet', '-m', 'Round once')
  const headSha = await repository.git('-C', worktreePath, 'rev-parse', 'HEAD')
  const pullRequest = github.addPullRequest('acme/app', { headRef: 'cart', headSha, title: 'Round once' })
  await git.push(worktreePath, { publish: true })
  // Refreshes before it reads, so each turn of a poll asks the host anew; otherwise the merge
  // could go unnoticed.
  async function readPullRequests() {
    await app.refreshTaskProviderData(task.id)
    return (await app.getTask(task.id))?.prLinks
  }
  await expect.poll(readPullRequests, patience).toMatchObject([{ title: 'Round once', headSha }])

  // Its commit never reaches the clone's main, as after a squash: only the host knows that the branch may go.
  github.update(pullRequest, { state: 'MERGED' })
  // The server has to know of the merge before the cleanup is asked for, as the local history
  // gives no sign of it.
  await expect.poll(readPullRequests, patience).toMatchObject([{ merged: true }])
  await approveArchiving(task.id, true)
  // The task can already count as archived while git is still at work, so the branch is polled
  // for. The folder and git's own list of worktrees are then read once.
  await expect.poll(() => repository.git('branch', '--list', 'cart'), patience).toBe('')
  expect(existsSync(worktreePath)).toBe(false)
  expect(await repository.git('worktree', 'list', '--porcelain')).not.toContain('cart')
  expect(github.faults).toEqual([])
}, 400_000)
