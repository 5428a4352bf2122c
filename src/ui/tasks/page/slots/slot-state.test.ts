/*
 * Checks the pure slot functions on small states whose tabs have one-letter ids. The tables cover
 * opening a tab, including the cases where the same object must come back. The rest sorts a layout
 * of two groups into slots and finds the place of a dropped tab in that same layout.
 */
import { expect, test } from 'vitest'
import { selectionKey, type OpenMode, type TaskSelection } from '#ui/work/tasks/selection.ts'
import type { PaneTabState } from '../tabs/pane-tabs.ts'
import { deriveSlotStates, openInSlot, placeDroppedTab, type SlotTabState } from './slot-state.ts'

const session = (sessionId: string): TaskSelection => ({ kind: 'session', sessionId })
const key = (id: string) => `session:${id}`
/**
 * Each letter of `ids` becomes a session tab: `slot('ab', 'b')` has the tabs a and b with
 * `session:b` active, no preview and no split. `rest` overrides any of these.
 */
const slot = (ids: string, activeId: string | null, rest: Partial<SlotTabState> = {}): SlotTabState => ({
  tabs: ids.split('').map(session),
  activeKey: activeId && key(activeId),
  previewKey: null,
  split: false,
  ...rest,
})

// The columns are the name, the state before, the id to open, the mode, whether the slot keeps
// several tabs, and the state after.
test.each<[string, SlotTabState, string, OpenMode, boolean, SlotTabState]>([
  ['one tab gives way', slot('a', 'a'), 'b', 'preview', false, slot('b', 'b')],
  ['beside the one that is there', slot('a', 'a'), 'b', 'split', false, slot('ab', 'b', { split: true })],
  [
    'in place of the active one of a split',
    slot('ab', 'a', { split: true }),
    'c',
    'permanent',
    false,
    slot('cb', 'c', { split: true }),
  ],
  [
    'in place of the preview of a split',
    slot('ab', 'a', { split: true, previewKey: key('a') }),
    'c',
    'permanent',
    false,
    slot('cb', 'c', { split: true, previewKey: key('c') }),
  ],
  [
    'a split with no active tab grows',
    slot('ab', null, { split: true }),
    'c',
    'preview',
    false,
    slot('abc', 'c', { split: true }),
  ],
  ['several tabs', slot('a', 'a'), 'b', 'preview', true, slot('ab', 'b', { previewKey: key('b') })],
  ['for good', slot('ab', 'b', { previewKey: key('b') }), 'b', 'permanent', true, slot('ab', 'b')],
])('%s', (_name, before, id, mode, keepsSeveral, after) => {
  expect(openInSlot(before, session(id), mode, keepsSeveral)).toEqual(after)
})

test.each([
  [slot('ab', 'a', { split: true }), false],
  [slot('a', 'a'), false],
])('opening what is shown changes nothing', (before, keepsSeveral) => {
  // `toBe` and not `toEqual`: the very same object has to come back, not an equal copy.
  expect(openInSlot(before, session('a'), 'preview', keepsSeveral)).toBe(before)
})

/**
 * Group 1 is the active one, but its active tab is a terminal. Group 2 has a key that can't be
 * read as a selection and must be left out of the slots.
 */
const layout: PaneTabState = {
  groups: [
    {
      id: '1',
      pinned: [key('a'), key('b')],
      tabs: ['terminal:t', key('c')],
      previewKey: null,
      activeKey: 'terminal:t',
    },
    { id: '2', pinned: [], tabs: ['of a later version', key('d')], previewKey: key('d'), activeKey: key('d') },
  ],
  activeGroupId: '1',
  closed: [],
  grid: null,
}

test('free tabs are told by slots too', () => {
  const { chat, terminal } = deriveSlotStates(layout, ({ kind }) => (kind === 'terminal' ? 'terminal' : 'chat'))
  expect(chat.tabs.map(selectionKey)).toEqual(['a', 'b', 'c', 'd'].map(key))
  // Group 1 has no active chat tab, so the active tab of group 2 counts. The chat is split because
  // its tabs come from both groups, while the terminal comes from one.
  expect(chat).toMatchObject({ activeKey: key('d'), previewKey: key('d'), split: true })
  expect(terminal).toMatchObject({ activeKey: 'terminal:t', split: false })
})

// `order` is the group's order with the tab already dropped. For `abc`, c has no tab after it and
// was not pinned, so it joins the free tabs. Without c these are just the terminal, which gives
// index 1.
test.each([
  ['right before the first pinned tab', 'c', 'cab', { pinned: true, index: 0 }],
  ['a pinned tab at the very start', 'b', 'ba', { pinned: true, index: 0 }],
  ['after the last pinned tab', 'c', 'abc', { pinned: false, index: 1 }],
])('a tab is dropped %s', (_name, id, order, place) => {
  expect(placeDroppedTab(layout, key(id), '1', order.split('').map(key))).toEqual(place)
})
