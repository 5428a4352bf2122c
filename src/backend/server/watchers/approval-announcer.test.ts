/*
 * Drives the announcer through real backend events while the test changes a map that stands for
 * the approvals now awaited. It covers the silent start, a failing announcement, repeated ids and
 * the end of the subscription.
 */
import { expect, test, vi } from 'vitest'
import { openTestBackend } from '../testing/test-backend.ts'
import { announceApprovalIndicators } from './approval-announcer.ts'

test('a session is announced again only when what it waits for is another', () => {
  const { root, lines } = openTestBackend()
  const awaited = new Map([['s1', 'a1']])
  const announce = vi.fn<(...args: unknown[]) => void>()
  const stop = announceApprovalIndicators(
    root.events,
    { awaitingSessions: () => awaited, awaitingApprovalOf: (id) => awaited.get(id) },
    announce,
    root.logger,
  )
  const change = (...ids: string[]) =>
    root.events.emit('approvals-changed', {
      changes: ids.map((requesterSessionId) => ({ requesterSessionId, approvalId: 'a', status: 'pending' as const })),
    })
  // s1 still waits for a1, as it did at the start, and s2 waits for nothing before and after, so
  // neither differs.
  change('s1', 's2')
  expect(announce).not.toHaveBeenCalled()
  awaited.delete('s1')
  awaited.set('s2', 'a2')
  // Only the first call throws, which is the one for s1; s2 must still be announced after it.
  announce.mockImplementationOnce(() => {
    throw new Error('no such session')
  })
  // s1 comes three times in one event but is handled once, so there is one call and one warning
  // for it.
  change('s1', 's1', 's2', 's1')
  expect(announce.mock.calls).toEqual([['s1'], ['s2']])
  expect(lines).toMatchObject([{ message: 'approval indicator not announced', fields: { sessionId: 's1' } }])
  stop()
  // Clearing the map would be news for s2, which waited for a2, so the unchanged count shows that
  // the listener is gone.
  awaited.clear()
  change('s2')
  expect(announce).toHaveBeenCalledTimes(2)
})
