/*
 * Checks how permission requests are matched to the tool calls they ask about. Small builders make
 * calls and requests, and `buildPermissionBookkeeping` sorts them into lookups that say whether a
 * request is hidden as a row, pending or denied on its call, or listed under a subagent. Further
 * tests pass those lookups on to `attributePendingPermissions`, which splits the open requests by
 * whether they belong inside one subagent's panel. The last table checks the approval state
 * derived from a single request.
 */
import { describe, expect, test } from 'vitest'
import { toolCallPresentationKind } from '#ui/session/transcript/rows/entries/presentation-kind.ts'
import type { PermissionRequestEntry, ToolCallEntry, TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { approvalStateOfPermission } from './approval-state.ts'
import { attributePendingPermissions, buildPermissionBookkeeping } from './bookkeeping.ts'

const sessionId = 's'

const call = (toolCallId: string, more: Partial<ToolCallEntry> = {}): ToolCallEntry => ({
  type: 'tool_call',
  id: `tool-${toolCallId}`,
  sessionId,
  toolCallId,
  title: toolCallId,
  status: 'pending',
  ...more,
})

/**
 * Shared by all tests, so that no two requests get the same id; the bookkeeping names hidden
 * requests by id alone.
 */
let count = 0
/**
 * Builds an open request unless `more` says otherwise: it is spread last and so wins over the
 * defaults.
 */
const request = (toolCallId: string, more: Partial<PermissionRequestEntry> = {}): PermissionRequestEntry => {
  const id = `request-${++count}`
  const options: PermissionRequestEntry['options'] = [
    { optionId: 'yes', name: 'Yes, go on', kind: 'allow_once' },
    { optionId: 'no', name: 'No', kind: 'reject_once' },
  ]
  return {
    type: 'permission_request',
    id,
    sessionId,
    requestId: id,
    toolCall: { toolCallId },
    options,
    resolved: false,
    ...more,
  }
}
/**
 * The id has to match one of the options above to count as allowed or refused; 'x' in the table
 * below matches neither.
 */
const answered = (optionId: string) => ({ resolved: true, selectedOptionId: optionId })
const abandoned = { resolved: true, abandoned: true }

describe('the place of a request', () => {
  const subagent = call('agent', { isSubagent: true })
  const step = call('step', { parentToolCallId: 'agent' })

  // `place` lists every lookup that holds the request, and is empty when none does. A subagent's
  // step reads 'hidden, subagent' and not 'pending', because its request is kept under the parent
  // 'agent' instead of under its own call.
  test.each<{ name: string; calls: ToolCallEntry[]; asked: PermissionRequestEntry; place: string }>([
    { name: 'open', calls: [call('a')], asked: request('a'), place: 'hidden, pending' },
    { name: 'refused', calls: [call('a')], asked: request('a', answered('no')), place: 'hidden, denied' },
    { name: 'allowed', calls: [call('a')], asked: request('a', answered('yes')), place: 'hidden' },
    {
      name: 'answered with an option that is gone',
      calls: [call('a')],
      asked: request('a', answered('x')),
      place: 'hidden',
    },
    { name: 'abandoned', calls: [call('a')], asked: request('a', abandoned), place: '' },
    { name: 'for a call that nobody has heard of', calls: [], asked: request('a'), place: '' },
    { name: 'about a plan', calls: [call('a', { kind: 'switch_mode' })], asked: request('a'), place: '' },
    { name: 'of a subagent', calls: [subagent, step], asked: request('step'), place: 'hidden, subagent' },
    {
      name: 'of a subagent, abandoned',
      calls: [subagent, step],
      asked: request('step', abandoned),
      place: 'hidden, subagent',
    },
    { name: 'of a subagent without a row', calls: [step], asked: request('step'), place: '' },
  ])('$name: $place', ({ calls, asked, place }) => {
    const books = buildPermissionBookkeeping([...calls, asked])
    const { toolCallId } = asked.toolCall
    // Each item is its word or something falsy, which the filter drops. The lookups are compared
    // by identity, so an equal copy of the request would not pass.
    const places = [
      books.supersededPermissionIds.has(asked.id) && 'hidden',
      books.pendingByToolCallId.get(toolCallId) === asked && 'pending',
      books.deniedByToolCallId.get(toolCallId) === asked && 'denied',
      books.subagentPermissionsByParent.get('agent')?.includes(asked) && 'subagent',
    ]
    expect(places.filter(Boolean).join(', ')).toBe(place)
  })

  test('is that of the last request for a call', () => {
    // The refusal comes first and the open request second, so the later one replaces it and no
    // denial is left for the call.
    const [first, second] = [request('a', answered('no')), request('a')]
    const { pendingByToolCallId, deniedByToolCallId } = buildPermissionBookkeeping([call('a'), first, second])
    expect([pendingByToolCallId.get('a'), deniedByToolCallId.size]).toEqual([second, 0])
  })

  test('goes to an earlier request for the call when the last one was answered first', () => {
    // Here the later request is already refused while the earlier one still waits, and the waiting
    // one has to stay reachable.
    const [first, second] = [request('a'), request('a', answered('no'))]
    expect(buildPermissionBookkeeping([call('a'), first, second]).pendingByToolCallId.get('a')).toBe(first)
  })

  test('stays the same object while nothing about it changes', () => {
    const entries: TranscriptEntry[] = [call('a'), request('a'), subagent, step, request('step')]
    const before = buildPermissionBookkeeping(entries)
    // An unrelated call changes none of the lookups, so the whole result must be the very same
    // object, not merely an equal one.
    expect(buildPermissionBookkeeping([...entries, call('b')])).toBe(before)
    const after = buildPermissionBookkeeping([...entries, call('b'), request('b')])
    // Identity is kept for each lookup separately: the request for 'b' alters the pending ones but
    // leaves the subagent's map untouched.
    expect(after.subagentPermissionsByParent).toBe(before.subagentPermissionsByParent)
    expect(after.pendingByToolCallId).not.toBe(before.pendingByToolCallId)
  })
})

test('a subagent’s panel knows what it and its own subagents ask for', () => {
  const outer = call('outer', { isSubagent: true })
  const inner = call('inner', { isSubagent: true, parentToolCallId: 'outer' })
  // These two calls name each other as parent, so a walk up the parents must end although it never
  // reaches a top.
  const loop = [call('x', { parentToolCallId: 'y' }), call('y', { parentToolCallId: 'x' })]
  const calls = [outer, inner, call('deep', { parentToolCallId: 'inner' }), call('other'), ...loop]
  const unheard = request('unheard')
  // No call with this id is in the entries, so the parent can only come from the request's own
  // metadata.
  unheard.toolCall._meta = { orvane: { parentToolCallId: 'inner' } }
  const lost = request('lost')
  lost.toolCall._meta = { orvane: { parentToolCallId: 'x' } }
  const deep = request('deep')
  const entries = [...calls, deep, request('other'), unheard, lost]
  const books = buildPermissionBookkeeping(entries)
  const { attributed, inside, pendingOutside } = attributePendingPermissions(entries, books, calls, new Map(), 'outer')
  // Only `unheard` is attributed, as `deep` has a call of its own. Both count as inside 'outer',
  // because 'inner' lies within it. That leaves the request for 'other' and the one caught in the
  // loop, hence 2 outside.
  expect(attributed).toEqual([unheard])
  expect([...inside]).toEqual([deep.requestId, unheard.requestId])
  expect(pendingOutside).toBe(2)
  expect(toolCallPresentationKind(inner)).toBe('subagent')
})

test.each([
  { name: 'open', more: {}, state: 'approval-requested', approved: undefined },
  { name: 'dropped', more: abandoned, state: 'approval-abandoned', approved: undefined },
  { name: 'allowed', more: answered('yes'), state: 'approval-responded', approved: true },
  { name: 'refused', more: answered('no'), state: 'output-denied', approved: false },
])('a request that is $name is $state', ({ more, state, approved }) => {
  const result = approvalStateOfPermission(request('a', more))
  // `approved` stays undefined until someone decides, which keeps an open or dropped request apart
  // from a refused one, where it is false.
  expect([result.state, result.approval.approved]).toEqual([state, approved])
})
