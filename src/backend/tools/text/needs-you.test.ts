/*
 * Checks the count, the order and the cut of the summary in one go. Ten unseen sessions and one
 * destructive approval count, which makes eleven, one more than the rows shown.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { needsYouItems, needsYouSummary } from './needs-you.ts'

const recordOf = (members: object) =>
  ({ id: 's', state: 'idle', archived: false, lastActiveAt: '', ...members }) as SessionRecord

test('the summary lists the ten most pressing, and neither the caller nor what is archived', () => {
  const records = [
    ...Array.from({ length: 10 }, (_, index) => recordOf({ id: `u${index}`, unseen: true })),
    recordOf({ id: 'risky', taskId: 't', awaitingApproval: 'destructive' }),
    recordOf({ id: 'me', state: 'waiting' }),
    recordOf({ id: 'old', state: 'waiting', archived: true }),
    recordOf({ id: 'calm' }),
  ]
  // The block puts one line before the body, so the count is at index 1, the ten rows at 2 to 11,
  // and the rest at 12.
  const lines = needsYouSummary(needsYouItems(records, 'me')).split('\n')
  expect([lines[1], lines[2], lines[12]]).toEqual([
    '11 sessions need the user:',
    '- approval, destructive: session:risky on task:t',
    '- and 1 more',
  ])
})
