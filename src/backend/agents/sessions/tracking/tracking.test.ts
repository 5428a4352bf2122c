/*
 * Drives the session trackers directly with hand-made updates and checks the values they answer.
 * Most tests build one tracker or table and feed it a sequence, so a later expectation rests on
 * what earlier calls left behind, and moving a step changes its meaning. The table-driven tests
 * check pure conversions instead, one input per row. Small helpers fill in the fields that a case
 * doesn't care about, and casts let them leave out what the real types require.
 */
import { expect, test } from 'vitest'
import type { AcpSessionUpdate, PermissionOption, ToolCallUpdate } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createReplyTracker, lastAgentReply } from './agent-replies.ts'
import { findTaskOutputPath, trackBackgroundToolCall, type BackgroundToolCalls } from './background-tool-calls.ts'
import { InjectedBlockRegistry, normalizeInjectedRequest, type InjectedBlockSource } from './injected-blocks.ts'
import { reduceNativeHookRun, type NativeHookRunEvent, type NativeHookRuns } from './native-hook-runs.ts'
import { PendingAttention, toPermissionAttention } from './pending-attention.ts'
import { PlanProposalTracker } from './plan-proposals.ts'

test('blocks are offered and committed in one order, whatever order their sources came in', () => {
  const calls: string[] = []
  // A fake source that logs its commits and follow-ups into `calls`. `taskResources` answers no
  // follow-up, which covers the branch where the registry falls back to an empty list.
  const source = (key: InjectedBlockSource<string>['key']): InjectedBlockSource<string> => ({
    key,
    offer: (prompt) => (prompt === 'nothing new' ? null : { block: `<${key}>`, receipt: { key } }),
    commit(receipt, options) {
      calls.push(`${key} ${JSON.stringify([receipt, options])}`)
      return key === 'taskResources' ? undefined : () => void calls.push(`${key} done`)
    },
  })
  const registry = new InjectedBlockRegistry([source('inbox'), source('taskResources'), source('sharedContext')])
  expect(registry.offer('nothing new')).toEqual({ blocks: {}, receipts: {} })
  const { blocks, receipts } = registry.offer('Fix it')
  expect(Object.keys(blocks)).toEqual(['sharedContext', 'taskResources', 'inbox'])
  // A skipped key leaves no receipt either, so a later commit passes that source by.
  expect(Object.keys(registry.offer('Fix it', ['sharedContext']).blocks)).toEqual(['taskResources', 'inbox'])

  // The second pair of parentheses runs the follow-ups; `commit` alone only returns them. With
  // undefined receipts, the next line must add nothing to `calls`.
  registry.commit(receipts, { mark: true })()
  registry.commit(undefined)()
  // All commits come before the first "done", because a follow-up may rely on the other sources
  // having committed.
  expect(calls).toEqual([
    'sharedContext [{"key":"sharedContext"},{"mark":true}]',
    'taskResources [{"key":"taskResources"},{"mark":true}]',
    'inbox [{"key":"inbox"},{"mark":true}]',
    'sharedContext done',
    'inbox done',
  ])
})

// The second row drops an `inbox` that is no record, since a bare `true` doesn't say how far the
// agent was told. The third is the old form: `inbox` goes for the same reason, and `panelLocation:
// false` counts as not injected.
test.each([
  [{ injected: { inbox: { throughId: 4 }, taskResources: true } }, { inbox: { throughId: 4 }, taskResources: true }],
  [{ injected: { inbox: true, taskResources: true } }, { taskResources: true }],
  [
    { inbox: true, sharedContext: true, taskResources: { fingerprint: 'f' }, panelLocation: false },
    { sharedContext: true, taskResources: { fingerprint: 'f' } },
  ],
])('a stored request with %o was injected with %o', (request, injected) => {
  expect(normalizeInjectedRequest({ prompt: 'Fix it', ...request })).toEqual({ prompt: 'Fix it', injected })
})

/**
 * The name is 200 characters long, so each row below also checks the cut to 120.
 */
const options: PermissionOption[] = [{ optionId: 'yes', name: 'y'.repeat(200), kind: 'allow_once' }]
const permission = (toolCall: object) => toPermissionAttention('r', { toolCall: toolCall as ToolCallUpdate, options })

test('five open requests are shown, and the restored one is marked while it is open', () => {
  const attention = new PendingAttention()
  // Six requests are one more than `exposed` lists, so `more` is 6 - 5 = 1. Once '2' is removed,
  // '6' moves up into the list and `more` falls to 0.
  for (const requestId of ['1', '2', '3', '4', '5', '6']) attention.add({ kind: 'question', requestId, summary: '' })
  attention.markRestored('2')
  const shown = () => attention.exposed().listed.map(({ requestId, restored, source }) => [requestId, restored, source])
  expect(attention.exposed().more).toBe(1)
  expect(shown()[1]).toEqual(['2', true, 'acp'])
  attention.retainRestored(new Set(['2']))
  expect(shown()[1]).toEqual(['2', true, 'acp'])
  attention.remove('2')
  expect([shown().map(([id]) => id), attention.exposed().more]).toEqual([['1', '3', '4', '5', '6'], 0])
  // The same id comes back as a new request. Its mark must not return with it, which is why
  // `remove` clears the restored id too.
  attention.add({ kind: 'question', requestId: '2', summary: '' })
  expect(shown().every(([, restored]) => restored === undefined)).toBe(true)
})

// For `execute`, a title that lacks the command is replaced by it: 'Look around' becomes 'git
// status ↵ rm -r src', so 400 blanks can't hide the second command. The detail is left empty where
// it would only repeat the title. In the row with the emoji, 499 letters and a two-unit character
// make 501 units; a cut at 500 would split the pair, so 499 remain.
test.each([
  [
    { title: 'npm test', rawInput: { command: 'npm test ' } },
    { title: 'npm test', detail: '' },
  ],
  [
    { title: 'Run', rawInput: { command: ['npm', 'test'], description: 'Run the tests' }, kind: 'execute' },
    { title: 'npm test', detail: '', description: 'Run the tests', toolKind: 'execute' },
  ],
  [
    { title: 'Look around', rawInput: { command: `git status${' '.repeat(400)}\n\nrm -r src\n` }, kind: 'execute' },
    { title: 'git status ↵ rm -r src', detail: '' },
  ],
  [
    { title: 'Fix a typo', kind: 'edit', content: [{ type: 'diff', path: '/home/ada/.profile', newText: '' }] },
    { title: 'Fix a typo: .profile' },
  ],
  [{ title: 'Edit `cart.ts`', kind: 'edit', locations: [{ path: '/shop/cart.ts' }] }, { title: 'Edit `cart.ts`' }],
  [
    { rawInput: { path: '/a' }, kind: 'read' },
    { title: 'Read', detail: '/a' },
  ],
  [{ rawInput: { file_path: '/a', limit: 5 } }, { detail: 'file path: /a · limit: 5' }],
  [{ title: 'x', rawInput: `${'a'.repeat(499)}😀` }, { detail: 'a'.repeat(499) }],
  [null, { title: 'Tool', toolCallId: '', detail: '' }],
])('the permission for %o', (toolCall, expected) => {
  expect(permission(toolCall as object)).toMatchObject(expected)
  expect(permission(toolCall as object).options).toEqual([
    { optionId: 'yes', name: 'y'.repeat(120), kind: 'allow_once' },
  ])
})

test("an agent program's conversation is followed through its hook events", () => {
  const runs: NativeHookRuns = new Map()
  const apply = (type: string, event: Partial<NativeHookRunEvent> = {}, at = 5) =>
    reduceNativeHookRun(runs, { adapterId: 'codex', adapterName: 'Codex' }, { type, sessionId: 'c1', ...event }, at)
  // An end for an unknown conversation must not create a run.
  expect(apply('session_end')).toEqual({ change: 'unchanged' })
  expect(runs.size).toBe(0)
  // `session_start` has no entry in `busyAfter`, so the new run keeps its initial `busy: false`.
  expect(apply('session_start', { transcriptPath: '/t' }, 1)).toMatchObject({
    change: 'started',
    run: { busy: false, startedAt: 1 },
  })
  expect(apply('prompt_submitted', { prompt: ' Fix\n it ' })).toMatchObject({
    change: 'updated',
    run: { busy: true, promptExcerpt: 'Fix it' },
  })
  // Only `busy` and the excerpt decide whether a run counts as updated. The new `lastSeenAt` is
  // stored all the same, and an empty transcript path doesn't overwrite '/t'.
  expect(apply('activity', { transcriptPath: '' }, 9)).toMatchObject({
    change: 'unchanged',
    run: { lastSeenAt: 9, transcriptPath: '/t' },
  })
  // A blank prompt yields an empty excerpt, so 'Fix it' stays, and the run was busy already.
  expect(apply('prompt_submitted', { prompt: ' ' }).change).toBe('unchanged')
  expect(apply('turn_interrupted')).toMatchObject({ change: 'updated', run: { busy: false, promptExcerpt: 'Fix it' } })
  expect(apply('session_end')).toMatchObject({ change: 'ended', run: { conversationId: 'c1' } })
})

const path = '/tmp/claude-1000/-repo/tasks/b1.output'

// Punctuation around the path must not become part of it, and `..` is resolved. Relative paths,
// another task's file and a directory of another program give null.
test.each([
  [`Output is being written to: ${path}.`, path],
  [{ content: [{ text: `("${path}")` }, { text: `see ${path}).` }] }, path],
  ['/tmp/claude/x/../tasks/b1.output', '/tmp/claude/tasks/b1.output'],
  ['claude/tasks/b1.output', null],
  ['/tmp/claude/tasks/b2.output', null],
  ['/tmp/other/tasks/b1.output', null],
])('the output file in %o', (output, expected) => {
  expect(findTaskOutputPath(output, 'b1')).toBe(expected)
  // An empty task id must match nothing, even where the output names a valid file.
  expect(findTaskOutputPath(output, '')).toBeNull()
})

test('a call that left work running is looked at until it says where the output goes', () => {
  const records: BackgroundToolCalls = new Map()
  const update = (more: object) =>
    trackBackgroundToolCall(
      records,
      { sessionUpdate: 'tool_call_update', toolCallId: 't', ...more } as AcpSessionUpdate,
      7,
    )
  // The path alone starts no record, as no background task is known for the call yet.
  update({ rawOutput: path })
  expect(records.size).toBe(0)
  update({ _meta: { claudeCode: { toolResponse: { backgroundTaskId: 'b1' } } }, rawOutput: 'started' })
  expect(records.get('t')).toEqual({ backgroundTaskId: 'b1', outputPath: null, backstopSince: 7, hostObserved: false })
  update({ rawOutput: path })
  // Later output without a path must not wipe the one already found.
  update({ rawOutput: 'nothing more' })
  expect(records.get('t')!.outputPath).toBe(path)
})

test('only calls that declare a plan can carry the current one', () => {
  const plans = new PlanProposalTracker()
  const call = (toolCallId: string, more: object) =>
    plans.observe({ sessionUpdate: 'tool_call', toolCallId, ...more } as AcpSessionUpdate)
  // Plan text in the input isn't enough: no `switch_mode` update has declared this call.
  expect(call('edit', { rawInput: { plan: '# No plan' } })).toBe(false)
  expect(call('exit', { kind: 'switch_mode' })).toBe(false)
  expect([plans.sourceId, plans.awaitsPlan('exit'), plans.awaitsPlan('edit')]).toEqual([null, true, false])
  // This update has no `kind`; the tracker remembers the declaration by the call's id. The better
  // plan after it answers false, because the source is still 'exit' though its text is new.
  expect(call('exit', { rawInput: { plan: '# Plan' } })).toBe(true)
  expect(call('exit', { rawInput: { plan: '# Better plan' } })).toBe(false)
  expect([plans.sourceId, plans.awaitsPlan('exit')]).toEqual(['exit', false])
  const streamed = { sessionUpdate: 'plan_update', plan: { type: 'markdown', planId: 'p1', content: '#' } }
  expect(plans.observe(streamed as AcpSessionUpdate)).toBe(true)
  expect(plans.sourceId).toBe('p1')
})

const agent = (sessionUpdate: string, more: object = {}) =>
  ({ type: 'session_update', update: { sessionUpdate, toolCallId: 't', title: '', ...more } }) as SessionUpdate
const says = (text: string, more: object = {}) =>
  agent('agent_message_chunk', { content: { type: 'text', text }, ...more })
const ofSubagent = { _meta: { orvane: { parentToolCallId: 'task' } } }
/**
 * The sub-agent's text must stay out of the reply, and neither its tool call nor the status may
 * cut the reply in two: 'It is ' and 'fixed.' still join.
 */
const turn: SessionUpdate[] = [
  { type: 'user_prompt', text: 'Fix it' },
  says('I will look. '),
  agent('tool_call'),
  says('It is '),
  says('(sub-agent)', ofSubagent),
  agent('tool_call', ofSubagent),
  { type: 'status', state: 'running' },
  says('fixed.'),
]
const end: SessionUpdate = { type: 'turn_complete', stopReason: 'end_turn' }

test("an agent's reply is what it says after its last tool call", () => {
  // The second argument is where reading back begins: 2 stops before the tool call, and 40 lies
  // beyond the ten entries and gives an empty reply.
  const log = [...turn, end, says('By myself.')].map((update) => ({ update }))
  expect(lastAgentReply(log, turn.length)).toBe('It is fixed.')
  expect(lastAgentReply(log, turn.length + 2)).toBe('By myself.')
  expect(lastAgentReply(log, 2)).toBe('I will look. ')
  expect(lastAgentReply(log, 40)).toBe('')

  const replies = createReplyTracker()
  for (const update of [...turn, end]) replies.note('s', update)
  expect(replies.replyOf('s')).toBe('It is fixed.')
  // The turn has ended, so this text replaces the earlier reply instead of being appended to it.
  replies.note('s', says('By myself.'))
  expect(replies.replyOf('s')).toBe('By myself.')
  replies.note('s', says('x'.repeat(100_000)))
  expect(replies.replyOf('s').length).toBeLessThan(20_000)
  replies.turnStarted('s')
  expect(replies.replyOf('s')).toBe('')
})
