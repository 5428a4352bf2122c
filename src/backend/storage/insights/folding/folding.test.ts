import { expect, test } from 'vitest'
import type { JsonRecord } from '#common/json/read.ts'
import { createContextLoadCollector } from './context-loads.ts'
import type { SubagentRunEvent } from './events.ts'
import { mergeHookFactsIntoTurns, turnsFromHookFacts } from './hook-facts.ts'
import { parseModelId } from './model-ids.ts'
import { createModelRequestCollector } from './model-requests.ts'
import { matchCompactionOutcomes, subagentRunRows } from './row-builders.ts'
import type { PromptMarks, SessionFact } from './session-facts.ts'
import { mergeToolCallUpdate, type ToolCallRecord } from './tool-calls.ts'
import { chargeTurns } from './turn-costs.ts'
import { attachWakePromptIds, newTurnRow, resolveTurnModels } from './turns.ts'

test.each([
  { id: 'anthropic/claude-sonnet-4-5-20250929', name: ['sonnet', '4.5', null] },
  { id: 'claude-3-5-haiku', name: ['haiku', '3.5', null] },
  { id: 'Opus', name: ['opus', null, null] },
  { id: 'opus[1m]', name: ['opus', null, '1m'] },
  { id: 'gpt-5.1-codex', name: ['gpt-codex', '5.1', null] },
  { id: 'openai/gpt-oss-120b', name: ['gpt-oss', null, '120b'] },
  { id: 'gemini-2.5-pro', name: [null, null, null] },
  { id: null, name: [null, null, null] },
])('the model $id is $name', ({ id, name: [family, version, variant] }) => {
  expect(parseModelId(id)).toEqual({ family, version, variant })
})

const vocabulary = { knows: () => false, takesArguments: () => false }
const named = (toolName: string, more: JsonRecord = {}) => ({ _meta: { claudeCode: { toolName } }, ...more })

test.each<{ rule: string; updates: JsonRecord[]; subject: string | undefined }>([
  {
    rule: 'a call is recognised late as one of an MCP server',
    updates: [named('Tool'), { name: 'mcp__tracker__search' }],
    subject: 'mcp:tracker/search',
  },
  {
    rule: 'a server is enough',
    updates: [{ _meta: { is_mcp_tool_call: true }, rawInput: { server: 'tracker' } }],
    subject: 'mcp:tracker',
  },
  {
    rule: 'a command stays one',
    updates: [{ kind: 'execute', rawInput: { command: 'ls -la' } }, named('Skill', { rawInput: { skill: 'x' } })],
    subject: 'execute:ls',
  },
  {
    rule: 'a later update knows the tool from the first one',
    updates: [named('Skill'), { rawInput: { skill: '/review' } }],
    subject: 'skill:review',
  },
  {
    rule: 'a command that must not be read counts as its tool',
    updates: [named('Bash', { kind: 'execute', rawInput: { command: 'PASSWORD=x deploy' } })],
    subject: 'tool:Bash',
  },
  { rule: 'nothing is known', updates: [{ kind: 'read' }], subject: undefined },
])('$rule: $subject', ({ updates, subject }) => {
  const record: ToolCallRecord = {}
  for (const update of updates) mergeToolCallUpdate(record, update, { vocabulary, root: null })
  expect(record.subject).toBe(subject)
})

test('context loads are told apart by when they came, and counted at their largest', () => {
  const collector = createContextLoadCollector({ startKnown: true, base: { sessionId: 's' } })
  const load = (category: string, chars: number, more = {}) => ({ contextLoads: [{ category, chars, ...more }] })
  const request = { request: { id: 'r', input: 1, output: 1, cacheRead: 0, cacheWrite: 0 } }
  collector.add(load('skill_listing', 10), 1)
  collector.add(load('skill_listing', 12), 2)
  collector.add(load('instructions', 5), 3)
  collector.add(request, 4)
  collector.add(load('skill_body', 7, { callId: 'c' }), 5)
  collector.add(load('skill_body', 9, { callId: 'c' }), 6)
  collector.add({ compaction: {} }, 7)
  collector.add({ ...load('skill_listing', 11), ...request }, 8)
  collector.add(load('instructions', 50), 9)
  expect(collector.events().map(({ category, chars, phase }) => [category, chars, phase])).toEqual([
    ['skill_listing', 12, 'start'],
    ['instructions', 5, 'start'],
    ['skill_body', 9, 'later'],
    ['skill_listing', 11, 'reload'],
  ])
})

test('a request that is told twice counts once, with its last figures and all of its calls', () => {
  const collector = createModelRequestCollector({ callKeyPrefix: 'run/', base: { sessionId: 's', runKey: 'run' } })
  const request = (output: number) => ({ id: 'r1', input: 1, output, cacheRead: 0, cacheWrite: 0 })
  collector.add({ toolCalls: ['lost'] }, 1)
  collector.endTurn()
  collector.add({ responseId: 'resp', toolItems: ['a'] }, 2)
  collector.add({ request: request(5), toolCalls: ['b'] }, 3)
  collector.add({ request: request(9), toolCalls: ['b', 'c'] }, 4)
  expect(collector.events()).toMatchObject([
    { requestKey: 'run:resp', at: 3, usage: { output: 9 }, callKeys: ['run/a', 'run/b', 'run/c'] },
  ])
})

const hook = (at: number, type: string, more: JsonRecord = {}): SessionFact => ({ at, value: { type, ...more } })

test.each([
  {
    rule: 'a prompt ends the turn before it at what was heard last',
    hooks: [hook(1, 'prompt_submitted'), hook(9, 'prompt_submitted')],
    statuses: [{ at: 5, value: {} }],
    turns: ['1 start 1', '1 end 5 implicit', '2 start 9'],
  },
  {
    rule: 'nothing was heard of the turn before',
    hooks: [hook(1, 'prompt_submitted'), hook(9, 'prompt_submitted'), hook(12, 'idle'), hook(20, 'session_end')],
    statuses: [],
    turns: ['1 start 1', '1 end null implicit', '2 start 9', '2 end 12'],
  },
])('$rule', ({ hooks, statuses, turns }) => {
  const events = turnsFromHookFacts('s', { hooks, statuses }).map((event) =>
    event.type === 'turn'
      ? [event.turnKey, event.phase, event.at, 'implicit' in event && 'implicit']
          .filter((part) => part !== false)
          .join(' ')
      : '',
  )
  // A joined null is the empty text.
  expect(events).toEqual(turns.map((turn) => turn.replace('null', '')))
})

const rules = { subjectOf: (tool: string) => `tool:${tool}`, isPlanTool: (tool: string) => tool === 'ExitPlanMode' }
const turnsAt = (...spans: [from: number, to: number | null][]) =>
  spans.map(([from, to], index) => ({ ...newTurnRow({ turnKey: index + 1, at: from }), ended_at: to }))

test('hooks tell of a turn what it waited for, that it was stopped, and what it cost', () => {
  const turns = turnsAt([10_000, 20_000], [30_000, 40_000], [50_000, 60_000])
  const blocks: Parameters<typeof mergeHookFactsIntoTurns>[1] = []
  const cost = (at: number, amount: number) => ({ at, value: { cost: { amount, currency: 'USD' } } })
  const statuses = [cost(19_000, 0.5), cost(39_000, 1.2), cost(60_500, 0.3)]
  chargeTurns(turns, { statuses, marks: new Map() }, { beganElsewhere: false })
  mergeHookFactsIntoTurns(
    turns,
    blocks,
    {
      hooks: [
        hook(12_000, 'permission_request', { requestId: 'a', tool: 'ExitPlanMode', shape: 3 }),
        hook(15_000, 'block_cleared', { requestId: 'a', by: 'activity' }),
        hook(35_000, 'permission_request', { requestId: 'b', tool: 'Bash', shape: 4, parts: 2, suggested: 1 }),
        hook(41_000, 'answered', { requestId: 'b', outcome: 'reject' }),
        hook(41_000, 'block_cleared', { requestId: 'b', by: 'permission_denied' }),
        hook(41_500, 'idle', { cancelled: true }),
        hook(55_000, 'permission_request', { requestId: 'never cleared', tool: 'Bash' }),
        hook(56_000, 'agent_question', { requestId: 'open' }),
      ],
      statuses,
    },
    rules,
  )
  expect(blocks).toMatchObject([
    { turn_key: 1, kind: 'plan', answered_at: 15_000, outcome: 'allow', answered_by: 'inferred', shape: null },
    { turn_key: 2, kind: 'permission', answered_at: 40_000, outcome: 'reject', answered_by: 'user', shape: 4, shape_parts: 2, suggested_rules: 1, subject: 'tool:Bash' }, // prettier-ignore
    { turn_key: 3, kind: 'question', answered_at: null, outcome: null, subject: null },
  ])
  expect(turns.map((turn) => turn.stop_reason)).toEqual([null, 'cancelled', null])
  expect(turns.map((turn) => turn.cost_amount)).toEqual([0.5, expect.closeTo(0.7), 0.3])
})

test('a woken turn takes the id of the one prompt that was sent at its moment', () => {
  const woken = (at: number) => newTurnRow({ turnKey: at, at, promptOrigin: 'inbox_wake' })
  const sentAt = (at: number): PromptMarks => ({ start: { at, value: {} } })
  const turns = [woken(1000), woken(5000), { ...woken(9000), prompt_id: 'known' }]
  attachWakePromptIds(turns, new Map([['near', sentAt(1600)], ['far', sentAt(6500)], ['known', sentAt(5000)]])) // prettier-ignore
  expect(turns.map((turn) => turn.prompt_id)).toEqual(['near', null, 'known'])
})

test('a selected model is the one that was reported for it, unless there were several', () => {
  const ran = (selected: string | null, reported: string | null) => ({
    ...newTurnRow({ turnKey: 1, at: 1 }),
    model_selected: selected,
    model_reported: reported,
  })
  const turns = [
    ran('default', 'claude-opus-4-5'),
    ran('default', null),
    ran('fast', 'a'),
    ran('fast', 'b'),
    ran('fast', null),
  ]
  resolveTurnModels(turns)
  expect(turns.map((turn) => turn.model_id)).toEqual(['claude-opus-4-5', 'claude-opus-4-5', 'a', 'b', 'fast'])
  expect(turns[1]).toMatchObject({ model_source: 'selected', model_family: 'opus', model_version: '4.5' })
})

test('a sub-agent belongs to the turn that started it, through all that started each other', () => {
  const run = (runKey: string, more: Partial<SubagentRunEvent>): SubagentRunEvent => ({
    type: 'subagent_run',
    sessionId: 's',
    runKey,
    startedAt: 35,
    endedAt: null,
    activeMs: null,
    ...more,
  })
  const rows = subagentRunRows(
    [
      run('called', { parentCallKey: 'call' }),
      run('grandchild', { parentRunKey: 'called' }),
      run('itself', { parentRunKey: 'itself' }),
      run('ring', { parentRunKey: 'ring 2' }),
      run('ring 2', { parentRunKey: 'ring', spawnedAt: 15 }),
    ],
    new Map([['call', 1]]),
    turnsAt([10, 20], [30, 40]),
  )
  expect(rows.map((row) => [row.run_key, row.turn_key, row.approx])).toEqual([
    ['called', 1, 0],
    ['grandchild', 1, 0],
    ['itself', 2, 1],
    ['ring', 1, 1],
    ['ring 2', 2, 1],
  ])
})

test('a compaction takes its mode from the one marker that fits it alone', () => {
  const compaction = (value: number, at: number) =>
    ({ turn_key: 1, at, kind: 'compaction' as const, name: null, value, outcome: null as string | null }) // prettier-ignore
  const marker = (contextBefore: number, at: number) =>
    ({ type: 'compaction_marker' as const, sessionId: 's', at, contextBefore, mode: 'manual' }) // prettier-ignore
  const events = [compaction(100, 1000), compaction(200, 1000), compaction(200, 2000), compaction(300, 1000)]
  matchCompactionOutcomes(events, [marker(100, 1500), marker(200, 1500), marker(300, 10_000_000)])
  expect(events.map(({ outcome }) => outcome)).toEqual(['manual', null, null, null])
})
