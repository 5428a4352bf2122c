/*
 * Runs `createAttemptSends` against a fixed list of stored attempts and a mocked `settle`. The
 * mock `type` counts how often a prompt would really be typed, and the calls of `settle` show
 * which outcome was noted.
 */
import { expect, test, vi } from 'vitest'
import type { TerminalSubmissionRecovery } from '#backend/agents/sessions/submissions/submission-recovery.ts'
import { createAttemptSends } from './attempt-sends.ts'

test('a prompt that a page asks for again is typed once, and one that was refused can be typed anew', async () => {
  const settle = vi.fn<TerminalSubmissionRecovery['settle']>()
  const stored = { a: 'sending', b: 'sending', 'of an earlier back end': 'uncertain' } as const
  const list = () => Object.entries(stored).map(([attemptId, outcome]) => ({ attemptId, text: '', outcome }))
  const sendAttempt = createAttemptSends({ list, settle })
  // Held open so that the second request for `a` comes while the first is still typing.
  const typing = Promise.withResolvers<void>()
  const type = vi.fn<() => Promise<void>>(() => typing.promise)
  const both = [sendAttempt('s', 'a', type), sendAttempt('s', 'a', type)]
  typing.resolve()
  // The third request for `a` comes after `typing` was resolved, and still must not type again.
  await Promise.all([...both, sendAttempt('s', 'a', type)])
  expect(type).toHaveBeenCalledOnce()

  type.mockRejectedValueOnce(new Error('Not running'))
  await expect(sendAttempt('s', 'b', type)).rejects.toThrow('Not running')
  await sendAttempt('s', 'b', type)
  // The session id is cut off. `a` was asked for three times but settled once; `b` was settled for
  // each of its two tries.
  expect(settle.mock.calls.map(([, ...fate]) => fate)).toEqual([
    ['a', 'delivered'],
    ['b', 'rejected'],
    ['b', 'delivered'],
  ])

  await expect(sendAttempt('s', 'of an earlier back end', type)).rejects.toThrow('Nobody knows')

  // What no page has stored is the chat's own affair.
  await Promise.all([sendAttempt('s', 'chat', type), sendAttempt('s', 'chat', type), sendAttempt('s', undefined, type)])
  // One for `a`, two for `b`, none for the uncertain attempt, and one for each of the three sends
  // above.
  expect(type).toHaveBeenCalledTimes(6)
})
