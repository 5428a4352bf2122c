/*
 * These tests pin down how the pane tab reducer rearranges groups of tabs. `stateOf` turns a short
 * text into a state, the reducer runs one action on it, and `textOf` prints the result in nearly
 * the same notation, so that a case reads as before, action and after. A second table asks for
 * object identity where an action has no effect. The last two tests cover what the notation leaves
 * out: the list of closed tabs and the reading of stored groups.
 */
import { expect, test } from 'vitest'
import { reducePaneTabs, readStoredPaneGroup, type PaneTabAction, type PaneTabState } from './pane-tabs.ts'

/** `a* b | c ~d`: groups between bars, `^` pinned, `~` the preview, `*` what the group shows. The first group is `1`. */
function stateOf(text: string, rest: Partial<PaneTabState> = {}): PaneTabState {
  // Ids follow from the position, so `a* | b*` gives groups `1` and `2`, and an action in a case
  // can name them.
  const groups = text.split('|').map((part, at) => {
    const marked = part.split(' ').filter(Boolean)
    // Finds the keys that carry a mark and strips every mark from them. `bare('')` takes all keys,
    // because each string includes the empty one.
    const bare = (mark: string) => marked.filter((key) => key.includes(mark)).map((key) => key.replace(/[~^*]/g, ''))
    const pinned = bare('^')
    const keys = bare('')
    return {
      id: String(at + 1),
      pinned,
      tabs: keys.filter((key) => !pinned.includes(key)),
      previewKey: bare('~')[0] ?? null,
      activeKey: bare('*')[0] ?? null,
    }
  })
  // `rest` is spread last, so it can override the active group or add closed keys.
  return { groups, activeGroupId: '1', closed: [], grid: null, ...rest }
}

/**
 * `closed`, `grid` and `cleared` are not printed, so a case that compares texts says nothing about
 * them. `>` marks the active group.
 */
function textOf({ groups, activeGroupId }: PaneTabState): string {
  const parts = groups.map(({ id, pinned, tabs, previewKey, activeKey }) => {
    // Pinned keys are printed first, whatever their place in the input: pinning `b` in `a ~b*`
    // reads `^b* a`.
    const keys = [...pinned.map((key) => `^${key}`), ...tabs.map((key) => (key === previewKey ? `~${key}` : key))]
    // At most one mark stands before a key here, so a single replacement uncovers the key for the
    // comparison.
    const shown = keys.map((key) => (key.replace(/[~^]/, '') === activeKey ? `${key}*` : key)).join(' ')
    return `${id === activeGroupId ? '>' : ''}${shown}`
  })
  return parts.join(' | ')
}

/**
 * An `open` action with defaults that `rest` may override. The id `new` only matters where the
 * action has to make a group.
 */
const open = (key: string, rest: object = {}): PaneTabAction => ({
  type: 'open',
  key,
  mode: 'permanent',
  newGroupId: 'new',
  ...rest,
})
const preview = { mode: 'preview' }

// The expected text also fixes the order of groups and which one is active. In "into a new group",
// `a` leaves group 1, whose `b` is shown instead, and the unknown id `9` becomes a third group at
// the right end.
test.each<[name: string, before: string, action: PaneTabAction, after: string]>([
  ['opening the preview for good keeps its place', 'a ~b* c', open('b'), '>a b* c'],
  ['a preview takes the place of the one before', 'a ~b c*', open('d', preview), '>a ~d* c'],
  [
    'a link leaves a preview of another kind',
    'a ~b*',
    open('d', { ...preview, fromLink: { fileKeys: [] } }),
    '>a b ~d*',
  ],
  ['beside', 'a* | b*', open('c', { target: 'beside' }), 'a* | >c* | b*'],
  ['a pinned tab that is split out is an ordinary one', '^a b*', open('a', { target: 'beside' }), 'b* | >a*'],
  ['what is open elsewhere is shown there', 'a* | b c*', open('b'), 'a* | >b* c'],
  ['several', 'a*', { type: 'openMany', keys: ['b', 'a', 'c'] }, '>a b c*'],
  [
    'a replacement is pinned where the old tab was',
    '^a ^b* c',
    { type: 'replace', fromKey: 'b', toKey: 'd' },
    '>^a ^d* c',
  ],
  ['a quiet replacement', 'a* b', { type: 'replace', fromKey: 'b', toKey: 'd', activate: false }, '>a* d'],
  ['replaced by a tab of the same group', 'a* ~b c', { type: 'replace', fromKey: 'a', toKey: 'c' }, '>c* ~b'],
  ['replaced by a tab of another group', 'a* | b* c', { type: 'replace', fromKey: 'a', toKey: 'c' }, '>b c*'],
  ['closing shows the tab that comes next', 'a b* c', { type: 'close', key: 'b' }, '>a c*'],
  ['an emptied group goes', 'a* | b*', { type: 'close', key: 'a' }, '>b*'],
  [
    'others stay when they are pinned',
    '^a b c* d',
    { type: 'closeMany', groupId: '1', scope: 'others', anchorKey: 'd' },
    '>^a d*',
  ],
  ['to the right', '^a b c* d', { type: 'closeMany', groupId: '1', scope: 'right', anchorKey: 'b' }, '>^a b*'],
  ['all of a group', '^a b* | c*', { type: 'closeMany', groupId: '1', scope: 'group' }, '>c*'],
  ['beyond the end', 'a* b c', { type: 'move', key: 'a', groupId: '1', index: 9 }, '>b c a*'],
  ['before the start', 'a* b ~c', { type: 'move', key: 'c', groupId: '1', index: -1 }, '>c* a b'],
  ['into another group', 'a* | b* ~c', { type: 'move', key: 'a', groupId: '2', index: 1 }, '>b a* ~c'],
  ['into a new group', 'a* b | c*', { type: 'move', key: 'a', groupId: '9', index: 0 }, 'b* | c* | >a*'],
  ['pinned by a drop', '^a b* c', { type: 'move', key: 'c', groupId: '1', index: 0, pinned: true }, '>^c* ^a b'],
  [
    'a tab never steps among pinned ones',
    '^a b* c',
    { type: 'moveWithin', groupId: '1', key: 'b', direction: 'left' },
    '>^a b* c',
  ],
  ['one step', '^a b* c', { type: 'moveWithin', groupId: '1', key: 'b', direction: 'right' }, '>^a c b*'],
  ['pinning ends a preview', 'a ~b*', { type: 'pin', key: 'b' }, '>^b* a'],
  ['the last tab is followed by the first', '^a b c*', { type: 'cycle', direction: 'next' }, '>^a* b c'],
  ['pruning shows the first that is left', '^a b c* | d*', { type: 'prune', validKeys: new Set(['a', 'b']) }, '>^a* b'],
  ['pruning leaves one group', 'a* | b*', { type: 'prune', validKeys: new Set() }, '>'],
])('%s', (_name, before, action, after) => {
  expect(textOf(reducePaneTabs(stateOf(before), action))).toBe(after)
})

// Actions that ask for what is already so, or that name a key that is not open. Index 5 belongs
// here as well: it is clamped to 1, where `b` stands already.
test.each<[string, PaneTabAction]>([
  ['a ~b*', open('b', preview)],
  ['a*', open('a', { target: 'beside' })],
  ['a*', { type: 'replace', fromKey: 'a', toKey: 'a' }],
  ['a*', { type: 'replace', fromKey: 'x', toKey: 'a' }],
  ['a b*', { type: 'move', key: 'b', groupId: '1', index: 5 }],
  ['a b*', { type: 'prune', validKeys: new Set(['a', 'b']) }],
  ['a b*', { type: 'setGrid', grid: null }],
  ['a b*', { type: 'activate', key: 'b' }],
])('%s stays the same object after %j', (before, action) => {
  const state = stateOf(before)
  // `toBe` compares identity, so an equal copy would fail.
  expect(reducePaneTabs(state, action)).toBe(state)
})

// Closing the group records `c, b, a`, and pruning drops `b`. Reopening takes the last entry
// first, so `a` comes back and then `c`; the third call finds nothing and changes nothing.
test('closed tabs come back in their order, unless what they showed is gone', () => {
  const closed = reducePaneTabs(stateOf('a b* c'), { type: 'closeMany', groupId: '1', scope: 'group' })
  expect(closed).toMatchObject({ groups: [{ id: '1', tabs: [] }], cleared: true })
  const pruned = reducePaneTabs(closed, { type: 'prune', validKeys: new Set(['a', 'c']) })
  // The emptied group had no key to lose, so pruning replaces only `closed` and hands on the same
  // `groups` array.
  expect(pruned.groups).toBe(closed.groups)
  const reopened = [1, 2, 3].reduce((state) => reducePaneTabs(state, { type: 'reopenClosed' }), pruned)
  expect(textOf(reopened)).toBe('>a c*')
})

// `a` is pinned and so cannot be the preview, and `x` is no tab of the group. One entry that is
// not a string empties its whole list, and without an id there is no group.
test('a stored group keeps only what fits together', () => {
  const stored = { id: 'g', pinned: ['a'], tabs: ['b'], previewKey: 'a', activeKey: 'x' }
  expect(readStoredPaneGroup(stored)).toEqual({ ...stored, previewKey: null, activeKey: null })
  expect(readStoredPaneGroup({ id: 'g', tabs: ['a', 1] })).toMatchObject({ pinned: [], tabs: [] })
  expect(readStoredPaneGroup({ pinned: [] })).toBeUndefined()
})
