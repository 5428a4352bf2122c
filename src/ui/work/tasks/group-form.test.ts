/*
 * Pins down the rules of the group form and of dragging groups: which names are refused, what a
 * save sends, and next to which group a moved one lands.
 */
import { expect, test } from 'vitest'
import { createDraftKey, groupPatch, nameRefusal } from './group-form.ts'
import { groupReorderAnchor } from '#ui/tasks/dialogs/groups/group-order.ts'

const groups = [
  { id: 'a', name: 'Release' },
  { id: 'b', name: 'Later' },
]

// Names are compared trimmed and without regard to case. `RELEASE` passes for group `a` because
// its own id is skipped, while `Later` belongs to `b`.
test.each([
  { text: '   ', edited: undefined, refusal: 'empty' },
  { text: ' release ', edited: undefined, refusal: 'taken' },
  { text: ' Release ', edited: groups[0], refusal: undefined },
  { text: 'RELEASE', edited: groups[0], refusal: undefined },
  { text: 'Later', edited: groups[0], refusal: 'taken' },
])('the name "$text" is refused as $refusal', ({ text, edited, refusal }) => {
  expect(nameRefusal(text, groups, edited)).toBe(refusal)
})

test('a group is changed only by what differs, and the same tasks find their draft in any order', () => {
  const group = { name: 'Release', color: 'blue' }
  expect(groupPatch(group, 'Release', 'blue')).toBeUndefined()
  expect(groupPatch(group, 'Release', null)).toEqual({ color: null })
  expect(createDraftKey(['b', 'a'])).toBe(createDraftKey(['a', 'b']))
})

// Moving up anchors before the group at the target, moving down after it. An unchanged place, an
// index past the end or an unknown id gives no anchor.
test.each([
  { moved: 'z', to: 0, anchor: { before: 'x' } },
  { moved: 'x', to: 2, anchor: { after: 'z' } },
  { moved: 'x', to: 3, anchor: undefined },
  { moved: 'y', to: 1, anchor: undefined },
  { moved: 'gone', to: 1, anchor: undefined },
])('$moved dragged to $to goes to $anchor', ({ moved, to, anchor }) => {
  expect(groupReorderAnchor(['x', 'y', 'z'], moved, to)).toEqual(anchor)
})
