/*
 * Follows a published page from the agent's tool call to the browser. A scripted agent sends a
 * completed `Artifact` call, which should give the task a link; the preview is then opened by
 * session and tool call, and its files are fetched with the capability from that answer.
 */
import { expect, test } from 'vitest'
import { writeFiles } from '#test/kit/folders.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openAgentPage } from './testing/test-agent-page.ts'

test('a page that an agent publishes is a link of its task, and can be looked at with its files', async () => {
  const { start, settled, ask, root, page, folder } = await openAgentPage()
  writeFiles(`${folder}/site`, { 'report.html': 'Report', 'report.css': 'body {}', 'secret.txt': 'secret' })
  root.db.createTask({ id: 'task', name: 'Task' } as never)
  const changes: unknown[] = []
  // Listening starts before the session does, so the change can't be missed.
  root.events.on('task-resources-changed', (change) => changes.push(change))
  const toolResponse = { url: 'https://pages.example/1', title: 'Report', path: 'report.html' }
  const publish = {
    sessionUpdate: 'tool_call',
    toolCallId: 'call',
    title: 'Publish',
    status: 'completed',
    rawInput: { file_path: `${folder}/site/report.html` },
    _meta: { claudeCode: { toolName: 'Artifact', toolResponse } },
  }
  const sessionId = await start({ taskId: 'task', initialPrompt: promptOf({ do: 'update', update: publish }) })
  // The link and the event are checked only after the turn has ended.
  await settled(sessionId, 'unread')
  expect(changes).toEqual([{ taskId: 'task' }])
  expect(root.db.listTaskLinks('task').map(({ link }) => [link.kind, link.title])).toEqual([['artifact', 'Report']])

  const open = (toolCallId: string) =>
    ask<{ status: string; capability: string }>('/api/artifact-preview/open', { sessionId, toolCallId })
  // An unknown call is an ordinary answer with a status, not a failed request.
  expect(await open('other')).toEqual({ status: 'missing' })
  const opened = await open('call')
  expect(opened).toMatchObject({ status: 'ok', fileName: 'report.html' })
  const statusOf = async (name: string, capability = opened.capability) =>
    (await page.request(`/artifact-preview/${capability}/${name}`)).status
  // `secret.txt` lies in the same folder as the other two, yet isn't served. `Promise.all` keeps
  // the order of the names, so the third status belongs to it.
  expect(await Promise.all(['report.html', 'report.css', 'secret.txt'].map((name) => statusOf(name)))).toEqual([
    200, 200, 404,
  ])
  // The file name is one that was just served, so the 404 is due to the capability alone.
  expect(await statusOf('report.html', 'guess')).toBe(404)
}, 60_000)
