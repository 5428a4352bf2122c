/*
 * Tests the text search over tasks and the filtering of sessions by their tasks, with a test
 * database opened for each case.
 */
import { expect, test } from 'vitest'
import { buildTaskQueryContext } from '#common/task-query/context.ts'
import { readTaskQuery } from '#common/task-query/read-query.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createTaskContextStore } from '../service/task-context-store.ts'
import { taskFacetMatcher } from './facet-matcher.ts'
import { matchTaskText } from './text-match.ts'

test('a text is found in the sources that its query names, and only there', async () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('b-login', 'a-login', 'other')
  // The word is put in the notes of 'other' and not in its name, so the first query, which looks
  // at names and files, must leave that task out.
  createTaskContextStore(db).seedPromptItem('other', 'La página LOGIN is slow')
  db.attachTaskLink('a-login', { url: 'https://github.com/acme/app/pull/1', kind: 'pr' })
  db.addTaskFile({ taskId: 'other', kind: 'image', title: 'Sketch', filename: 'sketch.png' })
  const ask = (query: string, ...sources: string[]) => ({ query, sources })
  // The second query shows that accents, case and word order don't matter. The quoted one fails
  // because the note has both words but not next to each other in that order. The blank one still
  // takes its place in the answers, as an empty list.
  const queries = [
    ask('login', 'name', 'files'),
    ask('slow pagina login', 'links', 'notes'),
    ask('"slow login"', 'notes'),
    ask('sketch', 'notes', 'files'),
    ask('acme', 'name', 'links'),
    ask(' ', 'name'),
  ]
  expect((await matchTaskText({ queries }, db)).answers).toEqual([
    [
      { taskId: 'a-login', sources: ['name'] },
      { taskId: 'b-login', sources: ['name'] },
    ],
    [{ taskId: 'other', sources: ['notes'] }],
    [],
    [{ taskId: 'other', sources: ['files'] }],
    [{ taskId: 'a-login', sources: ['links'] }],
    [],
  ])
})

// Null stands for a session without a task. In the last case `-agent:pi` rejects every row,
// because all of them come from 'pi'.
test.each([
  ['task:fix', ['fix-login']],
  ['no:task', [null]],
  ['group:"urgent" is:needs-you', ['docs']],
  ['no:repo -agent:pi', []],
])('sessions are filtered by their tasks: %s', (text, expected) => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('fix-login', 'docs')
  db.createTaskGroup({ name: 'Urgent', taskIds: ['docs'] })
  const matcher = taskFacetMatcher(db, readTaskQuery(text, buildTaskQueryContext('sessions', { adapterIds: ['pi'] })))
  // The rows differ in nothing but the task id, so a difference in the result can come only from
  // the facts of the task.
  expect(
    ['fix-login', 'docs', null].filter((taskId) =>
      matcher.matches({ activity: [], adapterId: 'pi', needsYou: true }, taskId),
    ),
  ).toEqual(expected)
})
