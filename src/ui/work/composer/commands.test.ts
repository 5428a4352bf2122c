/*
 * Checks two pure functions behind the slash list without rendering: whether to ask an agent for
 * commands, and where the list stands.
 */
import { expect, test } from 'vitest'
import { decideProbe, type ProbeFacts } from './repo-commands.ts'
import { placeSlashPopup } from './slash-popup-placement.ts'

/**
 * Shared by `wanted` and `consumed`, because `decideProbe` compares demands by identity; an equal
 * copy would count as new.
 */
const demand = { key: 'a', at: 0 }
const facts: ProbeFacts = { known: null, wanted: demand, consumed: undefined, probing: false, revalidate: false }
test.each<{ name: string; given: Partial<ProbeFacts>; isDue: boolean; pending: boolean }>([
  { name: 'unknown commands are asked for', given: {}, isDue: true, pending: true },
  { name: 'each demand asks once', given: { consumed: demand }, isDue: false, pending: false },
  { name: 'nobody is asked before the first read has ended', given: { known: undefined }, isDue: false, pending: true },
  { name: 'known commands are enough', given: { known: [] }, isDue: false, pending: false },
  { name: 'unless they may have changed', given: { known: [], revalidate: true }, isDue: true, pending: false },
])('$name', ({ given, isDue, pending }) => {
  expect(decideProbe({ ...facts, ...given })).toEqual({ isDue, pending })
})

test.each([
  {
    name: 'above a composer at the foot',
    top: 700,
    expected: { top: 696, maxHeight: 256, transform: 'translateY(-100%)' },
  },
  { name: 'below one at the top', top: 60, expected: { top: 164, maxHeight: 256 } },
])('the list of commands stands $name', ({ top, expected }) => {
  // In the 820 high viewport, top 700 leaves 688 above, so the list goes there. Top 60 leaves 48
  // above, under the least 120, and 648 below, so it starts at 160 + 4.
  const anchor = { top, bottom: top + 100, left: 10, width: 300 }
  expect(placeSlashPopup(anchor, 820, 256)).toMatchObject(expected)
})
