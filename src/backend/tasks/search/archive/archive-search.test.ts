/*
 * Runs the archive search on a test database, with the search of transcripts replaced by fixed
 * answers. `openArchive` connects task events, creates the search and then archives the named
 * tasks, and its `findAll` walks through the pages. One test tries kinds of queries and filters
 * and then changes the tasks. The other has enough tasks for several batches and parts, and
 * compares the ranking with that of a single plain list.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { ArchiveOrder, ArchiveRequest } from '#common/task-query/archive-search.ts'
import { paletteTaskItem, rankPaletteTasks } from '#common/task-query/rank-tasks.ts'
import type { SessionMatches } from '#common/transcript-search/records.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { installTaskEvents } from '#backend/tasks/service/task-events.ts'
import { toTaskSummary } from '#backend/tasks/service/task-summary.ts'
import { createArchiveSearch } from './archive-search.ts'

/**
 * Tasks get the ids a0000, a0001 and so on by their place in `names`. `saidIn` maps a query to the
 * task in whose session it is reported to occur.
 */
function openArchive(names: readonly string[], saidIn: Record<string, string> = {}) {
  // If the setup throws, this disposes what was opened so far. `move` later hands it all to
  // `owned`, so that returning doesn't close the database.
  using made = new DisposableStack()
  const { database: db } = made.use(openTestDatabase())
  const events = new BackendEventEmitter()
  made.defer(installTaskEvents(db, events))
  const progress = { available: true, activated: true, backfill: { running: false, sessionsDone: 0, sessionsTotal: 0 } }
  const matchSessions = async ({ queries }: { queries: string[] }): Promise<SessionMatches> => ({
    progress,
    answers: queries.map((query) => {
      const taskId = saidIn[query]
      return { status: 'ok', ignored: [], sessions: taskId ? [{ sessionId: 's', taskId, hitCount: 1 }] : [] }
    }),
  })
  const archive = createArchiveSearch({ db, events, search: { matchSessions } })
  made.defer(archive.dispose)
  db.transaction(() => {
    for (const [at, name] of names.entries()) {
      const id = `a${String(at).padStart(4, '0')}`
      db.createTask({ id, name, prompt: '' })
      db.archiveTask(id)
    }
  })
  const owned = made.move()
  const findAll = async (search: ArchiveRequest['search'], order: ArchiveOrder = 'name') => {
    const found: string[] = []
    // Each page starts after the last task of the one before. The total and the hidden count come
    // from the last page.
    for (let after: string | undefined; ;) {
      const page = await archive.findArchivedTasks({ search, order, after })
      found.push(...page.tasks.map(({ name }) => name))
      if (page.isLast) return { found, total: page.total, hidden: page.hidden }
      after = page.tasks.at(-1)!.id
    }
  }
  return { db, archive, findAll, [Symbol.dispose]: () => owned.dispose() }
}

test('the archive is searched by all that a task is found by, and by filters', async () => {
  using opened = openArchive(['Paint the hull', 'Mend the sail', 'Buy a rope'], { barnacles: 'a0002' })
  const { db, archive, findAll } = opened
  // This task isn't archived, so it must be absent from every result although its name contains
  // the query.
  db.createTask({ id: 'open', name: 'Paint the mast', prompt: '' })
  db.updateTask('a0000', { starred: true })
  db.attachTaskLink('a0001', { url: 'https://github.com/ada/paint/pull/1', kind: 'pr' })
  db.saveSessionMetadata({ id: 'ab12', adapterId: 'pi', taskId: 'a0001', createdAt: '', lastActiveAt: '', label: '' })
  const ask = async (search: ArchiveRequest['search']) => [
    (await findAll(search)).found,
    (await findAll(search)).hidden,
  ]

  expect(await ask({})).toEqual([['Buy a rope', 'Mend the sail', 'Paint the hull'], 0])
  // The sail is found through its link, which contains the word. The next search looks at names
  // alone and leaves it out.
  expect(await ask({ q: 'paint' })).toEqual([['Mend the sail', 'Paint the hull'], 0])
  expect(await ask({ q: 'paint', searchIn: ['name'] })).toEqual([['Paint the hull'], 0])
  // The sail matches the query but isn't starred, so it is counted as hidden.
  expect(await ask({ q: 'paint', filters: ['starred:starred'] })).toEqual([['Paint the hull'], 1])
  expect(await ask({ filters: ['agent:pi'] })).toEqual([['Mend the sail'], 0])
  expect(await ask({ q: 'barnacles' })).toEqual([['Buy a rope'], 0])
  expect(await ask({ q: 'session:ab' })).toEqual([['Mend the sail'], 0])

  // The address goes one step deeper than the attached link and must lead to the same task.
  const query = 'https://github.com/ada/paint/pull/1/files'
  const ranked = await archive.rankArchivedTasks({ query, linkedKey: linkUrlKey(query, 'pr'), uses: {} })
  expect(ranked).toMatchObject({ tasks: [{ name: 'Mend the sail' }], sessionIds: { a0001: ['ab12'] }, more: 0 })

  // After these three changes only a0002 is left in the archive, and it must be found by its new
  // name.
  db.renameTask('a0002', 'Paint the rope')
  db.deleteTask('a0000')
  db.setTaskStatus('a0001', 'active')
  expect(await ask({ q: 'paint' })).toEqual([['Paint the rope'], 0])
})

test('page by page, a search finds every archived task once, and the best of them rank as in one list', async () => {
  // Every third name, starting with the first, says Fold, which makes 767 of 2300.
  const names = Array.from({ length: 2300 }, (_, at) => `${at % 3 ? 'Fix' : 'Fold'} the sail ${at}`)
  using opened = openArchive(names)
  const { db, archive, findAll } = opened
  // Not awaited yet, so that the rename can fall into the reading. The task is given the name it
  // has, so the expected results stay the same.
  const asked = archive.rankArchivedTasks({ query: 'task:a', uses: {} })
  await nextTurn()
  // One changes while the others are still being read.
  db.renameTask('a2299', names[2299]!)
  // Every id starts with an a, so all tasks match: 50 are answered and 2250 remain.
  expect((await asked).more).toBe(names.length - 50)

  const folded = names.filter((name) => name.startsWith('Fold'))
  for (const order of ['updated', 'created', 'name'] as const) {
    const { found, total } = await findAll({ q: 'fold' }, order)
    // Both lists are sorted first, so this shows that no task is missing or found twice, whatever
    // the order of the pages.
    expect([found.toSorted(), total]).toEqual([folded.toSorted(), folded.length])
  }

  // All tasks in this database are archived, so the plain list holds the same tasks as the
  // archive.
  const all = db
    .listTaskSummaries()
    .map((task) => paletteTaskItem(toTaskSummary(task), { sessionIds: [], activeAt: 0 }, new Map()))
  const uses = { 'task:a2001': 3 }
  for (const query of ['f', 'fsail 2', 'sail the 99', 'task:a20', 'nothing']) {
    const expected = rankPaletteTasks(query, all, new Map(Object.entries(uses))).map(({ item }) => item.task.id)
    const { tasks, more } = await archive.rankArchivedTasks({ query, uses })
    // With 50 matches or fewer, `more` must be 0 and not negative.
    expect([tasks.map(({ id }) => id), more]).toEqual([expected.slice(0, 50), Math.max(expected.length - 50, 0)])
  }
})
