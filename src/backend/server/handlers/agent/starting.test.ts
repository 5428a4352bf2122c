/*
 * Starts sessions through the routes of a test server, then reads the database, the log of the
 * scripted agent and the insights to see what came of them. Each test opens a server and a page of
 * its own, so their rows don't mix. The tests with a repository add it and trust its location
 * before they start a session in it.
 */
import { expect, test } from 'vitest'
import type { StartSessionResult } from '#common/session/start-request.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { openAgentPage } from './testing/test-agent-page.ts'

test('a page says what to start, but not on whose behalf', async () => {
  const { start, root } = await openAgentPage()
  // Neither `scope` nor `origin` is a member of the request's schema, so both are dropped. The
  // handler picks the origin: without a source session it is `manual-sibling`, with one it is
  // `from-session`.
  const first = await start({ scope: 'panel', origin: 'agent' })
  const second = await start({ sourceSessionId: first })
  const [one, two] = [first, second].map((id) => root.db.getSessionMetadata(id)!)
  expect([one!.origin, two!.origin]).toEqual(['manual-sibling', 'from-session'])
  expect(one!.scope).toBeUndefined()
}, 60_000)

test('an agent of the docked assistant is told where the user is', async () => {
  const { ask, settled, agent } = await openAgentPage()
  const request = { adapterId: 'custom:a', initialPrompt: 'say hello', location: { page: 'dashboard' } }
  const { sessionId } = await ask<StartSessionResult>('/agent/panel-sessions', request)
  await settled(sessionId, 'unread')
  expect(JSON.stringify(agent.received('session/prompt'))).toContain('The user is on the dashboard.')
}, 60_000)

test('a session starts in the worktree that its task was planned with', async () => {
  using repository = await createRepository()
  const { ask, start, record, root } = await openAgentPage()
  const { id: repoId } = await ask<RepoRecord>('/api/repos', { path: repository.path })
  await ask('/api/locations-trust', { locations: [{ kind: 'repo', id: repoId }] })
  const { id: taskId } = root.db.createTask({ name: 'Planned', prompt: '', worktrees: [] })
  // Only a plan so far: the task has no worktree until the start makes one, which also empties the
  // list of planned places.
  root.db.saveTaskPlannedPlace(taskId, repoId, { branchName: 'planned', strategy: 'new-branch' })
  // The empty ids must lose against those of the planned place, which the handler spreads after
  // the request.
  const session = await record(await start({ taskId, repoId: '', worktreeId: '' }))
  const [bound] = root.db.getTaskWorktreeEntries(taskId)
  expect(session).toMatchObject({ repoId, worktreeId: bound!.worktreeId })
  expect([root.db.getWorktree(bound!.worktreeId)!.branch, root.db.listTaskPlannedPlaces(taskId)]).toEqual([
    'planned',
    [],
  ])
}, 60_000)

test('a repository that is removed takes along its agents and their conversations, and no others', async () => {
  using repository = await createRepository()
  const { agent, ask, request, start, settled, root } = await openAgentPage()
  const { id } = await ask<RepoRecord>('/api/repos', { path: repository.path })
  await ask('/api/locations-trust', { locations: [{ kind: 'repo', id }] })
  // Belongs to no repository, so its record has to outlive the removal.
  const elsewhere = await start()
  const here = await start({ repoId: id, worktreePath: repository.path, initialPrompt: 'say hello' })
  await settled(here, 'unread')
  // Read before the removal, to have a process to watch once the session's record is gone.
  const { pid } = agent.received('session/prompt')[0]!
  expect(await request('/api/repos', { id }, 'DELETE')).toMatchObject({ status: 200 })
  expect(root.db.getAllSessionMetadata().map((session) => session.id)).toEqual([elsewhere])
  expect(root.db.getRepos()).toEqual([])
  await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'the end of the agent' })
  // What it did still counts, under the repository's name.
  const range = { from: Date.now() - 3_600_000, to: Date.now() }
  // One turn is expected, since only the session in the repository got a prompt.
  const { groups } = root.insights.metric({ id: 'turns', range, groupBy: ['repo'] })
  expect(groups).toContainEqual(expect.objectContaining({ value: 1, label: 'repository' }))
}, 60_000)
