/*
 * Checks the summary for two tasks with sessions and one without any, among sessions that belong
 * elsewhere.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { summarizeTaskSessions } from './session-summary.ts'

const session = (id: string, taskId: string | undefined, more: Partial<SessionRecord>) =>
  ({ id, taskId, state: 'idle', lastActiveAt: '2026-03-01T10:00:00Z', ...more }) as SessionRecord

test('several tasks are marked and stopped by their sessions', () => {
  const sessions = [
    session('a1', 'a', { unseen: true }),
    session('a2', 'a', { state: 'running' }),
    session('b1', 'b', { lastActiveAt: '2026-03-01T11:00:00Z' }),
    session('b2', 'b', { state: 'waiting', stopping: true }),
    session('other', 'c', { unseen: true }),
    session('loose', undefined, { unseen: true, state: 'running' }),
  ]
  // `b1` gets the mark because it was active an hour after `b2`; task `a` needs none, as `a1` is
  // unread. `b2` is already stopping, so only `a2` is left to stop.
  expect(summarizeTaskSessions(['b', 'a', 'empty'], sessions)).toEqual({
    unreadIds: ['a1'],
    unreadTasks: 1,
    unreadTargetIds: ['b1'],
    stoppableIds: ['a2'],
    stoppableTasks: 1,
  })
})
