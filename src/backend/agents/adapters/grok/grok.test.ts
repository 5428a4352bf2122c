/*
 * Runs the adapter on small sets of files that each test lays out by relative path, and checks
 * what comes back through the adapter's own members: replays, lists, arguments, replies and
 * failures. `stored` and `summary` build the least that a record and a summary need in order to be
 * recognised. Adapters are opened with `using`, so they are disposed of when their scope ends.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { buildAcpLaunchArgs } from '#backend/agents/launch/launch-command.ts'
import { jsonLines, openStoredAgent } from '../testing/stored-agent.ts'
import { createGrokAdapter } from './grok.ts'
import { notifications } from './notifications.ts'
import { probeProgram } from './sign-in.ts'

/**
 * `updateIn` passes a record only when its method ends in `session/update` and its update names a
 * `sessionUpdate`.
 */
const stored = (update: object) => ({ timestamp: 1, method: 'session/update', params: { update } })
const summary = (cwd: string) => JSON.stringify({ info: { cwd }, generated_title: 'Named' })

// An empty file skips no line, so it is a conversation without updates, while lines that hold no
// update make a file unreadable. With only a summary, opening falls back on that; with neither
// file, the lookup of the summary fails too.
test.each([
  { name: 'an empty file', files: { 'updates.jsonl': '' }, status: 'ok' },
  { name: 'a file of other lines', files: { 'updates.jsonl': 'no JSON\n{}\n' }, status: 'unreadable' },
  { name: 'a conversation that was never prompted', files: { 'summary.json': '{}' }, status: 'ok' },
  { name: 'no conversation', files: {}, status: 'not-found' },
])('the replay of $name is $status', async ({ files, status }) => {
  using grok = openStoredAgent(createGrokAdapter, files as Record<string, string>)
  expect(await grok.replay('updates.jsonl')).toMatchObject({ status, count: 0 })
})

test('stored tool calls keep only what the protocol knows', async () => {
  // Only the first item survives: the second diff has no path, and items of type `terminal` aren't
  // translated.
  const content = [{ type: 'diff', path: 'f', newText: 'n' }, { type: 'diff', newText: 'n' }, { type: 'terminal' }]
  using grok = openStoredAgent(createGrokAdapter, {
    f: jsonLines(
      stored({ sessionUpdate: 'tool_call', toolCallId: 'c', kind: 'odd', status: 'odd' }),
      stored({ sessionUpdate: 'tool_call_update', toolCallId: 'c', title: '', content, rawOutput: 'text' }),
      stored({ sessionUpdate: 'tool_call' }),
    ),
  })
  // The first call falls back on `other` and `pending` because `odd` is in neither list. The
  // update gets no such defaults, and loses its empty title and the output that is text instead of
  // a record. The third record has no `toolCallId`, so it yields nothing.
  expect((await grok.replay('f')).updates).toEqual([
    { sessionUpdate: 'tool_call', toolCallId: 'c', title: 'Tool', kind: 'other', status: 'pending' },
    {
      sessionUpdate: 'tool_call_update',
      toolCallId: 'c',
      content: [{ type: 'diff', path: 'f', oldText: null, newText: 'n' }],
    },
  ])
})

test('conversations are found by their folder, also when its name is too long for Grok', async () => {
  // Encoded, this name has 303 characters, 3 for `%2F` and 300 for the rest, which is over the
  // limit of 255. So all groups are searched, and the `cwd` in the summary decides.
  const long = `/${'x'.repeat(300)}`
  using grok = openStoredAgent(createGrokAdapter, {
    '.grok/sessions/%2Fa%20%28b%29/one/summary.json': summary('/a (b)'),
    '.grok/sessions/%2Fa%20%28b%29/one/updates.jsonl': '',
    '.grok/sessions/xxx-1f/two/summary.json': summary(long),
    '.grok/sessions/xxx-1f/two/updates.jsonl': '',
  })
  expect(await grok.adapter.listExternalSessions!('/a (b)', grok.stores)).toMatchObject([
    { sessionId: 'one', title: 'Named' },
  ])
  expect(await grok.adapter.listExternalSessions!(long, grok.stores)).toMatchObject([{ sessionId: 'two' }])
  // The group for `/elsewhere` doesn't exist, so the search by id goes on through all groups.
  expect(await grok.adapter.findExternalSession!('two', grok.stores, '/elsewhere')).toMatchObject({ cwd: long })
})

test('Grok tells that it asks its model again', () => {
  const reason = 'API error (status 503 Service Unavailable): Too many requests.'
  const read = (update: object) => notifications['_x.ai/session_notification']!({ sessionId: 's', update })
  // The status comes out of the text of `reason`, and `max_retries` isn't passed on.
  expect(read({ sessionUpdate: 'retry_state', type: 'retrying', attempt: 2, max_retries: 15, reason })).toEqual([
    { type: 'model-retry', retry: { kind: 'overloaded', status: 503, attempt: 2, message: reason } },
  ])
  expect(read({ sessionUpdate: 'turn_completed' })).toEqual([])
})

test('questions are answered by their text, with the labels that Grok gave', () => {
  using grok = openStoredAgent(createGrokAdapter)
  // Equal labels need different values in the form, so the second `A` is offered as `A (2)`.
  const options = [{ label: 'A', description: 'first' }, { label: 'A' }]
  const questions = [{ question: 'Q', options, multiSelect: true }, { question: 'Q' }, { question: 'Left out' }]
  const form = grok.readRequest('_x.ai/ask_user_question', { questions })!
  const anyOf = [{ const: 'A', description: 'first' }, { const: 'A (2)' }]
  expect(form.request).toMatchObject({
    message: 'Q',
    requestedSchema: { properties: { question_0: { items: { anyOf } } } },
  })
  const content = { question_0: ['A (2)'], question_1: 'mine', question_2: ' ' }
  // Two questions share the text `Q`, so their answers meet under one key: `A (2)` turns back into
  // the label `A`, and the free text `mine` follows it. The blank third answer keeps its question
  // out of the reply.
  expect(form.wire({ action: 'accept', content })).toEqual({ outcome: 'accepted', answers: { Q: ['A', 'mine'] } })
  expect(form.wire({ action: 'decline' })).toEqual({ outcome: 'cancelled' })
})

test('a chat of a session that asks in its terminal asks too, though the person lets Grok do everything elsewhere', () => {
  using grok = openStoredAgent(createGrokAdapter)
  const argsIn = (modeId?: string) => buildAcpLaunchArgs(grok.adapter, null, { overrides: { modeId } })
  expect(argsIn('default')).toEqual(['--permission-mode=default', 'agent', 'stdio'])
  // Without a mode, and with the one that allows everything, the permission flag is left out.
  for (const free of ['bypassPermissions', undefined]) expect(argsIn(free)).toEqual(['agent', 'stdio'])
})

test('a folder that the person refused in Grok stays refused', async () => {
  using grok = openStoredAgent(createGrokAdapter, { '.grok/trusted_folders.toml': '[folders."/no"]\ntrusted = false' })
  // Both folders are marked, but `/no` already has a table, so only `/yes` gains one.
  for (const folder of ['/no', '/yes']) await grok.adapter.markFolderTrusted!(grok.env, folder)
  expect(['/no', '/yes'].map((folder) => grok.adapter.terminalFolderTrusted!(grok.env, folder))).toEqual([false, true])
})

test('a program that never ends has said nothing, and one that is missing still signs out', async () => {
  using grok = openStoredAgent(createGrokAdapter, {
    'grok.mjs': "console.log('You are not authenticated.'); setInterval(() => {}, 1000)",
    '.grok/auth.json': '{"issuer":{"email":"me@example.com"}}',
  })
  // The program prints at once, but its interval keeps it alive. After 500 ms it is killed, and
  // what it had printed is thrown away.
  expect(await probeProgram(join(grok.home, 'grok.mjs'), [], grok.env, 500)).toBe('')
  await grok.adapter.logout!(grok.env, () => join(grok.home, 'missing'))
  expect(existsSync(join(grok.home, '.grok/auth.json'))).toBe(false)
  // With the login file gone, the answer has to come from the program. Its silence makes the check
  // reject, instead of passing for a sign-out.
  const check = grok.adapter.checkAuthenticated!(grok.env, { accountId: null })
  await expect(check).rejects.toThrow('did not say whether it is signed in')
})

test('a failed turn is told with its reason, until the next prompt', async () => {
  const ended = (reason: string, at: number) => ({
    params: {
      update: { sessionUpdate: 'turn_completed', stop_reason: reason, agent_result: 'API error (status 503): Busy' },
      _meta: { agentTimestampMs: at },
    },
  })
  const read = async (...lines: object[]) => {
    const folder = '.grok/sessions/%2Fa/one'
    using grok = openStoredAgent(createGrokAdapter, {
      [`${folder}/summary.json`]: summary('/a'),
      [`${folder}/updates.jsonl`]: jsonLines(...lines),
    })
    return await grok.adapter.externalTranscripts!.readTurnFailure!({ sessionId: 'one', env: grok.stores[0]!.env })
  }
  const failed = { failure: 'API error (status 503): Busy', failureAt: 7, data: { statusCode: 503 } }
  // The later end of a turn decides: the error at 7 follows the good end at 5, so 7 becomes
  // `failureAt`. In the last case the order is turned round, and the good end clears the error.
  expect(await read(ended('end_turn', 5), ended('error', 7))).toMatchObject(failed)
  expect(await read(ended('error', 7), stored({ sessionUpdate: 'user_message_chunk' }))).toMatchObject({
    failure: null,
  })
  expect(await read(ended('error', 5), ended('end_turn', 7))).toMatchObject({ failure: null })
})
