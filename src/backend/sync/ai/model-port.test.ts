/*
 * Drives tool sessions over HTTP against a local endpoint that plays back scripted answers, and
 * checks what the caller hears, what was sent and what was recorded. `openSession` wires endpoint,
 * client, log and records together, and each test disposes of them through `await using`.
 */
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createHttpClient } from '#backend/providers/clients/core/http-client.ts'
import { startModelEndpoint, type ModelAnswer } from '#test/kit/model-endpoint.ts'
import type { AiProxyCallRecord } from './ai-proxy-model.ts'
import { createModelPort } from './model-port.ts'
import type { ToolMessage } from './model-session.ts'

async function openSession(answers: ModelAnswer[], timeoutMs = 60_000) {
  // Answers are handed out by the position of the request, so a request that is sent again uses up
  // the next one.
  const model = await startModelEndpoint((_call, at) => answers[at]!)
  const http = createHttpClient({ env: {}, timeoutMs })
  const { logger, lines } = createRecordingLogger()
  const records: AiProxyCallRecord[] = []
  const port = createModelPort({
    resolve: async () => ({
      apiBase: model.address,
      fetch: http.fetch,
      model: 'small',
      userToken: 'the-key',
      orgId: undefined,
      onError: () => {},
      onCall: (record) => void records.push(record),
      log: logger,
    }),
  })
  return {
    model,
    lines,
    records,
    session: await port(),
    // Closes the client before the endpoint it talks to.
    async [Symbol.asyncDispose]() {
      await http[Symbol.asyncDispose]()
      await model[Symbol.asyncDispose]()
    },
  }
}

test('a model looks things up before it answers, and its own words come back to it as they were', async () => {
  const lookUp = { toolCalls: [{ name: 'read', arguments: { path: 'a' } }] }
  // Two oddities in one answer: the arguments aren't JSON, so they arrive as null, and the
  // thoughts in front are cut off, which leaves "Again".
  const broken = { toolCalls: [{ name: 'read', arguments: 'path: a' }], text: '<think>\nOr {"b"}?\n</think>\n\nAgain' }
  // The last answer closes a thought that it never opened. `readWords` supplies the missing tag
  // and then strips the whole block, so only "Done" stays.
  await using opened = await openSession([lookUp, broken, 'All is well.\n</think>\n\nDone'])
  const { session, model, records } = opened
  const tools = [{ name: 'read', description: 'Reads a file', parameters: { type: 'object' } }]
  const messages: ToolMessage[] = [{ role: 'user', content: 'Mend it' }]
  const heard = []
  // One turn for each scripted answer; a fourth would find none.
  for (let turn = 0; turn < 3; turn++) {
    const { text, toolCalls } = await session.generate({ system: 'Be brief', messages, tools })
    heard.push([text, toolCalls.map((call) => call.arguments)])
    messages.push({ role: 'assistant', content: text, toolCalls })
    // Each call gets its result under its own id. The last turn has no calls and adds none.
    for (const { id } of toolCalls) messages.push({ role: 'tool', toolCallId: id, content: 'text' })
  }
  expect(heard).toEqual([
    ['', [{ path: 'a' }]],
    ['Again', [null]],
    ['Done', []],
  ])
  expect(model.calls.at(-1)).toMatchObject({ model: 'small', tools: [{ function: { name: 'read' } }] })
  // The id belongs to the session and not to the call, so three calls share one.
  expect(new Set(records.map(({ conversationId }) => conversationId)).size).toBe(1)
  expect(records).toMatchObject(Array(3).fill({ outcome: 'ok', feature: 'conflict_resolution', inputTokens: 10 }))
})

// The 400 whose text names the temperature makes `postAiProxyRequest` send the same body again
// without it, and the second answer is the one returned.
test('a model that takes no temperature but its own is asked without one', async () => {
  const message = "Unsupported value: 'temperature' does not support 0 with this model."
  await using opened = await openSession([{ status: 400, body: { error: { message } } }, 'Done'])
  const messages: ToolMessage[] = [{ role: 'user', content: 'Mend it' }]
  // Zero counts as a given temperature, since the retry tests for undefined and not for a falsy
  // value.
  expect(await opened.session.generate({ messages, temperature: 0 })).toMatchObject({ text: 'Done' })
  // The retry happens below `completeChat`, which writes the record, so two requests leave a
  // single one.
  expect(opened.records).toMatchObject([{ outcome: 'ok' }])
})

test.each<{ name: string; answer: ModelAnswer; says: string }>([
  {
    name: 'a refused key',
    answer: { status: 401, body: { error: { message: 'Wrong key the-key' } } },
    says: 'The model endpoint refused the request: Wrong key [key]',
  },
  { name: 'no choices', answer: { status: 200, body: {} }, says: 'missing choices array' },
  { name: 'an endpoint that hangs', answer: { hang: true }, says: 'gave no answer in time.' },
])('$name is one clear sentence, and the key is in no log', async ({ answer, says }) => {
  // Only the hanging endpoint gets the short limit of 200 ms, so that its timeout comes quickly;
  // the others keep a minute.
  await using opened = await openSession([answer], typeof answer === 'object' && 'hang' in answer ? 200 : 60_000)
  const failure = opened.session.generate({ messages: [{ role: 'user', content: 'Mend it' }] })
  await expect(failure).rejects.toThrow(says)
  // A failed call is recorded too, once, with null for the counts that it never got.
  expect(opened.records).toMatchObject([{ outcome: 'error', inputTokens: null }])
  expect(JSON.stringify(opened.lines)).not.toContain('the-key')
})
