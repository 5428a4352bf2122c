import { expect, test } from 'vitest'
import { buildTaskQueryContext } from './context.ts'
import { explainProblem } from './explain.ts'
import { compileFilter, taskFacets, type TaskFilterRow } from './match.ts'
import { normalizeFilterTokens } from './normalize.ts'
import { parseTaskQuery, taskFilterStateKey } from './parse-query.ts'
import { taskQueryProblems } from './problems.ts'
import { readTaskQuery } from './read-query.ts'
import { renderTaskQuery } from './render.ts'
import { readViewFilterState, writeViewFilterState } from './saved-views.ts'
import { mergeFilterGroups, type TaskFilterState } from './tokens.ts'

/**
 * The names are awkward on purpose of the cases below: one group name holds quotes, one repository
 * name a space, and `r2` can also be found by the alias `store`.
 */
const names = {
  adapterIds: ['codex', 'pi'],
  taskGroups: [{ id: 'g1', name: 'Q3 "big" work' }],
  repoNames: new Map([
    ['r1', 'api'],
    ['r2', 'web shop'],
  ]),
  repoAliases: new Map([['r2', ['store']]]),
}
const tasks = buildTaskQueryContext('tasks', names)
const todo = buildTaskQueryContext('todo', names)
/**
 * A bare `repo:a` is read as a prefix, hence `^`; progress takes fixed words and is stored as an
 * exact value.
 */
const [a, b, done, review] = ['repo^:a', 'repo^:b', 'progress:done', 'progress:review']

// Each row holds the text, the parts of the state that differ from an empty one, the expected
// problems and, where the outcome depends on it, the one mode to run. Rejected operators and
// parentheses show up in `q`, as in `AND AND`, while the filters beside them still count.
test.each<[string, Partial<TaskFilterState>, object[], ('strict' | 'typing')?]>([
  ['repo:a AND progress:DONE', { filters: [a, done] }, []],
  [
    'repo:a AND repo:b AND repo:c',
    { filters: [a, b, 'repo^:c'], q: 'AND AND' },
    [{ kind: 'andSameKey', commaForm: 'repo:a,b,c' }],
  ],
  ['repo:a OR', { filters: [a] }, [], 'typing'],
  ['repo:a OR', { filters: [a], q: 'OR' }, [{ kind: 'orDangling' }], 'strict'],
  ['(repo:a OR repo:b', {}, [], 'typing'],
  ['(repo:a OR repo:b', { filters: [a, b], q: '( OR' }, [{ kind: 'parenUnmatched' }], 'strict'],
  [
    'repo:a progress:done OR repo:b',
    { filters: [a, done, b], q: 'OR' },
    [
      {
        kind: 'orNeedsParens',
        andInside: '(repo:a progress:done) OR repo:b',
        andOutside: 'repo:a (progress:done OR repo:b)',
      },
    ],
  ],
  [
    '(repo:a progress:done OR repo:b)',
    { filters: [a, done, b], q: '( OR )' },
    [
      {
        kind: 'orSideNeedsParens',
        andInside: '((repo:a progress:done) OR repo:b)',
        andOutside: 'repo:a (progress:done OR repo:b)',
      },
    ],
  ],
  ['((repo:a progress:done) OR repo:b)', { anyOf: [[[a, done], [b]]] }, []],
  ['(repo:a (progress:done OR progress:review))', { anyOf: [[[a, done, review]]] }, []],
  [
    '((repo:a OR progress:done) OR repo:b)',
    { filters: [a, done, b], q: '(( OR ) OR )' },
    [{ kind: 'parenTooDeep', unnested: '(repo:a OR progress:done OR repo:b)' }],
  ],
  ['-repo:a OR -repo:b', { anyOf: [[[`!${a}`], [`!${b}`]]] }, []],
  [
    '((-repo:a OR -repo:b) progress:done)',
    { filters: [`!${a}`, `!${b}`, done], q: '(( OR ) )' },
    [{ kind: 'parenTooDeep' }],
  ],
  ['fix (login) foo) OR bar', { q: 'fix (login) foo) OR bar' }, []],
  ['"two words"repo:a is:"odd"repo:b', { q: '"two words"repo:a is:"odd"repo:b' }, [{ kind: 'unknownState' }]],
  ['repo:a )', { filters: [a], q: ')' }, [{ kind: 'parenUnmatched' }]],
  ['repo:a OR foo', { filters: [a], q: 'OR foo' }, [{ kind: 'orDangling' }]],
  ['(repo:a fix)', { filters: [a], q: '( fix)' }, [{ kind: 'textInGroup' }]],
  ['fix repo:"web sh', { q: 'fix' }, []],
  [
    'in:notes,name (repo:a OR repo:b in:files)',
    { anyOf: [[[a], [b]]], searchIn: ['name', 'notes'] },
    [{ kind: 'inInGroup' }],
  ],
  ['-in:name in:mail', { q: '-in:name in:mail' }, [{ kind: 'inNegated' }, { kind: 'inUnknownSource', value: 'mail' }]],
  [
    'progress:done,nope agent:zed is:odd',
    { filters: [done], q: 'agent:zed is:odd' },
    [{ kind: 'unknownWord' }, { kind: 'unknownState' }],
  ],
  ['no:terminal -no:group', { filters: ['!terminal:live', '!taskGroup:__no-group__'] }, []],
  [
    'has:session session:live',
    { filters: ['session:has', 'session:live'] },
    [{ kind: 'andSameKey', commaForm: '(has:session OR session:live)' }],
  ],
  ['(repo:a (has:session OR session:live))', { anyOf: [[[a, 'session:has', 'session:live']]] }, []],
  [
    'repo:"store","gone" group:x',
    { filters: ['repo=:store', 'repo=:gone', 'taskGroup^:x'] },
    [{ kind: 'unknownRepo', value: 'gone' }, { kind: 'unknownGroup' }],
  ],
  ['(repo:a -repo:a)', { anyOf: [[[a, `!${a}`]]] }, [{ kind: 'groupDropped' }, { kind: 'groupDropped' }]],
])('%s', (text, state, problems, only) => {
  // A row without a mode has to give the same result in both.
  for (const strict of only ? [only === 'strict'] : [true, false]) {
    expect(readTaskQuery(text, tasks, { strict })).toEqual({ filters: [], q: '', ...state })
    // `toMatchObject` lets a problem carry more fields than the row lists, but the number and
    // order of problems must agree.
    expect(taskQueryProblems(text, tasks, { strict })).toMatchObject(problems)
  }
})

/** The same numbers at every run. */
function randomPicks() {
  // A multiplicative generator: the modulus is a prime, so a seed that starts above 0 never gets
  // stuck at 0, and the products stay far below the limit of exact integers.
  let seed = 7
  // The assignment inside the expression moves the seed on, so the order of calls decides what is
  // drawn.
  const below = (limit: number) => (seed = (seed * 48_271) % 2_147_483_647) % limit
  // Makes 0 to `most` values, both ends included.
  const some = <Value>(make: () => Value, most: number) => Array.from({ length: below(most + 1) }, make)
  return { some, pick: <Value>(values: readonly Value[]) => values[below(values.length)]! }
}

test('no text makes the parser fail, and every problem has its sentence', () => {
  const { some, pick } = randomPicks()
  // Fragments that mean something only in combination, such as a lone sign, quote, backslash or a
  // head without a value. The blank stands twice to be drawn more often.
  const pieces = [
    '(',
    ')',
    ' ',
    ' ',
    ' OR ',
    ' AND ',
    'repo:a',
    'progress:done',
    '-',
    'is:',
    'no:label@jira',
    'has:session',
    'in:',
    ',',
    '"',
    '\\',
    'x',
    'milestone@github:',
  ]
  // The long run of open parentheses guards against a stack overflow from recursion by depth; the
  // random texts join up to 12 pieces.
  for (const text of [
    '('.repeat(20_000),
    ...Array.from({ length: 3000 }, () => some(() => pick(pieces), 12).join('')),
  ]) {
    const context = pick([tasks, todo])
    const sentences = taskQueryProblems(text, context, { strict: pick([true, false]) }).map((problem) =>
      explainProblem(problem, context, 'Help'),
    )
    // The text is on both sides so that a failure prints the query that caused it. A sentence
    // containing `undefined` would mean that a problem lacked a detail its wording needs.
    expect([text, sentences.join()]).toEqual([text, expect.not.stringContaining('undefined')])
  }
})

// The tokens include values that are hard to write back: commas, a closing parenthesis, a lone
// quote, a group id that has no name in the context and a scope that is no provider.
test.each([
  [
    tasks,
    [
      a,
      'repo^:two words',
      'repo:r1',
      'repo:r2',
      'repo=:store',
      'branch:a,b)',
      done,
      review,
      'session:has',
      'session:live',
      'terminal:live',
      'starred:starred',
      'taskGroup:g1',
      'taskGroup:deleted',
      'taskGroup:__no-group__',
      'agent:pi',
      'branch^:"',
    ],
  ],
  [
    todo,
    [
      'type:pr',
      'status:in progress',
      'label@github:bug',
      'label@github:__none__',
      'assignee@jira:__some__',
      'milestone@github:1, 2',
      'milestone@github^:v',
      'label@nowhere:x',
    ],
  ],
])('a state that is rendered and read again is the same state (%#)', (context, tokens) => {
  const { some, pick } = randomPicks()
  // One draw in three puts `!` in front, and a side has up to three tokens before they are
  // normalized, possibly none.
  const side = () =>
    normalizeFilterTokens(
      some(() => pick(['', '', '!']) + pick(tokens), 3),
      context.segment,
    )
  for (let round = 0; round < 1000; round++) {
    // The random state is merged first, so it is compared in the form in which filters and groups
    // are already folded together.
    const { filters, anyOf } = mergeFilterGroups(
      side(),
      some(() => some(side, 3), 2),
    )
    // A group that only repeats the filters may be folded into them.
    const groups = anyOf.filter((group) => group.flat().some((token) => !filters.includes(token)))
    const state = { filters, anyOf: groups, q: pick(['', 'fix (login)', '"two words"']) }
    const text = renderTaskQuery(state, context)
    // The state's own filters and groups go in as the previous ones, and strict reading treats the
    // text as finished.
    const read = parseTaskQuery(text, state.filters, context, state.anyOf, { strict: true })
    // The keys are compared instead of the states themselves, with the text alongside to show
    // which rendering failed.
    expect([text, taskFilterStateKey(read)]).toEqual([text, taskFilterStateKey(state)])
  }
})

// Values of one key are gathered into a comma list even when another filter stood between them.
// `session:live` and `has:session` have different heads, so they need an OR group instead.
test.each<[Partial<TaskFilterState>, string]>([
  [
    { filters: [done, '!terminal:live', review, 'repo:r2'], q: 'fix', searchIn: ['notes'] },
    'progress:done,review no:terminal repo:"web shop" in:notes fix',
  ],
  [{ filters: ['session:live', 'session:has'], q: 'this OR' }, 'this OR (session:live OR has:session)'],
])('%j is written as %s', (state, text) => {
  expect(renderTaskQuery({ filters: [], q: '', ...state }, tasks)).toBe(text)
})

test('a saved view keeps its other fields, renames old tokens, and loses groups that were made for other filters', () => {
  const anyOf = [[[a], [done]]]
  // The blank `q` must remove the old one from the view instead of storing a space.
  const state = writeViewFilterState(
    { sort: 'name', q: 'old' },
    { filters: ['liveSession:none', 'label@github:x', 'repo:api'], anyOf, q: ' ' },
  )
  expect([state.sort, 'q' in state]).toEqual(['name', false])
  // `liveSession:none` becomes an exclusion and `repo:api` a match by name, while the label is
  // dropped because tasks have no such facet.
  expect(readViewFilterState({ type: 'tasks', state }, tasks)).toEqual({
    filters: ['!session:live', 'repo=:api'],
    anyOf,
    q: '',
  })
  // Changing the filters behind the groups' back makes the stored groups stale, so they are lost;
  // the number 7 is dropped as it is no token.
  expect(readViewFilterState({ type: 'tasks', state: { ...state, filters: [done, 7] } }, tasks)).toEqual({
    filters: [done],
    q: '',
  })
})

// All rows query the one task below. `repo:r` fails although the id is `r2`, since neither `web
// shop` nor `store` begins with r.
test.each([
  ['repo:WEB', true],
  ['repo:"store" group:q3', true],
  ['repo:r', false],
  ['progress:done,review -is:starred', true],
  ['progress:review no:session', false],
  ['(progress:done OR session:live) activity:unread', true],
  ['(progress:done OR has:terminal)', false],
])('%s matches: %s', (text, expected) => {
  // The process is what makes the session count as live, which the `session:live` case relies on.
  const sessions = [{ adapterId: 'pi', state: 'unread' as const, process: { pid: 1 } }]
  const row: TaskFilterRow = {
    id: 't',
    repoIds: ['r2'],
    branches: [],
    stage: 'review',
    sessions,
    groupId: 'g1',
    linked: false,
    starred: false,
  }
  // Empty sets mean that no task has a terminal, so `has:terminal` must fail.
  const none = new Set<string>()
  const context = {
    ...names,
    groupNames: new Map([['g1', 'Q3']]),
    liveTerminalTaskIds: none,
    blockedTerminalTaskIds: none,
  }
  expect(compileFilter(readTaskQuery(text, tasks))(taskFacets(row, context))).toBe(expected)
})
