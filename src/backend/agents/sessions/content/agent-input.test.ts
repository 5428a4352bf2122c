/*
 * These tests feed agent-supplied data, much of it malformed, to the readers that stand between an
 * agent and the user. The first part takes a form schema, turns it into questions keyed by their
 * text, and maps the user's answers back onto the schema's property names. The next part follows a
 * waiting question through a gate that settles its promise, and a tracer that reports questions
 * which failed before being shown. The rest covers session updates repaired in place, with logged
 * warnings, and readers that drop unusable list entries and fill in missing names.
 */
import { expect, test } from 'vitest'
import type { ToolCall } from '#common/session/acp.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { AskUserQuestionTracer } from './ask-user-question.ts'
import { ElicitationGate } from './elicitation-gate.ts'
import { elicitationAnswerContent, elicitationQuestions, type ElicitationSchema } from './elicitation.ts'
import { readLegacyModelState } from './legacy-models.ts'
import { readConfigOptions, readModeState } from './offered-options.ts'
import { sanitizeSessionUpdate } from './sanitize-update.ts'
import { toolIdentityOf } from '#common/agents/tool-identity.ts'
import { readPermissionOptions } from '#common/session/content-forms.ts'

/**
 * Value and label differ in case, so a test can tell whether the option's value or its label was
 * sent back.
 */
const titled = (...labels: string[]) => labels.map((title) => ({ const: title.toLowerCase(), title }))
/**
 * Two fields share the text "Sure?" to force a numbered suffix, colour_other holds free text for
 * colour's "Other" option, and hidden has a type that yields no question.
 */
const schema: ElicitationSchema = {
  required: ['sure', 'colour'],
  properties: {
    sure: { type: 'boolean', description: 'Sure?' },
    colour: { type: 'string', description: 'Which colour?', oneOf: titled('Red', 'Other') },
    colour_other: { type: 'string' },
    count: { type: 'integer', minimum: 1, maximum: 12 },
    share: { type: 'number', title: 'Sure?' },
    days: { type: 'array', items: { anyOf: titled('Monday', 'Friday') } },
    tags: { type: 'array', maxItems: 2, items: { enum: ['a', 'b', 'c'] } },
    code: { type: 'string', minLength: 2, maxLength: 3, pattern: '^[a-z😀]+$' },
    hidden: { type: 'file' },
  },
}
/**
 * The smallest set of answers that is accepted. Keys are question texts, not property names, and
 * "Red" is a label.
 */
const required = { 'Sure?': 'true', 'Which colour?': 'Red' }

test('a form becomes one question for each field that can be asked', () => {
  // Extra properties are ignored here, but array lengths must match. Seven entries therefore prove
  // that colour_other and hidden raise no question, and the single colour option proves that
  // "Other" is not offered.
  expect(elicitationQuestions(schema, 'Some questions')).toMatchObject([
    { question: 'Sure?', options: [{ value: 'true' }, { value: 'false' }], multiSelect: false },
    { question: 'Which colour?', options: [{ label: 'Red', value: 'red' }] },
    { question: 'count', options: [], optional: true, number: 'integer', minimum: 1, maximum: 12 },
    { question: 'Sure? (2)', optional: true },
    { question: 'days', options: [{ label: 'Monday' }, { label: 'Friday' }], multiSelect: true, optional: true },
    { question: 'tags', maximum: 2 },
    { question: 'code', minLength: 2, maxLength: 3, pattern: '^[a-z😀]+$' },
  ])
  // A separate check is needed because toMatchObject would not notice a surplus optional key on a
  // required field.
  expect(elicitationQuestions(schema, '')[0]).not.toHaveProperty('optional')
  // A lone field without title or description takes the form's message as its question, whereas
  // count above, one of several, falls back to its property name.
  expect(elicitationQuestions({ properties: { a: { type: 'string' } } }, 'Your name?')).toMatchObject([
    { question: 'Your name?' },
  ])
  expect(elicitationQuestions({}, 'Nothing')).toEqual([])
})

// A null row means the form is declined. Booleans and numbers are trimmed first, and an empty
// optional answer is left out. "teal" matches no colour, so it becomes other plus colour_other,
// while "Sunday" passes through beside the mapped "friday". Length counts whole characters: two
// emoji fit the range 2 to 3 although they take four UTF-16 units, and one emoji is too short
// although it takes two.
test.each<[Record<string, string | string[]>, object | null]>([
  [required, { sure: true, colour: 'red' }],
  [
    { ...required, 'Sure?': ' FALSE ' },
    { sure: false, colour: 'red' },
  ],
  [{ ...required, 'Sure?': 'yes' }, null],
  [
    { ...required, 'Which colour?': 'teal' },
    { sure: true, colour: 'other', colour_other: 'teal' },
  ],
  [
    { ...required, 'Sure? (2)': ' 1.5 ', count: '12' },
    { sure: true, colour: 'red', share: 1.5, count: 12 },
  ],
  [{ ...required, 'Sure? (2)': 'abc' }, null],
  [{ ...required, count: '1.5' }, null],
  [{ ...required, count: '0' }, null],
  [{ ...required, count: '13' }, null],
  [
    { ...required, count: '' },
    { sure: true, colour: 'red' },
  ],
  [{ ...required, count: ['1'] }, null],
  [
    { ...required, days: ['Friday', 'Sunday'] },
    { sure: true, colour: 'red', days: ['friday', 'Sunday'] },
  ],
  [
    { ...required, tags: ['a', 'b'], code: '😀😀' },
    { sure: true, colour: 'red', tags: ['a', 'b'], code: '😀😀' },
  ],
  [{ ...required, tags: ['a', 'b', 'c'] }, null],
  [{ ...required, code: '😀' }, null],
  [{ ...required, code: 'four' }, null],
  [{ 'Sure?': 'true' }, null],
])('the answers %o', (answers, content) => {
  // One unusable answer declines the whole form, and no content from the valid answers goes with
  // it.
  expect(elicitationAnswerContent(schema, '', answers)).toEqual(
    content ? { action: 'accept', content } : { action: 'decline' },
  )
})

test("Codex's form asks its question, and takes other words in the note beside it", () => {
  // For colour the title wins over the description. Its note field is absorbed because the options
  // include a catch-all; state offers just "Done", so state_note stays a question of its own.
  const form: ElicitationSchema = {
    required: ['colour', 'state'],
    properties: {
      colour: {
        type: 'string',
        title: 'Which colour?',
        description: 'Colour',
        oneOf: titled('Red', 'None of the above'),
      },
      colour_note: { type: 'string', title: 'Additional answer or note' },
      state: { type: 'string', oneOf: titled('Done') },
      state_note: { type: 'string' },
    },
  }
  expect(elicitationQuestions(form, 'Codex needs your input.')).toMatchObject([
    { question: 'Which colour?', options: [{ label: 'Red' }] },
    { question: 'state' },
    { question: 'state_note' },
  ])
  // "teal" matches no label, so colour gets the catch-all's value and the note gets the typed
  // text. The unanswered, optional state_note is omitted.
  expect(elicitationAnswerContent(form, '', { 'Which colour?': 'teal', state: 'Done' })).toEqual({
    action: 'accept',
    content: { colour: 'none of the above', colour_note: 'teal', state: 'done' },
  })
})

test('every question that waits gets an answer', async () => {
  const gate = new ElicitationGate()
  const first = gate.request('a')
  const replaced = gate.request('b')
  const second = gate.request('b')
  // Asking again under an id still in use cancels the earlier request; were it merely overwritten,
  // this await would never settle.
  expect(await replaced.answer).toEqual({ action: 'cancel' })
  expect(gate.pendingRequestId).toBe('a')
  // The result tells whether a request was still waiting, so the second call for the same id
  // returns false.
  expect([gate.resolve('a', { action: 'decline' }), gate.resolve('a', { action: 'decline' })]).toEqual([true, false])
  const third = gate.request()
  // A request made without an id receives one. The ids come back in the order asked, without "a",
  // which is already settled.
  expect(gate.cancelAll()).toEqual(['b', third.requestId])
  // The earlier decline survives cancelAll, since a settled answer is not replaced.
  expect(await Promise.all([first.answer, second.answer, third.answer])).toEqual(
    ['decline', 'cancel', 'cancel'].map((action) => ({ action })),
  )
})

test('a question that its agent ended before the user saw it is reported', () => {
  const tracer = new AskUserQuestionTracer()
  // The title is left empty because the tool is recognised by the name inside _meta.
  const call = (toolCallId: string, claudeCode: object): ToolCall => ({ toolCallId, title: '', _meta: { claudeCode } })
  expect(tracer.noteToolCall(call('other', { toolName: 'Bash' }))).toBeUndefined()
  expect(tracer.noteToolCall(call('lost', { toolName: 'AskUserQuestion', parentToolUseId: 'p' }))).toEqual({
    toolCallId: 'lost',
    subagent: true,
  })
  tracer.noteToolCall(call('seen', { toolName: 'AskUserQuestion' }))
  // Once the question has been put to the user, a later failure of its call is no longer reported.
  tracer.noteElicitation('seen')
  const end = (toolCallId: string, status: 'in_progress' | 'failed') =>
    tracer.noteToolCallUpdate({
      toolCallId,
      status,
      _meta: { claudeCode: { toolResponse: { message: 'denied', decisionReason: 4 } } },
    })
  // Three reasons for silence: a different tool, a question already seen, and a status that does
  // not end the call.
  expect([end('other', 'failed'), end('seen', 'failed'), end('lost', 'in_progress')]).toEqual([
    undefined,
    undefined,
    undefined,
  ])
  expect(end('lost', 'failed')).toEqual({ toolCallId: 'lost', status: 'failed', subagent: true, message: 'denied' })
  // Reporting a lost question also forgets it, so a repeated failure is not reported twice.
  expect(end('lost', 'failed')).toBeUndefined()
  // This adds 101 calls, one more than the tracer keeps. The oldest, "0", is forgotten, while "1"
  // can still be reported.
  for (let n = 0; n <= 100; n++) tracer.noteToolCall(call(`${n}`, { toolName: 'AskUserQuestion' }))
  expect([end('0', 'failed'), end('1', 'failed')?.toolCallId]).toEqual([undefined, '1'])
})

/**
 * The return value is ignored on purpose: the sanitizer changes the update object itself, and that
 * same object is handed back. The third logged item is the entry's index or, where there is none,
 * the value that was replaced.
 */
function clean(update: object) {
  const { logger, lines } = createRecordingLogger()
  sanitizeSessionUpdate({ method: 'session/update', params: { update } }, logger)
  return { update, logged: lines.map(({ level, message, fields }) => [level, message, fields.index ?? fields.from]) }
}

// Each row holds an update, the fields expected afterwards and the warnings. Logged indexes refer
// to the incoming list: the location without a path is reported as 2 although entry 0 was dropped
// before it. A null line is valid and stays, a plan entry that is no object is left alone, and an
// update of an unknown kind keeps even its bad locations.
test.each([
  [
    {
      sessionUpdate: 'tool_call_update',
      locations: [7, { path: '/a', line: '12' }, { line: 1 }, { path: '/b', line: null }],
    },
    {
      locations: [
        { path: '/a', line: 12 },
        { path: '/b', line: null },
      ],
    },
    [
      ['warn', 'acp-sanitize-dropped-location', 0],
      ['warn', 'acp-sanitize-line', 1],
      ['warn', 'acp-sanitize-dropped-location', 2],
    ],
  ],
  [
    { sessionUpdate: 'tool_call', title: 'undefined', kind: 'read' },
    { title: 'Read' },
    [['warn', 'acp-sanitize-tool-title', 'undefined']],
  ],
  [
    { sessionUpdate: 'tool_call', title: 'EnterPlanMode', name: 'EnterPlanMode', kind: 'switch_mode' },
    { kind: 'other' },
    [],
  ],
  [
    {
      sessionUpdate: 'plan',
      entries: [
        'x',
        { status: 'inProgress', priority: 'high', content: null },
        { status: 'pending', priority: 1, content: 5 },
      ],
    },
    {
      entries: [
        'x',
        { status: 'in_progress', priority: 'high', content: '' },
        { status: 'pending', priority: 'medium', content: '5' },
      ],
    },
    [
      ['warn', 'acp-sanitize-plan-status', 1],
      ['warn', 'acp-sanitize-plan-content', 1],
      ['warn', 'acp-sanitize-plan-priority', 2],
      ['warn', 'acp-sanitize-plan-content', 2],
    ],
  ],
  [
    {
      sessionUpdate: 'plan_update',
      plan: { type: 'items', entries: [{ status: 'done', priority: 'low', content: {} }] },
    },
    { plan: { entries: [{ status: 'completed', priority: 'low', content: '{}' }] } },
    [
      ['warn', 'acp-sanitize-plan-status', 0],
      ['warn', 'acp-sanitize-plan-content', 0],
    ],
  ],
  [
    {
      sessionUpdate: 'user_message_chunk',
      content: { type: 'text', text: '\n\n<pasted_content id="1f">\na\nb\n</pasted_content id="1f">\n' },
    },
    { content: { text: 'a\nb' } },
    [],
  ],
  [{ sessionUpdate: 'own_kind', locations: [7] }, { locations: [7] }, []],
])('%o is cleaned where it stands', (update, expected, logged) => {
  const result = clean(update)
  expect(result.update).toMatchObject(expected)
  // The exact comparison also proves silence: changing the plan-mode kind and unwrapping pasted
  // text log nothing.
  expect(result.logged).toEqual(logged)
})

test('an answer that an agent offers without a name or kind can be given, and approves nothing by itself', () => {
  const whole = { optionId: 'yes', name: 'Yes', kind: 'allow_once' }
  // An entry needs an optionId to survive. A name that is no string falls back to that id, and a
  // missing kind becomes empty, so it cannot pass for an allowing kind.
  expect(readPermissionOptions([null, { name: 'No id' }, { optionId: 'go', name: {} }, whole])).toEqual([
    { optionId: 'go', name: 'go', kind: '' },
    whole,
  ])
  expect(readPermissionOptions(null)).toEqual([])
})

test('an update that is a notification of its own goes on as such', () => {
  const { logger } = createRecordingLogger()
  const message = { method: 'session/update', params: { update: { sessionUpdate: 'limits' } } }
  // Maps a sessionUpdate kind to the method under which it is passed on.
  const reroutes = new Map([['limits', 'agent/limits']])
  expect(sanitizeSessionUpdate(message, logger, reroutes)).toEqual({ ...message, method: 'agent/limits' })
  const other = { method: 'session/prompt', params: message.params }
  // Identity is checked because a message with another method must come back as the same object,
  // even though its params carry a kind listed in the map.
  expect(sanitizeSessionUpdate(other, logger, reroutes)).toBe(other)
})

// Entries without a non-empty modelId are dropped. A missing current model defaults to the first
// one left, but a given "z" is kept although it is not in the list. With no usable model the
// result is undefined.
test.each([
  [
    { availableModels: [{ modelId: 'a' }, { modelId: '' }, 3, { modelId: 'b', name: 'B', description: 'new' }] },
    {
      availableModels: [
        { modelId: 'a', name: 'a', description: null },
        { modelId: 'b', name: 'B', description: 'new' },
      ],
      currentModelId: 'a',
    },
  ],
  [
    { availableModels: [{ modelId: 'a' }], currentModelId: 'z' },
    { availableModels: [{ modelId: 'a', name: 'a', description: null }], currentModelId: 'z' },
  ],
  [{ availableModels: [{ name: 'a' }] }, undefined],
  [[], undefined],
])('the models in %o', (value, expected) => {
  expect(readLegacyModelState(value)).toEqual(expected)
})

test('of modes and options stays what can be chosen, and a name is never missing', () => {
  expect(readModeState({ availableModes: [{ id: 'ask', _meta: {} }, { name: 'No id' }], currentModeId: 3 })).toEqual({
    availableModes: [{ id: 'ask', name: 'ask', _meta: {} }],
    currentModeId: undefined,
  })
  // Options may be nested in groups, so the bad entry 7 tests filtering inside a group and the
  // numeric value 3 tests it beside one.
  const group = { group: 'new', name: 'New', options: [{ value: 'quick' }, 7] }
  const model = { type: 'select', id: 'model', category: 'model', currentValue: null, options: [group, { value: 3 }] }
  const dial = { type: 'dial', id: 'depth', name: 'Depth', currentValue: 4 }
  // The boolean option is dropped for want of an id, while the unfamiliar "dial" type passes
  // through with its numeric value. A select's null current value becomes an empty string.
  expect(readConfigOptions([model, { type: 'boolean' }, dial])).toEqual([
    {
      ...model,
      name: 'model',
      currentValue: '',
      options: [{ ...group, options: [{ value: 'quick', name: 'quick' }] }],
    },
    dial,
  ])
  // A container of the wrong shape gives undefined, unlike readPermissionOptions, which gives an
  // empty list.
  expect([readModeState([]), readConfigOptions({})]).toEqual([undefined, undefined])
})

const marked = { is_mcp_tool_call: true }

// A prefixed name splits at the first double underscore after the server, so "a__b__c" gives
// server a and tool b__c. A slash in a title counts only with the marker in _meta. A plain name
// such as "Bash" is a definite "negative", whereas "absent" means nothing could be determined.
test.each<[unknown, string]>([
  [{ name: 'mcp__linear__list_issues' }, 'linear list_issues'],
  [{ name: 'Bash', title: 'a.b' }, 'negative'],
  [{ _meta: { claudeCode: { toolName: 'mcp__a__b__c' } } }, 'a b__c'],
  [{ name: 'search', _meta: marked, rawInput: { server: 's', tool: 't' } }, 's t'],
  [{ title: 'Tool: s/t', _meta: marked }, 's t'],
  [{ title: 's/t' }, 'absent'],
  [{ rawInput: { serverName: 's', toolName: 't', args: {} } }, 's t'],
  ['x', 'absent'],
])('the tool behind %o', (toolCall, expected) => {
  const identity = toolIdentityOf(toolCall)
  expect(identity.kind === 'match' ? `${identity.identity.server} ${identity.identity.tool}` : identity.kind).toBe(
    expected,
  )
})
