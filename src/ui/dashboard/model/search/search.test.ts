/*
 * Tests how the dashboard searches: which rows a search shows, what the filters offer and count,
 * what the back end is asked, how its answers are joined and how queries are batched. The tests on
 * rows share three of them: door is starred and in web, lock is in api with a session and the
 * group g, and roof is in api, in review and in a group that the context doesn't know. The
 * expected numbers rest on these rows, so a change to one of them touches several tests.
 */
import { expect, test } from 'vitest'
import type { TaskRowContext } from '#common/task-query/match.ts'
import type { SearchSource } from '#common/task-query/tokens.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { taskFacetOptions } from './facet-options.ts'
import { createQueryBatcher } from './query-batcher.ts'
import { combineSearchAnswers, searchRequestOf, type SearchPlace } from '#common/task-query/search-request.ts'
import { applyDashboardFilters, hiddenSearchPlaces, searchMatchCounts, type TaskSearch } from './task-filters.ts'

/**
 * The row is partial, hence the cast through unknown. An empty group and a false starred leave
 * their fields out of the task instead of setting them.
 */
const rowOf = (
  id: string,
  { repo = 'web', group = '', starred = false, stage = 'development', sessions = [] as object[] } = {},
) =>
  ({
    kind: 'task',
    id,
    title: `Fix ${id}`,
    repoText: repo,
    sortStamp: id,
    stage,
    sessions,
    task: {
      worktreeEntries: [{ repoId: repo, branch: `fix/${id}` }],
      issueLinks: [],
      prLinks: [],
      ...(group && { groupId: group }),
      ...(starred && { starred }),
    },
  }) as unknown as DashboardTaskRow

const context: TaskRowContext = {
  groupNames: new Map([['g', 'Urgent']]),
  repoNames: new Map([['web', 'web'], ['api', 'api'], ['docs', 'docs']]), // prettier-ignore
  repoAliases: new Map(),
  liveTerminalTaskIds: new Set(),
  blockedTerminalTaskIds: new Set(),
}
const rows = [
  rowOf('door', { starred: true }),
  rowOf('lock', { repo: 'api', group: 'g', sessions: [{ id: 'abc', adapterId: 'ada', state: 'idle' }] }),
  rowOf('roof', { repo: 'api', group: 'gone', stage: 'review' }),
]

// The words and the filters must both hold. In the fourth case "fix" finds all three rows,
// repo:api leaves lock and roof, and !progress:review takes roof away. In the sixth, roof counts
// as having no group because groupNames lacks "gone".
test.each<[string, TaskSearch, string[]]>([
  ['words of the name and the repository', { q: 'fix api' }, ['lock', 'roof']],
  ['names alone', { q: 'api', searchIn: ['name'] }, []],
  ['what the back end found', { q: 'quinces' }, ['roof']],
  ['a filter and words', { q: 'fix', filters: ['repo:api', '!progress:review'] }, ['lock']],
  ['either of two conditions', { anyOf: [[['starred:starred'], ['taskGroup:g']]] }, ['door', 'lock']],
  ['no group, where it is deleted', { filters: ['taskGroup:__no-group__'] }, ['door', 'roof']],
  ['the id of a session', { q: 'session:ab' }, ['lock']],
  ['the id of a task', { q: 'task:d' }, ['door']],
])('tasks are found by %s', (_name, search, expected) => {
  // No row contains this word, so roof can be found only through the hit given here.
  const asyncSearchHits = new Map(search.q === 'quinces' ? [['roof', ['notes' as const]]] : [])
  expect(applyDashboardFilters(rows, { search, context, asyncSearchHits }).map(({ id }) => id)).toEqual(expected)
})

test('a row says where the words stand that it does not show itself', () => {
  // lock has the word in its title and is left out, though it has hits. roof doesn't show the
  // word, so its places are told.
  const hits = new Map([['lock', ['notes', 'chats']], ['roof', ['chats']]] as const) // prettier-ignore
  expect(hiddenSearchPlaces(rows, { q: 'lock' }, hits)).toEqual(new Map([['roof', ['chats']]]))
  // Without names among the places to search, the title of lock no longer counts as showing the
  // word, and both rows stay.
  expect(hiddenSearchPlaces(rows, { q: 'lock', searchIn: ['chats', 'notes'] }, hits)).toEqual(hits)
})

test('what the filters hide of a search is counted', () => {
  const search = { q: 'fix', filters: ['repo:web'] }
  // "fix" finds 3 rows, and only door is in web. With 1 row shown, 3 - 1 = 2 are hidden.
  expect(searchMatchCounts(rows, { search, context }, 1)).toEqual({
    afterFilters: 1,
    searchMatches: 3,
    searchMatchesHidden: 2,
  })
})

test('filters offer the values that tasks have with their number, and known repositories and groups', () => {
  const options = taskFacetOptions(rows, {
    taskGroups: [{ id: 'g', name: 'Urgent', color: null, archived: false }],
    sortMode: 'updated',
    context,
    agentIds: ['bob'],
  })
  const counts = (facet: keyof typeof options) => options[facet].map(({ value, count }) => `${value} ${count}`)
  // api comes before web although the first row is in web, because the order is that of the
  // repository sections. docs has no row and follows with 0.
  expect(counts('repo')).toEqual(['api 2', 'web 1', 'docs 0'])
  // door has no group and roof has an unknown one, so both count under the value for no group.
  expect(counts('taskGroup')).toEqual(['g 1', '__no-group__ 2'])
  expect(counts('agent')).toEqual(['ada 1', 'bob 0'])
  expect(counts('progress')).toEqual(['development 2', 'review 1'])
})

// Blank text, a search in names alone and an id query need no back end. Runs of spaces become one,
// and a search in chats alone asks for no text of tasks.
test.each<[string, SearchSource[] | undefined, object | undefined]>([
  ['  ', undefined, undefined],
  ['door', ['name'], undefined],
  ['task:3f', undefined, undefined],
  ['door  lock', undefined, { text: 'door lock', chats: true, taskText: { sources: ['notes', 'files', 'links'] } }],
  ['door', ['chats'], { text: 'door', chats: true, taskText: null }],
])('searching "%s" in %j asks the back end for %j', (q, searchIn, request) => {
  expect(searchRequestOf(q, searchIn)).toEqual(request)
})

test('the answers of both searches are one, and tell what was left out', () => {
  const request = searchRequestOf('door', ['notes', 'chats'])!
  const found = (place: SearchPlace, ...ids: string[]) => ({
    status: 'ok' as const,
    hits: new Map(ids.map((id) => [id, [place]])),
  })
  const inNotes = found('notes', 'b', 'c')
  expect(combineSearchAnswers(request, found('chats', 'a', 'b'), inNotes).hits).toEqual(
    new Map([['a', ['chats']], ['b', ['notes', 'chats']], ['c', ['notes']]]), // prettier-ignore
  )
  // One answer is enough to show hits, but the whole stays pending until the other has come.
  expect(combineSearchAnswers(request, undefined, inNotes)).toMatchObject({ pending: true, leftOut: [] })
  const short = { ...found('chats', 'a'), ignoresWords: true }
  expect(combineSearchAnswers(request, short, inNotes).leftOut).toEqual([{ source: 'chats', reason: 'too-short' }])
  expect(combineSearchAnswers(request, { status: 'inactive' }, { status: 'unavailable' })).toEqual({
    pending: false,
    hits: new Map(),
    leftOut: [
      { source: 'chats', reason: 'inactive' },
      { source: 'notes', reason: 'unavailable' },
    ],
  })
})

test('questions travel together, one batch at a time', async () => {
  const { signal } = new AbortController()
  const batches: string[][] = []
  const first = Promise.withResolvers<void>()
  const batcher = createQueryBatcher<string, string>({
    keyOf: (query) => query,
    max: 2,
    async send(queries) {
      batches.push(queries)
      // The first batch is held back, so that the other queries are still queued when one of them
      // is aborted.
      if (batches.length === 1) await first.promise
      // "lost" gets no answer, so the second batch returns one answer for two queries and the last
      // position is empty.
      return queries.filter((query) => query !== 'lost').map((query) => query.toUpperCase())
    },
  })
  const left = new AbortController()
  // All are asked before the flush runs in its microtask, so the first batch can choose from the
  // whole queue. The second "a" shares the query of the first.
  const answers = ['a', 'b', 'a', 'c', 'lost'].map((query) => batcher.ask(query, signal))
  const given = batcher.ask('never', left.signal)
  await expect.poll(() => batches).toEqual([['a', 'b']])
  left.abort(new Error('typed on'))
  await expect(given).rejects.toThrow('typed on')
  first.resolve()
  expect(await Promise.allSettled(answers)).toMatchObject([
    { value: 'A' },
    { value: 'B' },
    { value: 'A' },
    { value: 'C' },
    { reason: { message: 'No answer for a batched query' } },
  ])
  // Had the aborted query stayed in the queue, a third batch would have followed.
  expect(batches).toEqual([['a', 'b'], ['c', 'lost']]) // prettier-ignore

  batcher.prefer('shown')
  batcher.hold(Promise.resolve())
  await Promise.all(['x', 'shown', 'y'].map((query) => batcher.ask(query, signal)))
  // "shown" goes first and alone, though "x" was asked before it.
  expect(batches.slice(2)).toEqual([['shown'], ['x', 'y']])
})
