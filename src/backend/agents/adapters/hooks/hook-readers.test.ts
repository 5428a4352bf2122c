/*
 * Checks the readers of hook input from raw value to result: the parsing of events, their
 * conversion to signals, the census of background work, permission suggestions and status lines.
 * Most events are built by `eventOf`, which sends them through the real parser, so the signal
 * tests cover parsing and conversion together.
 */
import { expect, test } from 'vitest'
import { parsePermissionSuggestions } from '#common/agents/permission-suggestions.ts'
import { readBackgroundCensus } from './background-census.ts'
import { convertHookEvent, mapInvocationHookEvent } from './convert-hook-event.ts'
import { parseNativeHookEvent } from './native-hook-event.ts'
import { readAntigravityStatusLine, readContextWindow, readStatusLine } from './status-line.ts'

/**
 * The parser returns undefined only for a value that isn't a record, so the assertion holds for
 * this object.
 */
const eventOf = (event: string, hookInput = {}, more = {}) =>
  parseNativeHookEvent({ sessionId: 'c', event, hookInput, ...more })!

test('an event keeps only members of the right type', () => {
  expect([[], 'Stop', null].map(parseNativeHookEvent)).toEqual([undefined, undefined, undefined])
  // `toStrictEqual` also fails on keys that hold undefined, so this proves that members of the
  // wrong type are absent. `turn` stays as null because it was sent.
  expect(parseNativeHookEvent({ pid: '7', prompt: 7, turn: null, cwd: 1, origin: {}, other: 1 })).toStrictEqual({
    sessionId: '',
    providerId: '',
    event: '',
    cwd: '',
    matchedWorkspacePath: '',
    updatedAt: '',
    subagents: [],
    hookInput: {},
    turn: null,
  })
})

// `toMatchObject` compares only the members named here, so each row states just what matters to
// it.
test.each([
  [
    eventOf('StopFailure', { error: 'rate_limit', last_assistant_message: "You've hit your session limit" }),
    { type: 'idle', failure: { hostCode: 'session_limit' } },
  ],
  [
    eventOf('StopFailure', { error: 'rate_limit', last_assistant_message: 'Too many requests' }),
    { failure: { hostCode: 'rate_limit' } },
  ],
  [eventOf('StopFailure', {}, { agentId: 'child' }), { type: 'subagent_stop' }],
  [eventOf('PostToolUseFailure', { is_interrupt: true }), { type: 'turn_interrupted' }],
  [eventOf('PermissionRequest', {}, { delivery: { id: 'd' } }), { type: 'permission_request', requestId: 'd' }],
  [eventOf('UserPromptSubmit', {}, { prompt: '<task-notification>\nIt ended' }), { type: 'activity' }],
  [
    eventOf('UserPromptSubmit', {}, { prompt: '\n\n<pasted_content id="1f">\na\nb\n</pasted_content id="1f">\n' }),
    { type: 'prompt_submitted', prompt: 'a\nb' },
  ],
  [eventOf('SomethingNew'), { type: 'heartbeat' }],
])('$event becomes a signal', (event, signal) => {
  expect(convertHookEvent(event)).toMatchObject(signal)
})

// Each row has the input 'Hi' unless it overrides it. The last row does so with an empty text, for
// which the result is null and its type undefined.
test.each([
  ['PreInvocation', {}, 'prompt_submitted'],
  ['PreInvocation', { invocationNum: 2 }, 'activity'],
  ['PostToolUse', {}, 'heartbeat'],
  ['Stop', {}, 'idle'],
  ['Stop', { lastUserInput: '' }, undefined],
])('%s with %j of a program that reports invocations is %s', (name, input, type) => {
  expect(mapInvocationHookEvent(eventOf(name, { lastUserInput: 'Hi', ...input }))?.type).toBe(type)
})

// Of the four entries, 7 is no record, the shell has neither an id nor a holding role, and `done`
// is completed. The last one has index 3, hence `unidentified:3`.
test('a list of tasks is the whole census, in which unnamed work still holds the turn', () => {
  const running = { status: 'running' }
  const tasks = [
    7,
    { type: 'shell', ...running },
    { id: 'done', type: 'subagent', status: 'completed' },
    { type: 'subagent', ...running },
  ]
  expect(readBackgroundCensus({ subagents: [] }, { background_tasks: tasks })).toMatchObject({
    census: [{ taskId: 'unidentified:3', role: 'holding' }],
  })
  expect(readBackgroundCensus({ subagents: [1, 2] }, {})).toEqual({ authoritative: false, count: 2 })
})

// An unknown destination costs the whole suggestion, but an unknown behavior or a directory that
// isn't text costs only itself.
test('suggestions of unknown kinds or destinations fall away', () => {
  const known = { type: 'addDirectories', destination: 'session' }
  expect(
    parsePermissionSuggestions([
      { ...known, destination: 'all' },
      { ...known, behavior: 'x', directories: ['/a', 1] },
    ]),
  ).toEqual([{ ...known, directories: ['/a'] }])
})

// 10 percent of 200,000 gives 20,000 tokens. Where counts are sent, they win over the percentage:
// 1000 + 500 = 1500.
test('a status line gives what it has', () => {
  const window = { context_window_size: 200_000, used_percentage: 10 }
  expect(readContextWindow(window)?.usedTokens).toBe(20_000)
  expect(
    readContextWindow({ ...window, current_usage: { input_tokens: 1000, cache_read_input_tokens: 500 } })?.usedTokens,
  ).toBe(1500)
  // A line without a session id is refused, even though it names a model.
  expect(readStatusLine({ model: { id: 'opus' } })).toBeNull()
  expect(
    readStatusLine({
      session_id: 'c',
      model: { id: '<synthetic>' },
      cwd: '/a',
      rate_limits: { five_hour: { used_percentage: 3 }, x: {} },
    }),
  ).toEqual({
    cwd: '/a',
    rateLimits: [{ window: 'five_hour', usedPercentage: 3, resetsAt: null }],
  })
  expect(readAntigravityStatusLine({ product: 'antigravity', conversation_id: 'c', agent_state: 'idle' })).toEqual({
    conversation: { id: 'c', turnActive: false },
  })
})
