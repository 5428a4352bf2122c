/*
 * Checks how idle notes, wakes and a shrinking census change the idle count.
 */
import { expect, test } from 'vitest'
import { IdleTeammates } from './idle-teammates.ts'

const teammate = (taskId: string) => ({
  taskId,
  role: 'teammate' as const,
  agent: true,
  ambient: false,
  description: '',
})

// `settle` evicts by count, not by id: `a` has left, so the oldest waiting name, Ann, goes and Bo
// stays.
test('teammates count as idle only while none works, and go with the census', () => {
  const idle = new IdleTeammates()
  expect([idle.noteIdle('1', 'Ann'), idle.noteIdle('1', 'Ann'), idle.noteIdle('2', 'Bo')]).toEqual([true, false, true])
  idle.wake('3')
  expect(idle.size).toBe(0)
  idle.noteEnded('3')
  idle.settle([teammate('a'), teammate('b')], [teammate('b')])
  expect([idle.size, idle.wakeNamed('Ann'), idle.wakeNamed('Bo'), idle.size]).toEqual([1, false, true, 0])
})
