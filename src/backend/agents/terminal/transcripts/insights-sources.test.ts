/*
 * Checks what the insights learn from transcripts by running stored files through the real path.
 * An adapter is opened on a folder holding one transcript, and readEvents registers that file in a
 * test database and reads it back through the terminal session source. The first table looks at
 * how tool calls end, the second at the tokens and model of a turn, and the last test at where
 * Claude Code's turns begin and end. Expectations are on the resulting events, so a change in an
 * adapter, in the replay or in the listing can break them.
 */
import { expect, test } from 'vitest'
import type { AdapterFactory } from '#backend/agents/adapters/adapter-host.ts'
import { createAuggieAdapter } from '#backend/agents/adapters/auggie/auggie.ts'
import { createClaudeCodeAdapter } from '#backend/agents/adapters/claude-code/claude-code.ts'
import { createCodexAdapter } from '#backend/agents/adapters/codex/codex.ts'
import { createCopilotAdapter } from '#backend/agents/adapters/copilot/copilot.ts'
import { createGrokAdapter } from '#backend/agents/adapters/grok/grok.ts'
import { createPiAdapter } from '#backend/agents/adapters/pi/pi.ts'
import { jsonLines, openStoredAgent } from '#backend/agents/adapters/testing/stored-agent.ts'
import { readerHere } from '#backend/agents/conversations/testing/read-conversation.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createTerminalSessionSource } from '#backend/storage/insights/sources/terminal-source.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createTerminalSessionListing } from './insights-sources.ts'

/**
 * The call and its output share the call_id 'c', which is how the two records become one tool
 * call.
 */
const item = (type: string, more: object) => ({ type: 'response_item', payload: { type, call_id: 'c', ...more } })
const said = (type: 'assistant' | 'user', block: object) => ({ type, message: { role: type, content: [block] } })
/**
 * The refused result also carries is_error: true, so this wording is what separates a rejected
 * call from a failed one.
 */
const refusal = "The user doesn't want to proceed with this tool use. The tool use was rejected."

// The two cases pull in opposite directions: the first record says error but must not count as a
// failure, the second has no error flag but must.
test.each<{ name: string; create: AdapterFactory; records: object[]; status: string }>([
  {
    name: 'a command that the person refused has not failed',
    create: createClaudeCodeAdapter,
    records: [
      said('assistant', { type: 'tool_use', id: 'c', name: 'Bash', input: { command: 'rm x' } }),
      said('user', { type: 'tool_result', tool_use_id: 'c', is_error: true, content: refusal }),
    ],
    status: 'rejected',
  },
  {
    name: 'a failure that only the text of the output tells counts as one',
    create: createCodexAdapter,
    records: [
      item('function_call', { name: 'exec', arguments: '{}' }),
      item('function_call_output', { output: 'Script failed\nno such file' }),
    ],
    status: 'failed',
  },
])('$name', async ({ create, records, status }) => {
  using agent = openStoredAgent(create, { 'transcript.jsonl': jsonLines(...records) })
  const events = await readEvents(agent, 'transcript.jsonl')
  // Matching against an array also fixes its length, so a call and its result must give exactly
  // one tool_call event with the final status.
  expect(events.filter(({ type }) => type === 'tool_call')).toMatchObject([{ callKey: 'c', status }])
})

/**
 * Takes the way of a real session: metadata and transcript path go into the database, the listing
 * finds the file from them, and the source folds the replay into events. The database is disposed
 * of when the function ends.
 */
async function readEvents(agent: ReturnType<typeof openStoredAgent>, file: string) {
  using stored = openTestDatabase()
  const { database: db } = stored
  const [adapterId, resumeHandle] = [agent.adapter.id, 'conversation']
  db.saveSessionMetadata({ id: 's', adapterId, resumeHandle, strategy: 'terminal', createdAt: at, lastActiveAt: at })
  // The listing looks a path up under the resume handle when there is one, so the path must be
  // saved under that same value or the session would have no file.
  const key = { adapterId, accountId: null, platformSessionId: resumeHandle }
  db.saveTranscriptPath(key, `${agent.home}/${file}`)
  const { logger } = createRecordingLogger()
  const getAdapterMap = () => new Map([[adapterId, agent.adapter]])
  const source = createTerminalSessionSource(
    createTerminalSessionListing({ db, reader: readerHere(), logger, getAdapterMap }),
  )
  return await source.read('s', {
    vocabulary: { knows: () => false, takesArguments: () => false },
    root: null,
    paths: { home: agent.home, dirs: [], configDir: null },
  })
}

/**
 * Used by readEvents above, which works because that function first runs when a test does, after
 * the module has been evaluated.
 */
const at = '2026-01-01T00:00:00.000Z'
/**
 * What the turns in the table below must come to, whatever shape the program writes.
 */
const usage = { input: 40, output: 20, cacheRead: 60, cacheWrite: 0 }
/**
 * Here the input includes what came from the cache: 100 input tokens with 60 cached must be told
 * as input 40 and cacheRead 60. The 7 reasoning tokens are not added to the output, which stays
 * 20.
 */
const wholeUsage = { inputTokens: 100, outputTokens: 20, reasoningTokens: 7 }
/**
 * These updates carry their time in seconds, hence the division by 1000.
 */
const ofGrok = (update: object) => ({ timestamp: Date.parse(at) / 1000, method: 'session/update', params: { update } })
const ofPi = (id: string, message: object) => ({ type: 'message', id, timestamp: at, message })
const ofCopilot = (type: string, data: object) => ({ type, data, id: type, timestamp: at })
const spoken = (sessionUpdate: string) => ofGrok({ sessionUpdate, content: { type: 'text', text: 'Hi' } })
/**
 * This usage already keeps cached tokens apart, 40 beside 60, so nothing may be subtracted from
 * the input. The model's name stands in a different node from the tokens.
 */
const exchange = {
  request_id: 'r',
  request_message: 'Hi',
  response_nodes: [
    { type: 0, content: 'Hello' },
    { type: 9, billing_metadata: { effective_model_name: 'm' } },
    {
      type: 10,
      token_usage: { input_tokens: 40, output_tokens: 20, cache_read_input_tokens: 60, cache_creation_input_tokens: 0 },
    },
  ],
}

// The model is found in a different place for each program: Pi's provider and model join to 'p/m',
// and Grok's is a key of modelUsage.
test.each<{ name: string; create: AdapterFactory; file: string; text: string; modelId: string }>([
  {
    name: 'Pi',
    create: createPiAdapter,
    file: 'pi.jsonl',
    text: jsonLines(
      ofPi('a', { role: 'user', content: 'Hi' }),
      ofPi('b', { role: 'assistant', content: 'Hello', provider: 'p', model: 'm', usage }),
    ),
    modelId: 'p/m',
  },
  {
    name: 'Copilot',
    create: createCopilotAdapter,
    file: 'events.jsonl',
    text: jsonLines(
      ofCopilot('user.message', { content: 'Hi' }),
      ofCopilot('session.usage_record', { usage: { ...wholeUsage, model: 'm', cacheReadTokens: 60 } }),
      ofCopilot('assistant.message', { content: 'Hello' }),
    ),
    modelId: 'm',
  },
  {
    name: 'Grok',
    create: createGrokAdapter,
    file: 'updates.jsonl',
    text: jsonLines(
      spoken('user_message_chunk'),
      spoken('agent_message_chunk'),
      ofGrok({
        sessionUpdate: 'turn_completed',
        usage: { ...wholeUsage, cachedReadTokens: 60, modelUsage: { m: {} } },
      }),
    ),
    modelId: 'm',
  },
  {
    name: 'Auggie',
    create: createAuggieAdapter,
    file: 'conversation.json',
    text: JSON.stringify({
      sessionId: 'conversation',
      created: at,
      modified: at,
      chatHistory: [{ exchange, finishedAt: at }],
    }),
    modelId: 'm',
  },
])('the tokens and the model of a turn of $name are known', async ({ create, file, text, modelId }) => {
  using agent = openStoredAgent(create, { [file]: text })
  const events = await readEvents(agent, file)
  const turns = events.filter((event) => event.type === 'turn')
  // Exactly one start and one end are allowed; the usage and the model belong to the end.
  expect(turns).toMatchObject([{ phase: 'start' }, { phase: 'end', modelId, usage }])
})

test('a turn that Claude Code begins by itself is its own, and a command that needs no model is none', async () => {
  // The minute is not padded, so it needs two digits to give a valid ISO time.
  const timeOf = (minute: number) => `2026-01-01T00:${minute}:00.000Z`
  const told = (minute: number, content: string) => ({ type: 'user', timestamp: timeOf(minute), message: { content } })
  // The minute doubles as the output token count, so the usage of a turn's end shows which answer
  // it was taken from.
  const answered = (minute: number) => ({
    type: 'assistant',
    timestamp: timeOf(minute),
    message: { id: `m${minute}`, model: 'm', content: 'Done', usage: { output_tokens: minute } },
  })
  // The notification at minute 40 is a user record that nobody typed, so it must open a turn of
  // its own instead of stretching the first to minute 42. The two records at minute 50 belong to a
  // local command, tied by parentUuid, and no answer follows them.
  const records = [
    told(10, 'Start it'),
    answered(11),
    told(40, '<task-notification>It ended'),
    answered(42),
    { ...told(50, '<local-command-caveat>'), uuid: 'caveat' },
    { ...told(50, '<command-name>/compact</command-name>'), parentUuid: 'caveat' },
  ]
  using agent = openStoredAgent(createClaudeCodeAdapter, { 'transcript.jsonl': jsonLines(...records) })
  const events = await readEvents(agent, 'transcript.jsonl')
  // Four events and no more: the wait from 11 to 40 lies in neither turn, and the command at 50
  // adds none.
  expect(events.filter((event) => event.type === 'turn')).toMatchObject([
    { phase: 'start', at: Date.parse(timeOf(10)), promptOrigin: 'user' },
    { phase: 'end', at: Date.parse(timeOf(11)), usage: { output: 11 } },
    { phase: 'start', at: Date.parse(timeOf(40)), promptOrigin: 'agent' },
    { phase: 'end', at: Date.parse(timeOf(42)), modelId: 'm', usage: { output: 42 } },
  ])
})
