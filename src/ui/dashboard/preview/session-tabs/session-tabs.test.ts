/*
 * Checks the rules of the preview tabs without any UI: how actions change them, what is read back
 * from damaged storage, and when a tab's session counts as missing. Most expectations are written
 * as short text, which the helpers below make from the tabs.
 */
import { expect, test } from 'vitest'
import { archivedTabId, liveTabId, resolveSessionPreviewTarget } from './session-target.ts'
import {
  readSessionPreviews,
  reduceSessionPreviewTabs,
  type SessionPreviewAction,
  type SessionPreviews,
} from './session-tabs.ts'

const taskId = 'cart'
const open = (id: string): SessionPreviewAction => ({
  taskId,
  type: 'open',
  id,
  target: { kind: 'live', title: id.toUpperCase() },
})
const close = (id: string): SessionPreviewAction => ({ taskId, type: 'close', id })
const activate = (id: string): SessionPreviewAction => ({ taskId, type: 'activate', id })
/**
 * Runs the actions one after the other, starting from null as when no task has tabs.
 */
const after = (...actions: SessionPreviewAction[]) => actions.reduce<SessionPreviews>(reduceSessionPreviewTabs, null)
/**
 * Writes the tab ids, a bar and the active id: tabs a and b with b shown give "a b | b". A dash
 * stands for no active tab, in which case the task shows its own session.
 */
const tell = (entries: SessionPreviews) =>
  entries?.map(({ tabs, activeId = '-' }) => `${tabs.map(({ id }) => id).join(' ')} | ${activeId}`).join() ?? null

// The closed tab that was shown hands over to the own session and not to its neighbour. Closing
// the only tab removes the entry, and with it the whole value.
test.each([
  ['a new tab is shown', [open('a'), open('b')], 'a b | b'],
  ['one that is open already is only shown', [open('a'), open('b'), open('a')], 'a b | a'],
  ['without the shown tab the task shows its own session', [open('a'), open('b'), close('b')], 'a | -'],
  ['another one goes unnoticed', [open('a'), open('b'), close('a')], 'b | b'],
  ['nothing is left of the last one', [open('a'), close('a')], null],
  ['what is no tab of the task can’t be shown', [open('a'), activate('x')], 'a | -'],
])('%s', (_rule, actions, expected) => {
  expect(tell(after(...actions))).toBe(expected)
})

test('the oldest of too many tabs goes, and what changes nothing keeps the value', () => {
  // Opening s0 to s20 makes 21 tabs, one over the limit of 20. So s0 falls out, s1 is the first
  // and s20, opened last, is shown.
  const many = after(...Array.from({ length: 21 }, (_, index) => open(`s${index}`)))
  expect(many?.[0]).toMatchObject({ tabs: { length: 20, 0: { id: 's1' } }, activeId: 's20' })
  for (const action of [open('s20'), close('x'), activate('s20')]) {
    // Compares by identity, since an equal copy would still count as a change for whoever holds
    // the state.
    expect(reduceSessionPreviewTabs(many, action)).toBe(many)
  }
})

test('of damaged tabs the sound ones are left', () => {
  const tab = (id: unknown, title: unknown = '') => ({ id, kind: 'live', title })
  // Of the first entry, a and c are left: the second a is a duplicate, 3 is no text, and x is no
  // known kind. The active id b went with its tab, hence the dash. The second entry names the same
  // task and is passed over, and the last two hold no tabs at all.
  const stored = [
    { taskId, tabs: [tab('a', 'A'), tab('a', 'again'), tab(3), { id: 'b', kind: 'x' }, tab('c')], activeId: 'b' },
    { taskId, tabs: [tab('d')] },
    { taskId: 'empty', tabs: [] },
    'x',
  ]
  expect(tell(readSessionPreviews(stored))).toBe('a c | -')
  expect(readSessionPreviews({})).toBe(null)
})

test('a tab’s session is missing only once it is known that there is none', () => {
  // Nothing has been read yet, except that the search for conversations is through. For a
  // discovered tab, detectionKnown is therefore the only thing that still holds back the answer.
  const none = {
    live: { data: undefined, isSuccess: false },
    archived: { sessions: [], settled: false, fetching: true },
    discovered: { items: [], pastSettled: true, isFetching: false },
    detectionKnown: false,
    hostsReady: true,
  }
  // Replaces whole reads, not single fields within them, so an override has to give all fields of
  // its read.
  const resolve = (id: string, reads: Partial<typeof none> = {}) =>
    resolveSessionPreviewTarget({ id, title: 'A' }, { ...none, ...reads })
  // Each kind is asked before and after its reads are complete. An id that names no session is
  // missing at once, whatever the reads say, and having no tab at all stays pending.
  expect([
    resolve('terminal:1'),
    resolve(liveTabId('1')),
    resolve(liveTabId('1'), { live: { data: undefined, isSuccess: true } }),
    resolve(archivedTabId('1')),
    resolve(archivedTabId('1'), { archived: { sessions: [], settled: true, fetching: false } }),
    resolve('preview:external:x'),
    resolve('preview:external:x', { detectionKnown: true }),
    resolveSessionPreviewTarget(undefined, none),
  ]).toEqual(['missing', 'pending', 'missing', 'pending', 'missing', 'pending', 'missing', 'pending'])
})
