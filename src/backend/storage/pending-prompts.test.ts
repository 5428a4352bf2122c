/*
 * Writes held prompts to an in-memory database and reads them back, to pin what survives the way
 * through the columns. Each test opens a database of its own, so no rows carry over.
 */
import { expect, test } from 'vitest'
import type { PendingPromptRow } from '#common/session/pending-prompts.ts'
import { openAppDatabase } from './app-database.ts'

test('held prompts come back as they were, in queue order', () => {
  const database = openAppDatabase(':memory:')
  const plain: PendingPromptRow = { promptId: 'a', position: 1, text: 'later' }
  const full: PendingPromptRow = {
    promptId: 'b',
    position: 0,
    text: '',
    attachments: [{ name: 'n', mimeType: 'text/plain', path: '/n' }],
    quotaHold: { releaseAt: null, fromUsage: true },
    origin: { kind: 'orvane', reason: 'turn_retry' },
    limitResends: 0,
    limitContinue: true,
    limitResent: true,
    afterTurn: true,
    turnRetry: { attempt: 2 },
  }
  database.replaceSessionPendingPrompts('other', [plain])
  // The second round would fail or double the rows if the old ones were not deleted first. The
  // list goes in with positions 1, 0 and has to come back as 0, 1.
  for (let time = 0; time < 2; time += 1) database.replaceSessionPendingPrompts('s', [plain, full])
  expect(database.getSessionPendingPrompts('s')).toEqual([full, plain])
  // An empty list clears the session, and the row of 'other' stays although it has the same prompt
  // id 'a'.
  database.replaceSessionPendingPrompts('s', [])
  expect([database.getSessionPendingPrompts('s'), database.getSessionPendingPrompts('other')]).toEqual([[], [plain]])
})

test('an attachment of another shape is left out, and the prompt says so', () => {
  const database = openAppDatabase(':memory:')
  const attachments = [{ name: 'n' }] as unknown as PendingPromptRow['attachments']
  database.replaceSessionPendingPrompts('s', [{ promptId: 'a', position: 0, text: 't', attachments }])
  expect(database.getSessionPendingPrompts('s')).toEqual([
    { promptId: 'a', position: 0, text: 't', invalidAttachments: true },
  ])
})
