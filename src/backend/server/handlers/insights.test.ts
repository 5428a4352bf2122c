/*
 * Drives the insights requests over HTTP as a signed-in page would. One action is recorded, each
 * listed metric is asked for by its id, and then bad or unknown questions are tried. The order
 * matters: the counts of 1 rest on the writes made before them, and `clear` comes near the end to
 * show that the recorded action is gone.
 */
import { expect, test } from 'vitest'
import type { MetricRequest } from '#common/insights/metrics.ts'
import { startTestServer } from '../testing/test-backend.ts'

const day = 24 * 60 * 60 * 1000

test('a page gets figures, and hears what is wrong with its question', async () => {
  const { signIn, root, lines } = await startTestServer()
  const page = signIn()
  const ask = async (path: string, body?: unknown) => {
    const response = await page.request(`/api/insights/${path}`, { body })
    return [response.status, await response.json()]
  }
  // The range reaches a day to either side of now, so that whatever the test records falls inside
  // it.
  const range = { from: Date.now() - day, to: Date.now() + day }
  const action = { taskId: 't1', itemKind: 'task', action: 'custom', surface: 'menu', agentOrigin: 'explicit-pick' }
  expect(await ask('action-fired', action)).toEqual([200, null])

  const [, metrics] = (await ask('metrics')) as [number, { id: string }[]]
  for (const { id } of metrics)
    expect(await ask('metric', { id, range } satisfies MetricRequest)).toMatchObject([200, { id }])
  expect(await ask('metric', { id: 'actions_fired', range })).toMatchObject([200, { value: 1 }])
  const { id: taskId } = root.db.createTask({ name: 'Fix it', prompt: '' })
  const snapshot = { state: 'OPEN', createdAt: new Date().toISOString() }
  root.db.attachTaskLink(taskId, { url: 'https://github.com/me/app/pull/7', provider: 'github', kind: 'pr', snapshot })
  expect(await ask('metric', { id: 'pull_requests', range })).toMatchObject([200, { value: 1 }])
  expect(await ask('metric', { id: 'luck', range })).toMatchObject([400, { error: "there is no metric 'luck'" }])
  expect(await ask('task-relations', { taskId: 'gone' })).toEqual([200, null])
  expect(await ask('session-links', {})).toMatchObject([400, { error: 'sessionId is required' }])

  expect(await ask('clear', {})).toEqual([200, null])
  expect(await ask('metric', { id: 'actions_fired', range })).toMatchObject([200, { n: 0 }])
  // Refusals such as the 400 for 'luck' are answers to the page, and must not reach the log as
  // errors.
  expect(lines.filter(({ level }) => level === 'error')).toEqual([])
})
