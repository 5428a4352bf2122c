/*
 * Checks what the dashboard shows: views with their task orders, starter views, groups, task
 * stages and review items. Each test works on a fresh database and creates its tasks first, since
 * orders, stages and review items belong to tasks. Many assertions repeat a call, to show that the
 * second one changes nothing and says so.
 */
import { expect, test } from 'vitest'
import { openTestDatabase } from './testing/test-database.ts'

test('a view starts where it was put, with the order of the view that it copies', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('a', 'b', 'c')
  const add = (name: string, rest = {}) => database.createDashboardView({ type: 'tasks', name, state: {}, ...rest })
  const names = () => database.listDashboardViews().map(({ name }) => name)
  const first = add('first')
  const last = add('last')
  // The answer maps task ids to keys, so the visible order has to be recovered by comparing the
  // keys as strings.
  const order = () =>
    Object.entries(database.getViewTaskOrder(first.id))
      .sort(([, a], [, b]) => (a < b ? -1 : 1))
      .map(([id]) => id)

  // Nothing has a place in this view yet, so a plain move changes nothing.
  expect(database.moveTaskInViewOrder(first.id, 'a', { after: 'b' })).toEqual({})
  // The adopted order is a, b, c, since `gone` is no task. Moving a behind c then gives b, c, a.
  // All three keys are new, so all three are in the answer.
  const adopted = database.adoptViewOrderAndMove(first.id, 'a', { after: 'c' }, ['a', 'b', 'c', 'gone'])
  expect([order(), Object.keys(adopted).sort()]).toEqual([
    ['b', 'c', 'a'],
    ['a', 'b', 'c'],
  ])
  // Only the moved task gets another key. The same move once more finds it in place and answers an
  // empty object.
  expect(Object.keys(database.moveTasksInViewOrder(first.id, ['a'], { before: 'b' }))).toEqual(['a'])
  expect([order(), database.moveTaskInViewOrder(first.id, 'a', { before: 'b' })]).toEqual([['a', 'b', 'c'], {}])

  const copy = add('copy', { duplicateOf: first.id, afterId: first.id })
  expect(names()).toEqual(['first', 'copy', 'last'])
  // Each view is compared with the keys of the other one, which shows that the copy has identical
  // keys and not just the same sequence.
  expect(database.listViewTaskOrders()).toEqual({
    [first.id]: database.getViewTaskOrder(copy.id),
    [copy.id]: database.getViewTaskOrder(first.id),
  })
  // The named views go to the front in the order given, `gone` is skipped, and the view that was
  // not named follows.
  expect(database.reorderDashboardViews([last.id, 'gone', copy.id]).map(({ name }) => name)).toEqual([
    'last',
    'copy',
    'first',
  ])
  // The name is not in the patch and stays as it was.
  expect(database.updateDashboardView(copy.id, { state: { q: 1 }, icon: 'star' })).toEqual({
    ...copy,
    state: { q: 1 },
    icon: 'star',
  })
  expect(database.updateDashboardView('gone', { name: 'x' })).toBeUndefined()
  expect([database.deleteDashboardView(copy.id), database.deleteDashboardView(copy.id)]).toEqual([true, false])
  // The copy's task order went with the copy, while the order it was copied from remains.
  expect(Object.keys(database.listViewTaskOrders())).toEqual([first.id])
})

test('starter views are made once', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const seeds = { todo: { name: 'To do', state: {} }, tasks: { name: 'Tasks', state: { a: 1 } } }
  const { views, changed } = database.ensureDashboardViews(seeds)
  expect([changed, views]).toMatchObject([
    true,
    [
      { type: 'todo', name: 'To do' },
      { type: 'tasks', state: { a: 1 }, icon: null },
    ],
  ])
  database.deleteDashboardView(views[0]!.id)
  // The deleted starter stays away because its seed remains claimed. With no seed left to claim,
  // `changed` is false.
  expect(database.ensureDashboardViews(seeds)).toEqual({ views: [views[1]], changed: false })
})

test('groups keep their order, and their tasks outlive them', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('a', 'b')
  const one = database.createTaskGroup({ name: 'one', color: 'red', taskIds: ['a', 'b'] })
  const two = database.createTaskGroup({ name: 'two' })
  expect(one).toEqual({ id: one.id, name: 'one', color: 'red', archived: false })
  // The first call moves `two` before `one`. The second finds it there already and answers false.
  expect([
    database.reorderTaskGroup(two.id, { before: one.id }),
    database.reorderTaskGroup(two.id, { before: one.id }),
  ]).toEqual([true, false])
  expect(database.updateTaskGroup(one.id, { archived: true })).toEqual({ ...one, archived: true })
  expect(database.listTaskGroups().map(({ name }) => name)).toEqual(['two', 'one'])

  database.setTaskGroup(['b'], null)
  // Task b left the group by the null above, while a is still in it. Deleting the group below
  // clears a's `groupId` and leaves the task itself.
  expect(database.listTaskSummaries().map(({ groupId }) => groupId)).toEqual([one.id, null])
  expect(database.deleteTaskGroup(one.id)).toBe(true)
  expect(database.getTask('a')).toMatchObject({ groupId: null })
  const project = database.createProject('p', [])
  database.updateTask('a', { projectId: project.id })
  database.deleteProject(project.id)
  expect(database.getTask('a')).toMatchObject({ projectId: null })
})

test('a stage that somebody set stands beside the one that was observed', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('a', 'b')
  // `evidenceStage` is the stage that the setter assumed the work had reached. It serves as the
  // task's stage only while nothing has been observed.
  const set = { stage: 'done', source: 'user', sessionId: null, evidenceStage: 'development' } as const
  expect(database.getTaskStage('a')).toBeUndefined()
  expect(database.setExplicitTaskStage('a', set)).toBe(true)
  // No report has come in, so the stage is `development` from the evidence, marked as not
  // observed. The stage that the user set stands apart in `explicit`.
  expect(database.getTaskStage('a')).toMatchObject({ stage: 'development', observed: false, explicit: set })

  const report = [
    { taskId: 'a', stage: 'review' },
    { taskId: 'gone', stage: 'review' },
  ] as const
  // The answer holds only the tasks whose stage changed. `gone` is no task and is left out, and
  // the same report again changes nothing.
  expect(database.reportTaskStages([...report])).toMatchObject([
    { taskId: 'a', stage: 'review', observed: true, explicit: set },
  ])
  expect(database.reportTaskStages([...report])).toEqual([])
  database.setExplicitTaskStage('a', set)
  // Setting the stage again with `development` as evidence does not overwrite `review`, which was
  // observed.
  expect(database.getTaskStage('a')).toMatchObject({ stage: 'review', observed: true })

  expect([database.setExplicitTaskStage('a', null), database.setExplicitTaskStage('a', null)]).toEqual([true, false])
  // The explicit stage is already cleared, so this report takes away the last thing known about
  // the task. The change is still announced, with nulls, but the list below has no entry for it.
  expect(database.reportTaskStages([{ taskId: 'a', stage: null }])).toEqual([
    { taskId: 'a', stage: null, observed: false, explicit: null },
  ])
  expect(database.listTaskStages()).toEqual([])
})

test('a reply that a prompt did not deliver is taken back alone', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  const item = {
    id: 'i',
    task_id: 't',
    kind: 'comment',
    home_key: 'h',
    worktree_id: 'w',
    root: null,
    path: 'a.ts',
    side: 'additions',
    start_line: 1,
    end_line: 2,
    quoted: '["x"]',
    excerpt: null,
    base_revision: null,
    scope_commit: null,
    note_id: null,
    note_version: null,
    body: 'b',
    origin_session_id: null,
    delivery_state: 'unsent',
    delivery_session_id: null,
    resolved_at: null,
    resolved_by_session_id: null,
    replies_seen_at: null,
    created_at: 1,
    updated_at: 1,
  }
  // The id is taken after the first call, so the second inserts nothing and answers false.
  expect([database.insertReviewItem(item), database.insertReviewItem(item)]).toEqual([true, false])
  const reply = { item_id: 'i', author: 'agent', session_id: 's', body: 'done', created_at: 2 }
  // The two replies differ in their prompt, `p` and `q`, so taking back `p` can be seen to spare
  // the other.
  database.insertReviewItemReply({ ...reply, id: '1', prompt_id: 'p' })
  database.insertReviewItemReply({ ...reply, id: '2', prompt_id: 'q' })
  database.insertReviewItemSend({ item_id: 'i', session_id: 's', prompt_id: 'p', sent_at: 1 })
  database.updateReviewItemFields('i', { delivery_state: 'attached', delivery_session_id: 's' })
  expect(database.listAttachedReviewItemRows()).toEqual([
    { ...item, delivery_state: 'attached', delivery_session_id: 's' },
  ])

  expect(database.listReviewItemIdsForPrompt('p')).toEqual(['i'])
  // The answer names the items that lost a reply, not the replies. The record of the send is
  // separate and is deleted by its own call below.
  expect(database.deleteReviewItemRepliesForPrompt('s', 'p')).toEqual(['i'])
  database.deleteReviewItemSend('i', 'p')
  expect(database.listReviewItemReplies(['i'])).toEqual([{ ...reply, id: '2', prompt_id: 'q' }])
  expect(database.listReviewItemSends(['i', 'gone'])).toEqual([])
  expect([database.getReviewItemRows(['i']).length, database.listReviewItemRows('t').length]).toEqual([1, 1])
  database.deleteReviewItems(['i'])
  // Deleting the item takes its remaining reply along. Empty tables are left out of the count, so
  // only the task is listed.
  expect(fixture.countRows()).toEqual({ tasks: 1 })
})
