/*
 * Takes conversations begun outside a task, one known only from its transcript and one reported as
 * running, and turns each into a task on a test server. Every conversion is requested twice at
 * once, to show that repeats end in the same task. The second conversation builds on the first,
 * since both work in the same folder and must share its worktree.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startTerminalServer } from '#backend/agents/terminal/testing/test-terminal-server.ts'
import { answer, prompt, toLines } from '#backend/agents/terminal/transcripts/testing/test-feed.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'

const adapterId = 'claude-code'
/**
 * Repeating the digit eight times gives two ids that differ only in their first group, 11111111
 * and 22222222.
 */
const [stored, running] = ['1', '2'].map((digit) => `${digit.repeat(8)}-0000-4000-8000-000000000000`)
const soon = { timeout: 60_000 }

test('a stored and a running conversation each become one task, and go on in their own folder', async () => {
  using repository = await createRepository()
  await using server = await startTerminalServer()
  const { app, agent, home } = server
  const cwd = join(repository.path, 'web')
  mkdirSync(cwd)
  await app.addTrustedFolder(repository.path)
  await app.setSetting('externalSessions.enabled', 'true')
  const transcript = toLines({ ...prompt('Mend the cart'), cwd }, answer('Done'))
  // The transcript is placed in a folder named after the working directory, with everything but
  // letters and digits turned into a hyphen: /tmp/x/web becomes -tmp-x-web.
  writeFiles(home, { [`.claude/projects/${cwd.replace(/[^a-z\d]/gi, '-')}/${stored}.jsonl`]: transcript })
  const sessionOf = async (id: string) => (await agent.listSessions()).find((session) => session.id === id)

  const [found] = (await agent.listDiscoveredSessions(cwd)).sessions
  const asked = { ...found!, title: 'Mend the cart' }
  // One conversation is asked for by two different requests at once, and both must answer with the
  // same task and session.
  const [first, second] = await Promise.all([app.orvaneizeStoredSession(asked), app.orvaneizeResumableSession(asked)])
  expect(second).toMatchObject({ task: { id: first.task.id }, sessionId: first.sessionId })
  const { repoId, worktreeId } = first.task.worktreeEntries[0]!
  expect(await sessionOf(first.sessionId)).toMatchObject({
    taskId: first.task.id,
    repoId,
    worktreeId,
    worktreePath: cwd,
  })

  // The server writes the port and token of its hook endpoint to this file. The test uses them to
  // report a prompt as a running agent would, without starting one.
  const endpoint = readFileSync(join(home, '../data/hooks/endpoint.json'), 'utf8')
  const { port, token } = JSON.parse(endpoint) as { port: number; token: string }
  await fetch(`http://127.0.0.1:${port}/agents/hooks`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify({ providerId: adapterId, event: 'UserPromptSubmit', sessionId: running, cwd }),
  })
  const outside = async () => (await agent.listSessions()).find(({ external }) => external)
  await expect.poll(outside, soon).toBeDefined()
  const { id: sessionId } = (await outside())!
  // Only the first answer is kept. That the second request made no further task shows in the list
  // below, which has just two entries.
  const [{ task }] = (await Promise.all(
    [1, 2].map(() => app.orvaneizeExternalSession({ sessionId, name: 'Outside' })),
  )) as [typeof first]
  expect(await sessionOf(sessionId)).toMatchObject({ taskId: task.id })
  expect(await app.listTasks()).toMatchObject([
    { name: 'Mend the cart' },
    { name: 'Outside', worktreeEntries: [{ worktreeId }] },
  ])

  // What runs outside is not Orvane's to end: it outlives its task.
  await app.deleteTask(task.id)
  // The session is still listed as running, but its link to the deleted task is gone.
  expect(await outside()).toMatchObject({ id: sessionId, state: 'running' })
  expect(await outside()).not.toHaveProperty('taskId')
}, 240_000)
