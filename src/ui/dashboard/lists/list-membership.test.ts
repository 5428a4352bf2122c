import { expect, test } from 'vitest'
import type { DashboardTaskRow } from '../model/task-rows.ts'
import { quietTaskIds } from './list-membership.ts'

test('a clean-up leaves out tasks that somebody works on, also in the cells of a group', () => {
  const row = (id: string, bucket: string) => ({ id, bucket }) as DashboardTaskRow
  const sections = [
    { key: 'alone', items: [row('quiet', 'recent'), row('asks', 'needs-attention')] },
    { key: 'group', items: [], outer: { members: [row('runs', 'running'), row('done', 'recent')] } },
  ]
  expect(quietTaskIds(sections, ['quiet', 'asks', 'runs', 'done'])).toEqual(['quiet', 'done'])
})
