/*
 * Checks what archiving and deleting do to sessions, tasks and links as seen through the lists of
 * the database. A session counts as open only while its own flag and its task's status both allow
 * it, and the two are changed independently of each other.
 */
import { expect, test } from 'vitest'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { openTestDatabase } from './testing/test-database.ts'

const at = '2026-01-01T00:00:00.000Z'
const addSession = (db: AppDatabase, id: string, taskId: string | null = null) =>
  db.saveSessionMetadata({ id, adapterId: 'a', taskId, createdAt: at, lastActiveAt: at })

test('sessions are open while neither they nor their task are archived', () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('one', 'two')
  for (const id of ['a', 'b']) addSession(db, id, 'one')
  addSession(db, 'loose')
  const open = () => db.listOpenSessionMetadata().map(({ id }) => id)
  // The steps build on each other, so their order matters. For example, `a` is unarchived while
  // its task still is archived, and it shows up again only when `one` goes on hold.
  const steps: [step: () => unknown, expected: string[]][] = [
    [() => {}, ['a', 'b', 'loose']],
    [() => db.setSessionArchived('a', true), ['b', 'loose']],
    [() => db.archiveTask('one'), ['loose']],
    [() => addSession(db, 'late', 'one'), ['loose']],
    [() => db.setSessionArchived('a', false), ['loose']],
    [() => db.updateSessionMetadata('b', { taskId: 'two' }), ['b', 'loose']],
    [() => db.setTaskStatus('one', 'on-hold'), ['a', 'b', 'late', 'loose']],
    [() => db.setTaskStatus('two', 'archived'), ['a', 'late', 'loose']],
  ]
  for (const [step, expected] of steps) {
    step()
    expect(open()).toEqual(expected)
  }
  db.setSessionArchived('loose', true)
  db.setSessionArchived('a', true)
  // `b` is absent although its task `two` is archived: this list goes by the session's own flag.
  expect(db.listArchivedSessionMetadata().map(({ id }) => id)).toEqual(['a', 'loose'])
  // `loose` limits the list to sessions without a task, which drops `a`.
  expect(db.listArchivedSessionMetadata({ loose: true }).map(({ id }) => id)).toEqual(['loose'])
})

test('the archive is counted and listed for itself, and open tasks are read without it', () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  const ids = ['a', 'b', 'c', 'd', 'e']
  stored.addTasks('open', ...ids)
  for (const id of ids) db.archiveTask(id)
  // Sorted because the five tasks may share a creation time, and their order is not the point
  // here.
  expect(
    db
      .listArchivedTaskNames('created')
      .map(({ id }) => id)
      .toSorted(),
  ).toEqual(ids)
  expect(db.countArchivedTasks()).toBe(5)
  expect(db.listOpenTaskSummaries().map(({ id }) => id)).toEqual(['open'])
  // Six is the open task plus the five archived ones, so this list does include the archive.
  expect(db.listCurrentTaskSummaries()).toHaveLength(6)
})

test('a deleted task takes along the items that no other task holds', () => {
  using stored = openTestDatabase()
  const { database: db } = stored
  stored.addTasks('one', 'two')
  const url = (number: number) => `https://github.com/acme/app/pull/${number}`
  db.attachTaskLink('one', { url: url(1), kind: 'pr', provider: 'github', identifier: '1' })
  for (const id of ['one', 'two'])
    db.attachTaskLink(id, { url: url(2), kind: 'pr', provider: 'github', identifier: '2' })
  db.deleteTask('one')
  // The first link was held by `one` alone and goes with it; the second stays until `two` is
  // deleted as well.
  expect(db.listLinks().map((link) => link.url)).toEqual([url(2)])
  db.deleteTask('two')
  expect(db.listLinks()).toEqual([])
})
