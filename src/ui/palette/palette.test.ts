/*
 * Checks the palette's ranking, sections, link handling and answer sheets on small hand-made data,
 * without rendering anything. The helpers `hotkey`, `page` and `item` fill in what a case doesn't
 * care about, so that what is written out in a test is what decides its result. Results are first
 * cut down to ids, labels or counts and then compared with `toEqual`, so in the ranking tests the
 * order of a list counts as much as its contents.
 */
import { expect, test } from 'vitest'
import type { PendingApproval } from '#common/approvals/approval.ts'
import type { NeedsYouReport } from '#common/attention/needs-you.ts'
import type { DashboardItem } from '#ui/work/items/items.ts'
import { approvalAnswerSheet, permissionAnswerSheet, type AnswerLabels } from '#ui/session/answers/answer-sheet.ts'
import { classifyPaletteLink } from './links/classify-link.ts'
import { paletteLinkRows, type ResolvedLinkTarget } from './links/link-rows.ts'
import { highlightPathSegments } from './ranking/highlight.ts'
import type { PaletteCommand } from './ranking/palette-command.ts'
import { rankPaletteCommands } from './ranking/rank-commands.ts'
import { rankPaletteTasks, type PaletteTaskItem } from '#common/task-query/rank-tasks.ts'
import { rankPaletteTodos, type TodoEntry } from './ranking/rank-todos.ts'
import { paletteDefaultSections, paletteQuerySections, recentTasksSection } from './ranking/sections.ts'

/**
 * The key has the same form as `commandKeyOf` gives, which is how the id `a` in `contextIds` finds
 * its command and how `hotkey:b` in the use counts belongs to Beta.
 */
const hotkey = (id: string, label: string): PaletteCommand => ({
  kind: 'hotkey',
  key: `hotkey:${id}`,
  id,
  label,
  group: 'general',
  rebindable: true,
})
/**
 * The id serves as the label too, so `page('Looks', 'colour', 'theme')` is shown as Looks and can
 * also be found by its two keywords.
 */
const page = (id: string, ...keywords: string[]): PaletteCommand => ({
  kind: 'settings-page',
  key: `settings:${id}`,
  label: id,
  keywords,
  firstSectionId: id,
})
/**
 * Using the kind as the heading makes it visible in the expected values which kind of command
 * opens each group.
 */
const headings = { ofGroup: ({ kind }: PaletteCommand) => kind, recent: 'recent' }

test('commands are ranked by use, and found by name or keyword', () => {
  const commands = [
    { ...hotkey('a', 'Alpha'), keywords: ['first'] },
    hotkey('b', 'Beta'),
    page('Looks', 'colour', 'theme'),
  ]
  // Leaves of each group only its heading and labels. The results of a query have no heading,
  // hence the `undefined` in the expectations further down.
  const rank = (query: string, uses: [string, number][], options = {}) =>
    rankPaletteCommands(query, commands, new Map(uses), headings, options).map(({ heading, commands: own }) => [
      heading,
      own.map(({ label }) => label),
    ])
  // Nothing was used and none of these keys has a default rank, so there is no recent group.
  // Hotkeys of the group `general` take place 0 and settings pages come last.
  expect(rank('', [])).toEqual([
    ['hotkey', ['Alpha', 'Beta']],
    ['settings-page', ['Looks']],
  ])
  // Alpha leads although only Beta was used, because commands from the context go before those
  // ranked by use. The id `gone` belongs to no command and drops out. Both hotkeys are now in the
  // recent group, so their own group is gone.
  expect(rank('', [['hotkey:b', 2]], { contextIds: ['a', 'gone'] })).toEqual([
    ['recent', ['Alpha', 'Beta']],
    ['settings-page', ['Looks']],
  ])
  // Each word has to begin some keyword, in whatever order: `the` begins theme and `col` begins
  // colour.
  expect(rank('the col', [])).toEqual([[undefined, ['Looks']]])
  expect(rank('firs', [])).toEqual([[undefined, ['Alpha']]])
  // Both Alpha and Beta contain the letter, and nine uses of Beta must not push Alpha out of the
  // matches. Which of the two comes first is left open.
  expect(rank('a', [['hotkey:b', 9]])[0]![1]).toContain('Alpha')
})

/**
 * The id doubles as the name, and the lower-case name as the only search text. Whatever else is in
 * `facts` is spread last and so replaces a default: painted is found by `hull` through its own
 * `searchTexts`, not through its name.
 */
const item = (
  id: string,
  facts: Partial<PaletteTaskItem> & { name?: string; status?: 'archived' } = {},
): PaletteTaskItem => {
  const { name = id, status = 'active', ...rest } = facts
  return {
    task: { id, name, status },
    lastActivityAt: '2026-01-01',
    sessionIds: [],
    references: [],
    linkKeys: [],
    searchTexts: [name.toLowerCase()],
    ...rest,
  }
}

// With `12`, the task that has this reference comes before the one with the number in its name,
// while `#12` asks for a reference and leaves Plan 12 out. A link of a kind that names neither
// task nor session finds nothing, even though its id, `aa11`, is that of a task.
test.each([
  { query: '#12', found: ['ref'] },
  { query: '12', found: ['ref', 'Plan 12'] },
  { query: 'orvane://task/aa11', found: ['aa11'] },
  { query: 'orvane://session/s-1', found: ['chatty'] },
  { query: 'orvane://note/aa11', found: [] },
  { query: 'task:aa', found: ['aa11'] },
  { query: 'hull', found: ['painted'] },
  { query: '  ', found: [] },
])('of all tasks, "$query" finds $found', ({ query, found }) => {
  const items = [
    item('Plan 12'),
    item('ref', { references: ['12'] }),
    item('aa11'),
    item('chatty', { sessionIds: ['s-1'] }),
    item('painted', { searchTexts: ['paint the hull'] }),
  ]
  expect(rankPaletteTasks(query, items).map(({ item: { task } }) => task.id)).toEqual(found)
})

// An address is found despite the `?x=1` at its end, and references whether typed in small or
// capital letters. The last case shows that the letters of a title may have gaps between them:
// `whl` fits Wheel.
test.each([
  { query: 'https://github.com/a/b/issues/7?x=1', found: ['Wheel'] },
  { query: '#7', found: ['Wheel'] },
  { query: 'ab-3', found: ['Axle'] },
  { query: 'my_boat-4', found: ['Mast'] },
  { query: '!9', found: ['Sail'] },
  { query: 'whl', found: ['Wheel'] },
])('of all to-dos, $query finds $found', ({ query, found }) => {
  // The ranking of to-dos reads only `kind` from the item, to compare addresses, so the cast can
  // leave out the rest.
  const issue = { kind: 'issue' } as DashboardItem
  const entries: TodoEntry[] = [
    { title: 'Axle', ref: 'AB-3', item: issue },
    { title: 'Wheel', ref: '#7', url: 'https://github.com/a/b/issues/7', item: issue },
    { title: 'Mast', ref: 'MY_BOAT-4', item: issue },
    { title: 'Sail', ref: '!9', item: issue },
  ]
  expect(rankPaletteTodos(query, entries).map((match) => match.item.title)).toEqual(found)
})

// Guards against results that depend on what was asked before. A list that is passed again and
// again must give the same matches, scores and order as one that is seen for the first time.
test('letter by letter, a text finds the same tasks and to-dos as at once', () => {
  const items = [
    item('Plan 12'),
    item('ref', { references: ['12', 'ab-120'] }),
    item('painted', { searchTexts: ['paint the hull 1', 'hull-12'] }),
  ]
  const entries = ['#12', 'AB-12', '#120', '!1'].map((ref): TodoEntry => {
    return { title: `Hull ${ref}`, ref, item: { kind: 'issue' } as DashboardItem }
  })
  // The texts grow, as in `1`, `12`, `120`, but also shrink and change altogether, as from `120`
  // to `#12` and on to `h`. Narrowing down the previous matches would be wrong at such a step.
  const queries = ['1', '12', '120', '#12', '12', 'h', 'hull', 'hull 12', 'hull 1', 'ab-1', 'ab-12', '#1']
  // The left side passes the same two arrays for each query. The right side copies them each time,
  // so nothing remembered for an array can help there.
  expect(queries.map((query) => [rankPaletteTasks(query, items), rankPaletteTodos(query, entries)])).toEqual(
    queries.map((query) => [rankPaletteTasks(query, [...items]), rankPaletteTodos(query, [...entries])]),
  )
})

test('a session link among other words opens its session with its own task alone', () => {
  const query = 'see orvane://session/s-1'
  // The first task has the pasted text as its name and is the better match, yet it doesn't own the
  // session. Only the second may carry the session id, or the wrong task would be opened with it.
  const live = [item(query), item(`${query} too`, { sessionIds: ['s-1'] })]
  const context = { live, archived: [], moreArchived: 0, uses: new Map(), linkedSessionId: 's-1', todos: [] }
  const rows = paletteQuerySections(query, context).flatMap((section) => section.rows)
  expect(rows.map((row) => row.kind === 'task' && row.sessionId)).toEqual([undefined, 's-1'])
})

test('before anything is typed, what waits takes the place of recent tasks', () => {
  const items = [item('b'), item('a'), item('old', { status: 'archived' }), item('here'), item('used')]
  // The archived task and the one that is open drop out. One use puts `used` first, and since the
  // rest were active at the same time, their ids decide: `a` before `b`.
  const recent = recentTasksSection(items, 'here', new Map([['task:used', 1]]))
  expect(recent?.rows.map((row) => row.kind === 'recent' && row.taskId)).toEqual(['used', 'a', 'b'])
  // Of the three that are counted, one needs attention, which leaves two unread. Only one unread
  // row is given, so that section has to report one more.
  const report = {
    count: 3,
    attention: 1,
    urgent: 'answer',
    working: 0,
    askOrvane: null,
    rows: [
      { taskId: 'a', reason: 'answer', title: 'A', word: '', detail: '' },
      { taskId: 'b', reason: 'unread', title: 'B', word: '', detail: '' },
    ],
  } satisfies NeedsYouReport
  // Four tasks would qualify as recent, but something waits, so no recent section appears.
  const sections = paletteDefaultSections(items, report, [], 'here', new Map())
  expect(sections.map(({ id, rows, more }) => [id, rows.length, more])).toEqual([
    ['needs-you', 1, 0],
    ['unread', 1, 1],
  ])
})

// Covers a position after a path, an encoded space, a slash at the end that marks a folder, and
// texts that are no link to Orvane or a path. `toMatchObject` lets a result have further fields.
test.each([
  ['orvane://task/aa', { kind: 'orvane', taskOrSession: true }],
  ['orvane://note/aa', { kind: 'orvane', taskOrSession: false }],
  ['orvane://settings', { kind: 'orvane', taskOrSession: false }],
  ['/src/a.ts:12:5', { kind: 'path', path: '/src/a.ts', line: 12, column: 5 }],
  ['file:///src/a%20b.ts', { kind: 'path', path: '/src/a b.ts' }],
  ['~/code/', { kind: 'path', path: '~/code', folder: true }],
  ['orvane://nowhere', { kind: 'text' }],
  ['https://github.com/a/b/issues/7', { kind: 'text' }],
  ['two words', { kind: 'text' }],
  ['word', { kind: 'text' }],
])('%s is pasted as %o', (text, target) => {
  // No result at all counts as plain text here, so both ways of saying it pass.
  expect(classifyPaletteLink(text, [], false) ?? { kind: 'text' }).toMatchObject(target)
})

test('a folder that Orvane does not know can be added', () => {
  // Starts from a folder outside the known roots and changes one fact at a time, so that each
  // difference in the rows has a single cause.
  const rowsOf = (facts: Partial<Extract<ResolvedLinkTarget, { kind: 'path' }>>) =>
    paletteLinkRows(
      { kind: 'path', path: '/a/b', status: 'folder', insideKnownRoot: false, ...facts },
      { hasLocalTask: false, linkedTask: false },
    ).rows.map(({ id }) => id)
  expect([rowsOf({}), rowsOf({ insideKnownRoot: true }), rowsOf({ status: 'unknown' })]).toEqual([
    ['path', 'add-location'],
    ['path'],
    [],
  ])
})

const labels: AnswerLabels = {
  allow: 'Allow',
  deny: 'Deny',
  approve: 'Approve',
  approveSession: 'For the session',
  approveAlways: 'Always',
  options: {
    allow: 'Allow',
    allowSession: 'Session',
    allowSimilar: 'Similar',
    allowAlways: 'Always',
    reject: 'No',
    rejectAlways: 'Never',
  },
}

test('a request has its plain answers, and the broader ones', () => {
  // Returns undefined when there is no sheet, and otherwise the plain yes, the broader answers
  // with what they send, and the plain no, in this order.
  const sheetOf = (...kinds: ('allow_once' | 'allow_always' | 'reject_once')[]) => {
    const options = kinds.map((kind) => ({ optionId: kind, name: kind, kind }))
    const sheet = permissionAnswerSheet({ sessionId: 's', requestId: 'r', what: 'ls', options }, labels)
    return sheet && [sheet.allow?.id, sheet.broader.map(({ tier, send }) => [tier, send]), sheet.deny?.id]
  }
  expect(sheetOf()).toBeUndefined()
  expect(sheetOf('reject_once')).toEqual([undefined, [], 'reject_once'])
  // A single permission also yields an answer for the session: it sends the same option,
  // `allow_once`, with `cacheForSession` set. The lasting answer sends the option that was offered
  // for it. Without an option to reject there is no `deny`.
  expect(sheetOf('allow_once', 'allow_always')).toEqual([
    'allow_once',
    [
      ['session', { kind: 'permission', optionId: 'allow_once', cacheForSession: true }],
      ['always', { kind: 'permission', optionId: 'allow_always' }],
    ],
    undefined,
  ])
  // `as const` keeps each `kind` a literal type, as a plain string would be too wide for an
  // option.
  const options = [
    { optionId: 'once', name: 'Yes', kind: 'allow_once' },
    { optionId: 'always', name: 'Always allow git push', kind: 'allow_always' },
  ] as const
  const sheet = permissionAnswerSheet({ sessionId: 's', requestId: 'r', what: 'git push a', options }, labels)
  // The lasting answer names what it covers, `git push`, taken from the option's name and not from
  // the longer command `git push a`.
  expect(sheet?.broader.map(({ label }) => label)).toEqual(['Session', 'Always: git push'])
})

test('nobody approves in advance what may lose work', () => {
  const approval = {
    id: 'a',
    kind: 'worktree-delete',
    facts: { kind: 'worktree-delete' },
  } as unknown as PendingApproval
  // An approval to delete a worktree can only be answered for this one time, so the list of
  // broader answers must stay empty.
  expect(approvalAnswerSheet(approval, 'Delete', labels).broader).toEqual([])
})

test('the name of a file stands out from its path', () => {
  // The name starts at index 2. `b` and `c` both belong to it but become two runs, as only `b` was
  // matched, and `a` and `/` are separated for the same reason.
  expect(highlightPathSegments('a/bc', [0, 2]).map(({ text, matched, inName }) => [text, matched, inName])).toEqual([
    ['a', true, false],
    ['/', false, false],
    ['b', true, true],
    ['c', false, true],
  ])
})
