/*
 * Exercises the link stores for tasks and sessions, and the adoption store, against a database
 * that each test opens for itself. A test first adds the tasks or sessions it names, since an
 * insert looks up both ends, and then builds its links with `link`. Refusals are matched by their
 * `code`. Results are read back through the stores or the database's own queries.
 */
import { expect, test } from 'vitest'
import type { NewRelationship, RelationshipErrorCode } from './relationships.ts'
import { openTestDatabase } from './testing/test-database.ts'

/**
 * The defaults describe a sub-task link without a creator, where `fromId` is the parent. `more` is
 * spread last, so it can override any of them.
 */
const link = (fromId: string, toId: string, kind: string | null = 'subtask', more = {}): NewRelationship => ({
  fromId,
  toId,
  kind,
  reason: null,
  creatorId: null,
  addedBy: 'user',
  sessionId: null,
  ...more,
})

// Each row is tried against the chain a → b → c, with x unlinked, and is built to break one rule.
// For example, c → a reaches the cycle check because c and a share no direct link and a has no
// parent yet.
test.each<{ name: string; refused: NewRelationship; code: RelationshipErrorCode; message?: string }>([
  {
    name: 'a task and itself',
    refused: link('a', 'a'),
    code: 'self-link',
    message: 'A task cannot be linked to itself.',
  },
  { name: 'no kind and no creator', refused: link('a', 'x', null), code: 'creation-row' },
  {
    name: 'the second end as creator of a link without kind',
    refused: link('a', 'x', null, { creatorId: 'x' }),
    code: 'creation-row',
  },
  {
    name: 'an unknown kind',
    refused: link('a', 'x', 'twin'),
    code: 'unknown-kind',
    message: 'Unknown relationship kind "twin".',
  },
  { name: 'a stranger as creator', refused: link('a', 'x', 'related', { creatorId: 'b' }), code: 'creation-row' },
  {
    name: 'a task that does not exist',
    refused: link('a', 'gone'),
    code: 'not-found',
    message: 'No task with id gone.',
  },
  { name: 'two tasks that are linked the other way round', refused: link('b', 'a', 'related'), code: 'duplicate-pair' },
  { name: 'a second parent', refused: link('x', 'b'), code: 'second-parent' },
  { name: 'an ancestor as sub-task', refused: link('c', 'a'), code: 'cycle' },
])('refused: $name', ({ refused, code, message }) => {
  using fixture = openTestDatabase()
  const { taskRelationships } = fixture.database
  fixture.addTasks('a', 'b', 'c', 'x')
  taskRelationships.insert(link('a', 'b'))
  taskRelationships.insert(link('b', 'c'))
  expect(() => taskRelationships.insert(refused)).toThrow(
    expect.objectContaining({ code, ...(message && { message }) }),
  )
  // Only the two links of the setup remain, so a refused insert stores nothing.
  expect(fixture.countRows().task_relationships).toBe(2)
})

test('the chain of parents ends at its cap, the search for a cycle does not', () => {
  using fixture = openTestDatabase()
  const { taskRelationships } = fixture.database
  // The chain t0 → t1 → … → t40 has 40 links, more than the default cap of 32.
  const tasks = Array.from({ length: 41 }, (_, depth) => `t${depth}`)
  fixture.addTasks(...tasks)
  const links = tasks.slice(1).map((id, depth) => taskRelationships.insert(link(tasks[depth]!, id)))

  // t33 has 33 ancestors, t32 down to t0. The walk stops at depth 32, which is t1, and so reports
  // that it reached the cap.
  const chain = taskRelationships.parentChain('t33', 'subtask')
  expect([chain.ancestors[0], chain.ancestors.length, chain.reachedCap]).toEqual(['t32', 32, true])
  expect(taskRelationships.parentChain('t3', 'subtask')).toEqual({ ancestors: ['t2', 't1', 't0'], reachedCap: false })
  // `links[1]` joins t1 to t2. With it ignored, the walk from t3 ends at t2.
  expect(taskRelationships.parentChain('t3', 'subtask', 32, links[1]!.id).ancestors).toEqual(['t2'])
  // t0 lies 40 steps above t40, so a search that stopped at the cap would miss this cycle.
  expect(() => taskRelationships.insert(link('t40', 't0'))).toThrow(expect.objectContaining({ code: 'cycle' }))
})

test('a merged task brings its links, without one to itself, a second parent or a cycle', () => {
  using fixture = openTestDatabase()
  const { taskRelationships } = fixture.database
  fixture.addTasks('old', 'new', 'parent', 'other-parent', 'child', 'friend')
  taskRelationships.insert(link('old', 'new', 'related'))
  taskRelationships.insert(link('parent', 'new'))
  taskRelationships.insert(link('other-parent', 'old'))
  taskRelationships.insert(link('old', 'child', 'subtask', { creatorId: 'old' }))
  taskRelationships.insert(link('friend', 'old', 'related'))
  taskRelationships.insert(link('friend', 'new', 'related'))

  expect(taskRelationships.repointEndpoint('new', 'new')).toBe(0)
  // Only old → child moves. The link between old and new is deleted, other-parent would be a
  // second parent of new, and friend is linked to new already.
  expect(taskRelationships.repointEndpoint('old', 'new')).toBe(1)
  const ends = (id: string) => taskRelationships.listFor(id).map(({ otherName }) => otherName)
  expect(ends('new').toSorted()).toEqual(['child', 'friend', 'parent'])
  // Links that a rule kept from moving stay with the old task.
  expect(ends('old').toSorted()).toEqual(['friend', 'other-parent'])
  expect(taskRelationships.listFor('child')[0]!.record.creatorId).toBe('new')
})

test('a session has one starter, which also tells the task it works for', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('task')
  fixture.addSessions('starter', 'child', 'fork', 'other')
  database.updateSessionMetadata('starter', { taskId: 'task' })
  const { sessionRelationships } = database
  sessionRelationships.insert(link('starter', 'child', 'reviewer', { creatorId: 'starter' }))
  // This link names no creator, so it doesn't count as a start, and the fork has no starter below.
  sessionRelationships.insert(link('starter', 'fork', 'fork'))
  sessionRelationships.insert(link('starter', 'other', null, { creatorId: 'starter' }))

  expect(database.getSessionStarter('child')).toEqual({ sessionId: 'starter', role: 'reviewer', taskName: 'task' })
  expect(database.getSessionStarter('fork')).toBeUndefined()
  expect(database.listOpenSessionStarters()).toEqual(
    new Map([
      ['child', { sessionId: 'starter', role: 'reviewer' }],
      ['other', { sessionId: 'starter', role: null }],
    ]),
  )
  // These two sessions aren't linked yet, so the refusal comes from the start that child already
  // has.
  expect(() => sessionRelationships.insert(link('other', 'child', 'handoff', { creatorId: 'other' }))).toThrow(
    expect.objectContaining({ code: 'second-start' }),
  )
})

test('who created a task is known from its link or from the chat it was created in', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('origin', 'linked', 'chatted', 'alone')
  const created = { creatorId: 'origin', sessionId: 's' }
  database.taskRelationships.insert(link('origin', 'linked', null, created))
  database.recordChatCreatedTask('chatted', 'chat')
  // The origin task is an end of the creation link too, but as its creator, so it gets null like
  // the task without any record.
  const creators = ['linked', 'chatted', 'alone', 'origin'].map((id) =>
    database.taskRelationships.creatingSessionOf(id),
  )
  expect(creators).toEqual(['s', 'chat', null, null])
  expect(database.tasksCreatedBySession('chat')).toEqual(['chatted'])
})

test('a task is adopted once by each task or session', () => {
  using fixture = openTestDatabase()
  const { familyAdoptions } = fixture.database
  fixture.addTasks('a', 'b')
  fixture.addSessions('s')
  const byTask = familyAdoptions.add({ kind: 'task', id: 'a' }, 'b', 's')
  const bySession = familyAdoptions.add({ kind: 'session', id: 's' }, 'b', 's')
  // Adopting again answers the first entry, even though the session passed here differs.
  expect(familyAdoptions.add({ kind: 'task', id: 'a' }, 'b', null)).toEqual(byTask)
  expect(familyAdoptions.forTask('a')).toEqual([{ id: byTask.id, taskId: 'b', adopterTaskId: 'a' }])
  expect(familyAdoptions.bySession('s')).toEqual([{ id: bySession.id, taskId: 'b', adopterTaskId: null }])
  // The elements are evaluated in order, so the lookup runs after the removal.
  expect([familyAdoptions.remove(byTask.id), familyAdoptions.between({ kind: 'task', id: 'a' }, 'b')]).toEqual([
    true,
    undefined,
  ])
})
