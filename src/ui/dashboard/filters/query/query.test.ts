/*
 * Follows a typed query from the caret to its result: which term the caret stands in, how the
 * pieces are coloured, which filters a text turns into, and what the suggestions would write. A
 * bar in a sample text marks the caret; it is taken out before the call, and in the expected
 * suggestions it stands right behind the inserted text. One context for tasks serves the first
 * tests, and a second one for the to-do list covers keys with a scope, such as label@github. The
 * tests share constants only, so none depends on another having run.
 */
import { expect, test } from 'vitest'
import { buildTaskQueryContext } from '#common/task-query/context.ts'
import { queryTermAt } from '#common/task-query/query-term.ts'
import type { TaskFilterState } from '#common/task-query/tokens.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import type { FilterGroup } from '../facet-groups.ts'
import { applyFilterQuery } from './apply-query.ts'
import { highlightFilterQuery } from './highlight-query.ts'
import { suggestForQuery } from './suggestions.ts'

const context = buildTaskQueryContext('tasks', {
  adapterIds: ['ada'],
  taskGroups: [{ id: 'g', name: 'Urgent things' }],
  repoNames: new Map([['r1', 'web shop'], ['r2', 'api']]), // prettier-ignore
})

test.each([
  ['fix  |door', 'door', {}],
  ['fix | door', undefined, {}],
  ['fix| door', 'fix', {}],
  ['(repo:a|)', 'repo:a', { parened: true }],
  ['(repo:a)|', 'repo:a)', {}],
  ['repo:a,"b c|', 'repo:a,"b c', { unclosed: true }],
  ['a"repo:b|', 'a"repo:b', { boundary: true }],
])('the term at the caret of %s is %s', (marked, expected, more) => {
  // The bar's own position is the caret once the bar is gone: in `fix  |door` it is 5, where
  // `door` begins in the cleaned text.
  const caret = marked.indexOf('|')
  const text = marked.replace('|', '')
  const term = queryTermAt(text, caret, context, true)
  // Without a term this is undefined, as for a caret between two spaces, which touches neither
  // word.
  expect(term && text.slice(term.start, term.end)).toBe(expected)
  // The matcher needs an object, so a missing term becomes an empty one; a row with {} checks no
  // more than the span.
  expect(term ?? {}).toMatchObject(more)
})

test.each([
  ['door -repo:api', ['key- -repo:', 'value api']],
  ['activity:moon in:name', ['key! activity:', 'value! moon', 'key in:', 'value name']],
  [
    '(is:starred OR repo:api) a OR',
    ['operator (', 'key is:', 'value starred', 'operator OR', 'key repo:', 'value api', 'operator )'],
  ],
  ['session:3f2a repo:', ['key repo:']],
])('%s is coloured as %j', (text, expected) => {
  const parts = highlightFilterQuery(text, context)
  // A part is spelled as its name, `-` if it excludes, `!` if it has a problem, then a space and
  // the text it covers. So `key! activity:` is a key with a problem.
  const marked = parts.map(({ part, from, to, exclude, problem }) =>
    [part, exclude && '-', problem && '!', ' ', text.slice(from, to)].filter(Boolean).join(''),
  )
  expect(marked).toEqual(expected)
})

test('what is typed changes only what it says, and conditions that no text can say stay', () => {
  // The first condition can be typed, as repo:"web shop"; the second has no written form and must
  // survive every edit of the text.
  const before = ['repo:r1', 'liveSomething:x']
  const typed = (text: string, anyOf?: TaskFilterState['anyOf']) =>
    applyFilterQuery(text, before, context, before, anyOf)
  expect(typed('repo:"web shop"').filters).toEqual(before)
  expect(typed('repo:"web shop" is:starred door')).toMatchObject({
    filters: [...before, 'starred:starred'],
    q: 'door',
    text: 'repo:"web shop" is:starred door',
  })
  // An emptied text drops the repository, which it could have named, and keeps the condition that
  // it could not.
  expect(typed('').filters).toEqual(['liveSomething:x'])
  // An OR group is an array of alternatives, each an array of conditions. Typed again it comes
  // back equal, and left out of the text it is gone.
  const group = [['repo:r1'], ['starred:starred']]
  expect(typed('repo:"web shop" (repo:"web shop" OR is:starred)', [group]).anyOf).toEqual([group])
  expect(typed('repo:"web shop"', [group]).anyOf).toBeUndefined()
  // Without the conditions that the text stood for, nothing counts as deleted, so `door` leaves
  // both filters in place.
  expect(applyFilterQuery('door', before, context)).toMatchObject({ filters: before, q: 'door' })
})

const groups: FilterGroup[] = [
  { key: 'repo', label: 'Repository', options: [{ value: 'r1', label: 'web shop', count: 3 }, { value: 'r2', label: 'api', count: 1 }] }, // prettier-ignore
  { key: 'taskGroup', label: 'Group', options: [{ value: 'g', label: 'Urgent things', count: 2 }, { value: '__no-group__', label: 'Without a group', count: 4 }] }, // prettier-ignore
  { key: 'starred', label: 'Starred', isFlag: true, options: [{ value: 'starred', label: 'Starred', count: 1 }] },
]
/**
 * Handed over through typedGroups, so `branch:so` finds the value and the bare word `sound` finds
 * nothing. The option has no label, and its value is shown instead.
 */
const branches: FilterGroup = { key: 'branch', label: 'Branch', options: [{ value: 'ada/sound-door', count: 1 }] }
test.each([
  ['re|', ['Repository → repo:|']],
  ['-re|', ['Repository → -repo:|']],
  ['repo:|', ['web shop → repo:"web shop" |', 'api → repo:"api" |']],
  ['(repo:api,w| OR is:starred)', ['web shop → (repo:api,"web shop"| OR is:starred)']],
  ['group:with|', ['Without a group → no:group |']],
  ['-group:u|', ['Urgent things → -group:"Urgent things" |']],
  ['urg|', ['Urgent things → group:"Urgent things" |']],
  ['in:n|', ['Names → in:name |', 'Notes → in:notes |']],
  ['is:st|', ['starred → is:starred |']],
  ['branch:so|', ['ada/sound-door → branch:"ada/sound-door" |']],
  ['sound|', []],
  ['door |', []],
])('%s may become %j', (marked, expected) => {
  const text = marked.replace('|', '')
  const source = { context, groups: () => groups, typedGroups: () => [branches] }
  const found = suggestForQuery(t, source, { text, caret: marked.indexOf('|'), isRequested: false })
  // Carries out each edit by hand, so a wrong span shows up as a wrong text and not just as wrong
  // numbers.
  const written = found.map(
    ({ label, edit: { from, to, insert } }) => `${label} → ${text.slice(0, from)}${insert}|${text.slice(to)}`,
  )
  expect(written).toEqual(expected)
})

const todo = buildTaskQueryContext('todo', { adapterIds: [] })
/**
 * The part behind the @ is the scope, which has to appear in the written key as well.
 */
const ofHost: FilterGroup[] = [
  { key: 'label@github', section: 'GitHub', label: 'Label', options: [{ value: 'bug', count: 2 }] },
]
test.each([
  ['lab|', ['GitHub: Label → label@github:|']],
  ['label@github:|', ['bug → label@github:"bug" |']],
  ['has:lab|', ['label@github → has:label@github |']],
  ['bug|', ['bug → label@github:"bug" |']],
])('in the to-do list, %s may become %j', (marked, expected) => {
  const text = marked.replace('|', '')
  const asked = { text, caret: marked.indexOf('|'), isRequested: false }
  const written = suggestForQuery(t, { context: todo, groups: () => ofHost, typedGroups: () => [] }, asked).map(
    ({ label, edit: { from, to, insert } }) => `${label} → ${text.slice(0, from)}${insert}|${text.slice(to)}`,
  )
  expect(written).toEqual(expected)
})
