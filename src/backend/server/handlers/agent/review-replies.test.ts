/*
 * Follows review comments on their way to an agent: attached to a session, sent with a prompt, and
 * answered in their threads. `openReview` adds a task and two shortcuts for review items to a page
 * with a scripted agent. The first test keeps the agent busy to watch a queued prompt and then
 * sends a reply; the second lets the agent fail at its start and checks that each item still goes
 * with one prompt.
 */
import { expect, test } from 'vitest'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openAgentPage } from './testing/test-agent-page.ts'

async function openReview(script?: Parameters<typeof openAgentPage>[0]) {
  const page = await openAgentPage(script)
  const { ask, root } = page
  const { id: taskId } = root.db.createTask({ name: 'Task', prompt: '' })
  // `more` is spread last, so a test can override the defaults, such as the kind or the root, or
  // add `attachTo`.
  const add = (id: string, more: object = {}) =>
    ask('/api/review-items', {
      input: {
        id,
        taskId,
        kind: 'comment',
        homeKey: 'home',
        worktreeId: '',
        root: null,
        path: 'a.ts',
        side: 'additions',
        startLine: 1,
        endLine: 2,
        quoted: [],
        scope: 'working',
        body: 'Why?',
        originSessionId: null,
        ...more,
      },
    })
  // Fetches the list anew at each call, so the result shows the state after the requests before
  // it.
  const item = async (id: string) =>
    (await ask<ReviewItem[]>(`/api/review-items?taskId=${taskId}`)).find((each) => each.id === id)!
  return { ...page, taskId, add, item }
}

test('comments go with prompts, and replies in their threads reach the agent', async () => {
  const { taskId, add, item, start, settled, ask, request, agent, folder } = await openReview()
  await add('first', { root: folder })
  // The hanging turn keeps the session running. A prompt with delivery 'after-turn' therefore
  // stays in the queue and can still be removed.
  const hanging = promptOf({ do: 'hang' })
  const sessionId = await start({ taskId, initialPrompt: hanging, initialPromptId: 'p0', reviewItemIds: ['first'] })
  expect((await item('first')).sends).toMatchObject([{ sessionId, promptId: 'p0' }])
  await settled(sessionId, 'running')

  await add('second', { attachTo: sessionId })
  const prompt = { sessionId, prompt: 'look', promptId: 'p1', reviewItemIds: ['second'], delivery: 'after-turn' }
  await ask('/agent/send-prompt', prompt)
  expect(await item('second')).toMatchObject({ delivery: { state: 'sent', sessionId }, sending: false })
  // The attachment without any fields makes the request malformed, so it is refused with 400.
  expect(await request('/agent/send-prompt', { ...prompt, promptId: 'p2', attachments: [{}] })).toMatchObject({
    status: 400,
  })
  // Taking back the queued prompt also takes back the sending: the comment is attached to the
  // session again and can go with a later prompt.
  await ask('/agent/remove-queued-prompt', { sessionId, promptId: 'p1' })
  expect((await item('second')).delivery).toEqual({ state: 'attached', sessionId })

  const reply = (more: object = {}) =>
    request('/agent/review-reply', {
      input: { taskId, itemId: 'first', sessionId, body: 'Because.', promptId: 'r', seenUpTo: null, ...more },
    })
  await add('context', { kind: 'context', attachTo: sessionId })
  // Each row spoils one valid reply. Two rows also have an empty body and still expect the error
  // about the item, which pins the order of the checks: the item is looked up and its kind tested
  // before the body is.
  for (const [more, error] of [
    [{ promptId: 5 }, 'malformed reply'],
    [{ itemId: 'none', body: '' }, 'No review item: none'],
    [{ taskId: 'other' }, 'No review item: first'],
    [{ itemId: 'context', body: '' }, 'only a comment has replies'],
    [{ body: ' ' }, 'empty reply'],
    [{ body: 'x'.repeat(20_001) }, 'body too long'],
  ] as const) {
    expect((await reply(more)).answer).toMatchObject({ error })
  }
  // The hanging turn has to end first, so that the reply can reach the agent as a prompt of its
  // own.
  await ask('/agent/cancel', { sessionId })
  await settled(sessionId, 'idle', 'unread')
  expect((await reply()).status).toBe(200)
  // Two prompts are the initial one and the reply. The removed 'look' never got to the agent, or
  // the reply wouldn't be at index 1.
  await waitUntil(() => agent.received('session/prompt').length === 2, { what: 'the reply' })
  // The prompt names the place and the comment's id, quotes the comment and ends with the reply.
  // The path is relative because the item's root is the session's folder.
  expect(JSON.stringify(agent.received('session/prompt')[1]!.params)).toMatch(
    / on a\.ts:1-2 \[comment:first\].*> Why\?.*Because\./,
  )
  expect((await item('first')).replies).toMatchObject([{ author: 'user', sessionId, promptId: 'r', body: 'Because.' }])
}, 60_000)

test('what waits for an agent that cannot start has gone with its prompt, and not again with the next', async () => {
  // The agent exits with code 1 when it starts, so nothing that is sent can be delivered.
  const { taskId, add, item, start, request, root } = await openReview({ start: [{ do: 'die', code: 1 }] })
  await add('first')
  const prompt = { initialPrompt: 'look', initialPromptId: 'p0', reviewItemIds: ['first'] }
  const sessionId = await start({ taskId, ...prompt })
  await add('second', { attachTo: sessionId })
  const next = { sessionId, prompt: 'here, too', promptId: 'p1', reviewItemIds: ['second'] }
  const { status } = await request('/agent/send-prompt', next)
  const reply = { taskId, itemId: 'first', sessionId, body: 'Because.', promptId: 'r', seenUpTo: null }
  await request('/agent/review-reply', { input: reply })

  expect(status).not.toBe(200)
  // The undelivered prompts are kept in the order of sending, the reply's among them, although the
  // request for 'p1' didn't succeed.
  expect(root.db.getSessionPendingPrompts(sessionId).map(({ promptId }) => promptId)).toEqual(['p0', 'p1', 'r'])
  // One entry in `sends` for each comment: 'first' isn't sent again with 'p1', and 'second' counts
  // as sent although its prompt still waits.
  expect(await item('first')).toMatchObject({ sends: [{ promptId: 'p0' }], replies: [{ promptId: 'r' }] })
  expect(await item('second')).toMatchObject({ delivery: { state: 'sent' }, sends: [{ promptId: 'p1' }] })
}, 60_000)
