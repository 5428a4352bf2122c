/*
 * Checks how a request that an agent has put to a person is described for a page. The first test
 * runs a scripted agent through a permission and then a question: it waits for the session to need
 * an answer, fetches the detail by the id from the session's record, and answers. The others call
 * the describing functions directly, for the length limit on diffs and for requests reported by
 * hooks.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { describeHookRequest, describeLoggedRequest } from './request-detail.ts'
import { openAgentPage } from './testing/test-agent-page.ts'

test('a page sees what an agent asks for until it is answered', async () => {
  const { start, settled, ask, record, folder } = await openAgentPage()
  const call = {
    title: 'Fix it',
    kind: 'edit',
    rawInput: { command: 'sed -i', description: 'Repairs a' },
    content: [{ type: 'diff', path: `${folder}/a`, oldText: null, newText: 'new' }],
    locations: [{ path: 'a', line: 3 }, { path: 'b' }],
  } as const
  const question = {
    do: 'question',
    message: 'Which one?',
    schema: { type: 'object', properties: { pick: { type: 'string', title: 'Pick' } } },
  } as const
  const sessionId = await start({
    initialPrompt: promptOf({ do: 'tool', call: { ...call } as never, permission: {} }, question),
  })
  // The id is known from the session's record, so the state has to be awaited before the record is
  // read. It runs once per request: after the permission is answered, the same session waits
  // again, with the question.
  const waiting = async () => {
    await settled(sessionId, 'waiting')
    const { pendingRequests: [pending] = [] }: SessionRecord = await record(sessionId)
    const { requestId } = pending!
    return { requestId, detailPath: `/agent/pending-request-detail?sessionId=${sessionId}&requestId=${requestId}` }
  }
  const { requestId, detailPath } = await waiting()
  expect(await ask(detailPath)).toEqual({
    kind: 'permission',
    source: 'acp',
    requestId,
    title: 'Fix it',
    description: 'Repairs a',
    toolKind: 'edit',
    command: 'sed -i',
    commandTruncated: false,
    diffs: [{ path: `${folder}/a`, oldText: null, newText: 'new', overwrites: 'nothing' }],
    diffsTruncated: false,
    locations: [{ path: 'a', line: 3 }, { path: 'b' }],
    options: expect.arrayContaining([expect.objectContaining({ optionId: 'allow' })]) as unknown,
  })
  await ask('/agent/answer-request', { sessionId, requestId, answer: { kind: 'permission', optionId: 'allow' } })
  // An answered request has no detail any more: the same path that gave the whole description now
  // gives null.
  expect(await ask(detailPath)).toBeNull()

  const asked = await waiting()
  expect(await ask(asked.detailPath)).toMatchObject({ kind: 'question', description: 'Which one?', options: [] })
  const decision = { kind: 'decline' }
  const answer = { sessionId, requestId: asked.requestId, answer: { kind: 'question', decision } }
  expect(await ask('/agent/answer-request', answer)).toBe('answered')
}, 60_000)

test('diffs share one budget', () => {
  const diff = (length: number) => ({
    type: 'diff',
    path: 'a',
    oldText: 'o'.repeat(length),
    newText: 'n'.repeat(length),
  })
  // Each diff needs 30,000 characters. The first fits whole and leaves 10,000 of the 40,000. The
  // second spends those on its new text, so its old text is cut to nothing. The third finds an
  // empty budget and is left out.
  const toolCall = { toolCallId: 't', content: [diff(15_000), diff(15_000), diff(15_000)] } as never
  const detail = describeLoggedRequest({ type: 'permission_request', requestId: 'r', toolCall, options: [] })
  expect(detail.diffs!.map(({ oldText, newText }) => [newText.length, oldText!.length])).toEqual([
    [15_000, 15_000],
    [10_000, 0],
  ])
  // The tool call has neither title nor kind, which leaves the general title. Absent locations
  // leave out the key instead of giving an empty list.
  expect(detail).toMatchObject({ diffsTruncated: true, title: 'Tool' })
  expect(detail).not.toHaveProperty('locations')
})

test.each([
  {
    request: { kind: 'plan', requestId: 'r', summary: 'Rewrite' },
    detail: { kind: 'plan', title: 'Rewrite', plan: '1. Read', planTruncated: false },
  },
  {
    request: { kind: 'question', requestId: 'r', questions: [{ question: 'Red?' }] },
    detail: { kind: 'question', title: 'Red?', questions: [{ question: 'Red?' }] },
  },
  {
    request: { kind: 'permission', requestId: 'r', toolName: 'Bash', toolInput: { command: ' ls ' } },
    detail: { kind: 'permission', title: 'Bash', command: 'ls', commandTruncated: false },
  },
])('a hook tells of a $request.kind', ({ request, detail }) => {
  // The plan text goes along with each row, but the expected detail names it for the plan alone.
  // The command ' ls ' comes back trimmed, and that trimming doesn't count as a cut.
  expect(describeHookRequest(request, '1. Read')).toMatchObject({ source: 'hook', ...detail })
})
