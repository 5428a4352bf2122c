import { expect, test } from 'vitest'
import { toAsanaTaskIssue } from './task-record.ts'

const task = { gid: '1', name: 'Ship', created_at: '2026-01-01T00:00:00Z', completed: true }
const memberships = [
  { project: { gid: 'a', name: 'A' } },
  { project: { gid: 'b', name: 'B' }, section: { gid: 's', name: 'Review' } },
]

test.each([
  { projectId: 'b', project: 'B', state: 'Review' },
  { projectId: 'unknown', project: 'A', state: 'Completed' },
])('a finished task in the project $projectId is done as $state', ({ projectId, project, state }) => {
  expect(toAsanaTaskIssue({ ...task, memberships }, projectId)).toMatchObject({
    project: { name: project },
    state: { name: state, category: 'DONE' },
    projectMemberships: [
      { id: 'a', section: null },
      { id: 'b', section: { id: 's' } },
    ],
  })
})
