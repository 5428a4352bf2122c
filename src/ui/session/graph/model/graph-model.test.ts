/*
 * Checks the graph's model on small inputs made by hand: numbering turns, timing and grouping
 * calls, folding, layout, costs, filters, replay and previews. The first helpers make transcript
 * entries and streams, while `graphOf` makes a finished graph from parent ids, so that folding,
 * speed marks and layout run without `buildAgentGraph`. Times are passed in as numbers, so no test
 * waits for a clock. The tests of call times and costs call one function several times on maps
 * that they keep, so the order of those calls is part of what they check.
 */
import { describe, expect, test } from 'vitest'
import type { PendingApproval } from '#common/approvals/approval.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import type { ToolCallEntry, TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { buildAgentGraph } from './build-graph.ts'
import { sessionMatchesFilters, type AgentGraphFilters } from './filters.ts'
import { foldGraph } from './fold.ts'
import type { AgentGraph, AgentGraphNode } from './graph.ts'
import { layoutGraphTree } from './layout.ts'
import { choosePreviewKind } from './preview-kind.ts'
import { stepReplay, turnsAsOf, replayStart } from './replay.ts'
import { buildSessionTurns } from './session-turns.ts'
import { markSpeedAndSlowPath } from './speed.ts'
import { measuredDuration, observeToolCallTimes, type ToolCallObservations } from './tool-call-times.ts'
import { clusterToolCalls } from './tool-nodes.ts'
import { accumulateTurnCosts, type TurnCostEntry, type UsageSample } from './turn-costs.ts'

/**
 * A call counts as completed unless `facts` says otherwise, because the spread comes last. Tests
 * of running calls must therefore pass a status.
 */
const call = (toolCallId: string, facts: Partial<ToolCallEntry> = {}): ToolCallEntry => ({
  type: 'tool_call',
  id: toolCallId,
  sessionId: 's',
  toolCallId,
  title: toolCallId,
  status: 'completed',
  ...facts,
})
const prompt = (content: string): TranscriptEntry => ({ type: 'user', id: content, sessionId: 's', content })
const stream = (messages: TranscriptEntry[], deferredToolCalls: ToolCallEntry[] = [], turnsBefore?: number) => ({
  messages,
  deferredToolCalls,
  turnsBefore,
})
const permission = (resolved: boolean): TranscriptEntry => ({
  type: 'permission_request',
  id: 'p',
  sessionId: 's',
  requestId: 'p',
  toolCall: { toolCallId: 'x', title: '' },
  options: [],
  resolved,
})

describe('the turns of a session', () => {
  test.each([
    {
      name: 'work before the first loaded prompt belongs to the last turn',
      given: stream([call('a')], [], 3),
      turns: [3],
    },
    { name: 'without earlier turns, it is the first', given: stream([call('a')]), turns: [1] },
    { name: 'a prompt opens the next one', given: stream([prompt('go')], [], 3), turns: [4] },
    { name: 'each prompt has its own', given: stream([call('a'), prompt('b'), prompt('c')], [], 2), turns: [2, 3, 4] },
    { name: 'calls that have no place yet make one', given: stream([], [call('a')], 2), turns: [2] },
    { name: 'an answered request still opens one', given: stream([permission(true)]), turns: [1] },
  ])('$name', ({ given, turns }) => {
    // With three earlier turns, a call without a prompt gets max(3, 1) = 3, while a prompt gets 3
    // + 1 = 4. Without earlier turns the same call gets max(0, 1) = 1, so that no turn has the
    // number 0.
    expect(buildSessionTurns(given, t).map(({ ordinal }) => ordinal)).toEqual(turns)
  })

  test('a turn that a comment began is named without the id that its agent answers by', () => {
    const [turn] = buildSessionTurns(stream([prompt('Comment on src/a.ts:1 [comment:c1]')]), t)
    expect(turn!.promptText).toBe('Comment on src/a.ts:1')
  })

  test('only open requests wait', () => {
    // Taking the first turn without a check works for both values, because an answered request
    // opens a turn too and only its `attention` stays empty.
    const waiting = (resolved: boolean) => buildSessionTurns(stream([permission(resolved)]), t)[0]!.attention
    expect([waiting(true), waiting(false)]).toEqual([[], [{ kind: 'permission', label: 'Permission', requestId: 'p' }]])
  })
})

test('an approval hangs under the turn that waits for it, or under a session without any', () => {
  // Both sessions have an approval, but only `s1` gets an entry in `turns` below. That makes `s2`
  // the case of a session without any turn.
  const sessions = ['s1', 's2'].map((id) => ({ id, adapterName: 'Ada', label: id, state: 'running' }) as SessionRecord)
  const facts = { kind: 'session-rename', sessionId: 's', sessionName: 'Old', newName: 'New' } as const
  const { graph } = buildAgentGraph({
    tasks: [],
    sessions,
    turns: new Map([['s1', buildSessionTurns(stream([prompt('a'), prompt('b')]), t)]]),
    approvals: sessions.map(({ id }) => ({ id: `of ${id}`, facts, requesterSessionId: id }) as PendingApproval),
    observations: new Map(),
    costs: new Map(),
    groupTools: true,
    expanded: new Set(),
    now: 0,
    t,
  })
  const waiting = graph.nodes.filter(({ kind }) => kind === 'attention')
  // Of the two turns of `s1`, the approval hangs under the second, which is the latest. The facts
  // name session `s` in both approvals, so these parents also show that the place follows
  // `requesterSessionId`.
  expect(waiting.map(({ parentId, requestId, sublabel }) => [parentId, requestId, sublabel])).toEqual([
    ['u:s1:2', 'of s1', 'Approval'],
    ['s:s2', 'of s2', 'Approval'],
  ])
})

test('a call has a duration once the page has seen it run, and sessions may share its id', () => {
  const observations: ToolCallObservations = new Map()
  // Each look shows the same three calls, and only the status of `a` in session `s` changes.
  // `done` is completed from the first look on, and the `a` of the other session runs in all of
  // them.
  const look = (now: number, status: ToolCallEntry['status']) =>
    observeToolCallTimes(
      new Map([
        ['s', stream([call('a', { status }), call('done')])],
        ['other', stream([call('a', { status: 'in_progress' })])],
      ]),
      observations,
      now,
    )
  look(100, 'pending')
  look(150, 'in_progress')
  look(400, 'completed')
  look(900, 'completed')
  // The call is first seen in flight at 100, since pending counts as well, and settles at 400: 400
  // - 100 = 300. The look at 900 changes nothing, because a settled time is not overwritten.
  expect(measuredDuration(observations, 's', 'a')).toBe(300)
  // A call that was already finished at the first look gets no observation, so there is nothing to
  // measure from.
  expect(measuredDuration(observations, 's', 'done')).toBeUndefined()
  // This call has a start but no end. If the key held the call id alone, it would wrongly share
  // the 300 of session `s`.
  expect(measuredDuration(observations, 'other', 'a')).toBeUndefined()
})

test('three finished calls of a kind are one, and none that still runs is hidden', () => {
  const kinds = { read: ['a', 'b', 'c'], edit: ['d', 'e'] } as const
  const calls = Object.entries(kinds).flatMap(([kind, ids]) => ids.map((id) => call(id, { kind: kind as 'read' })))
  const running = call('f', { kind: 'read', status: 'in_progress' })
  const { drawn, clusters, clustered } = clusterToolCalls([...calls, running], true)
  // The running read is drawn on its own although three others of its kind are grouped, and the
  // two edits stay single because they are fewer than three.
  expect(drawn.map(({ toolCallId }) => toolCallId)).toEqual(['f', 'd', 'e'])
  expect(clusters.map(([kind, members]) => [kind, members.length])).toEqual([['read', 3]])
  expect(clustered).toBe(3)
  expect(clusterToolCalls(calls, false)).toEqual({ drawn: calls, clusters: [], clustered: 0 })
})

/** `{ id: [parent, duration] }` */
function graphOf(shape: Record<string, [parent: string | null, durationMs?: number]>): AgentGraph {
  // Counts the steps up to the root: 0 for a root, and one more than the parent for the others. It
  // looks parents up in `shape`, so the order of the keys doesn't matter, but each parent must be
  // a key and there must be no loop.
  const depthOf = (id: string): number => (shape[id]![0] === null ? 0 : depthOf(shape[id]![0]!) + 1)
  const nodes = Object.entries(shape).map(([id, [parent, durationMs]]): AgentGraphNode => ({
    id,
    kind: 'session',
    depth: depthOf(id),
    ...(parent !== null && { parentId: parent }),
    label: id,
    pulse: 'done',
    sessionId: '',
    taskId: '',
    onLivePath: false,
    detail: { rows: [], paths: [], ...(durationMs !== undefined && { durationMs }) },
  }))
  const childrenOf = new Map<string, string[]>()
  // Children keep the order of `nodes`, and a node without children gets no entry, as `AgentGraph`
  // demands.
  for (const { id, parentId } of nodes) {
    if (parentId !== undefined) childrenOf.set(parentId, [...(childrenOf.get(parentId) ?? []), id])
  }
  return {
    nodes,
    byId: new Map(nodes.map((node) => [node.id, node])),
    childrenOf,
    edges: nodes.flatMap(({ id, parentId }) => (parentId === undefined ? [] : [{ fromId: parentId, toId: id }])),
    sampledAt: 0,
  }
}

test.each([
  { durations: [5, 5, 5], marks: [undefined, undefined, undefined] },
  { durations: [3, 9, 9], marks: ['fastest', 'slowest', undefined] },
  { durations: [3, 0, 0], marks: [undefined, undefined, undefined] },
])('of siblings that took $durations, $marks', ({ durations, marks }) => {
  // Keys that look like whole numbers come first in a JavaScript object, so `root` ends up as the
  // last node here. The marks go by `parentId` and `childrenOf`, so they don't need parents to
  // come first. The siblings stay in index order, which decides ties.
  const graph = graphOf({
    root: [null],
    ...Object.fromEntries(durations.map((ms, index) => [`${index}`, ['root', ms]])),
  })
  markSpeedAndSlowPath(graph)
  // With 5, 5, 5 the first child would be both slowest and fastest, so neither mark is set. With
  // 3, 9, 9 the first 9 wins the tie. With 3, 0, 0 only one child has a duration above zero, and
  // one alone has nothing to be compared with.
  expect(durations.map((_ms, index) => graph.byId.get(`${index}`)!.speed)).toEqual(marks)
  // The slow path starts at the root even when no child gets a speed mark.
  expect(graph.byId.get('root')!.onSlowPath).toBe(true)
})

test('a folded node stands for all below it, and a graph without one stays the same', () => {
  const graph = graphOf({ a: [null], b: ['a'], c: ['b'], d: ['b'], e: ['b'], f: ['a'], g: [null] })
  const folded = foldGraph(graph, ({ id }) => id === 'a')
  // The five are b, c, d, e and f, so grandchildren count as well. The other root, g, gets no
  // count.
  expect(folded.nodes.map(({ id, hiddenCount }) => [id, hiddenCount])).toEqual([
    ['a', 5],
    ['g', undefined],
  ])
  // Each edge led to a hidden node. Of the two child lists, that of a goes because a is folded,
  // and that of b because b is hidden.
  expect([folded.edges, folded.childrenOf.size]).toEqual([[], 0])
  // `toBe` asks for the very same object, not an equal copy.
  expect(foldGraph(graph, () => false)).toBe(graph)
})

test('a tree keeps its parents in the middle, and no two trees touch', () => {
  const { rects, bounds } = layoutGraphTree(graphOf({ a: [null], b: ['a'], c: ['a'], d: [null] }))
  const middle = (id: string) => rects.get(id)!.y + rects.get(id)!.h / 2
  // Each node is 52 high. The centres of b and c are 26 and 90, so a stands at 58. The cursor is
  // then at 124, and the root gap of 32 puts the top of d at 156, below the bottom of c at 116.
  expect(middle('a')).toBe((middle('b') + middle('c')) / 2)
  expect(rects.get('d')!.y).toBeGreaterThan(rects.get('c')!.y + rects.get('c')!.h)
  expect([bounds.minX, bounds.minY]).toEqual([0, 0])
  expect(layoutGraphTree(graphOf({})).bounds).toEqual({ minX: 0, minY: 0, maxX: 0, maxY: 0 })
})

test('what is spent is charged to the turn that ran at the last look', () => {
  const [samples, costs] = [new Map<string, UsageSample>(), new Map<string, TurnCostEntry>()]
  const look = (used: number, amount: number, turn: string) =>
    accumulateTurnCosts(
      [{ id: 's', usage: { size: 100, used, cost: { amount, currency: 'USD' } } }],
      new Map([['s', turn]]),
      samples,
      costs,
    )
  look(10, 1, 'one')
  look(15, 1.5, 'two')
  look(5, 1.5, 'two')
  look(8, 1.5, 'two')
  // The rise from 10 to 15 tokens goes to `one`, which ran at the look before, though `two` runs
  // by then. The fall to 5 charges nothing and becomes the new base, so the rise to 8 adds 3 to
  // `two`.
  expect(Object.fromEntries(costs)).toEqual({
    one: { tokens: 5, cost: 0.5, currency: 'USD' },
    two: { tokens: 3, cost: 0, currency: 'USD' },
  })
  // A session that is no longer listed loses its sample.
  accumulateTurnCosts([], new Map(), samples, costs)
  expect(samples.size).toBe(0)
})

test.each([
  [{ query: '  ' }, true],
  [{ query: 'SHOP' }, true],
  [{ query: 'boat' }, false],
  [{ adapterIds: new Set(['b']) }, false],
  [{ repoIds: new Set(['r']) }, true],
  [{ liveOnly: true }, true],
  [{ liveOnly: true, endedOnly: true }, false],
] satisfies [Partial<AgentGraphFilters>, boolean][])(
  'a filter of %o lets a live session through: %s',
  (given, passes) => {
    // The base lets everything through: empty sets and a blank query don't restrict. Each case
    // overrides only the fields that it tests.
    const none = {
      liveOnly: false,
      endedOnly: false,
      adapterIds: new Set<string>(),
      repoIds: new Set<string>(),
      query: '',
      groupTools: true,
    }
    // The session's own texts don't contain "shop"; only the name in the second argument does. The
    // query `SHOP` thus shows that this name is searched and that case is ignored.
    const session = { adapterId: 'a', adapterName: 'Ada', label: 'Cart', repoId: 'r', state: 'running' } as const
    expect(sessionMatchesFilters(session, { name: 'shop' }, { ...none, ...given })).toBe(passes)
  },
)

test('looking back, what ended later still runs, and what began later is not there', () => {
  const at = (second: number) => new Date(second * 1000).toISOString()
  const calls = [call('a', { timestamp: at(1), completedAt: at(3) }), call('b', { timestamp: at(4) })]
  const turns = new Map([['s', [{ ordinal: 1, promptText: 'go', startedAt: 0, toolCalls: calls, attention: [] }]]])
  const { frames, next } = stepReplay(turns, replayStart)
  // Call `b` has no end, which parses to NaN. NaN is not greater than the cursor, so it yields no
  // frame.
  expect(frames).toEqual([0, 1000, 3000, 4000])
  expect(stepReplay(turns, next).frames).toEqual([])
  const shown = (time: number) =>
    turnsAsOf(turns, time)
      .get('s')![0]!
      .toolCalls.map((each) => [each.toolCallId, each.status])
  // At 2000 the end of `a` at 3000 is still ahead, so the call runs again, and `b` has not begun.
  // At 3000 the end is no longer later than the time asked for, so `a` is completed.
  expect([shown(2000), shown(3000)]).toEqual([[['a', 'in_progress']], [['a', 'completed']]])
})

test.each([
  [{ name: 'a.png', end: 300 }, 'none'],
  [{ name: 'a.png', end: 1000 }, 'image'],
  [{ name: 'a.pdf' }, 'none'],
  [{ name: 'a.txt', bytes: new Uint8Array() }, 'none'],
  [{ name: 'a.bin', bytes: Uint8Array.of(0, 1) }, 'none'],
  [{ name: 'a.txt', end: 4, bytes: new TextEncoder().encode('né').slice(0, 2) }, 'text'],
])('%o can be shown as %s', (given, kind) => {
  // A whole file of 1000 bytes by its numbers, so a smaller `end` makes it a cut one. A cut
  // picture can't be shown, but cut text can: the two bytes left of "né" end inside the é, which
  // the decoder accepts only because more is expected.
  const whole = { bytes: Uint8Array.of(65), mimeType: null, start: 0, end: 1000, totalBytes: 1000 }
  expect(choosePreviewKind({ ...whole, ...given }).kind).toBe(kind)
})
