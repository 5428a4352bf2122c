/*
 * Runs tables of cases through the pure functions behind a changes view: picking a scope by click,
 * shift and toggle, correcting a scope when the rows change, reading a stored view state, and
 * moving a list selection. The cases share one set of rows and override single fields of it, so
 * each line of a table shows just what matters to it.
 */
import { expect, test } from 'vitest'
import { applyScopeSelection, reconcileDiffScope, workingRowKey } from './diff-scope.ts'
import type { DiffRows, DiffScope, ScopeAction } from './diff-scope.ts'
import { parseDiffViewState } from './diff-view-state.ts'
import { listSelectionReducer, type ListSelectionAction } from './list-selection.ts'

/**
 * With the working tree shown, the rows are numbered 0 for it, then 1, 2 and 3 for `c`, `b` and
 * `a`.
 */
const rows: DiffRows = { commits: ['c', 'b', 'a'], workingShown: true, capped: false, working: true, settled: true }
const [all, working] = [{ kind: 'all' }, { kind: 'working' }] as const
const run = (oldest: string): DiffScope => ({ kind: 'working-run', oldest })
const pick = (newest: string, oldest: string): DiffScope => ({ kind: 'commits', pick: { newest, oldest } })

// In the fifth case the toggle takes row 0 off the span 0 to 3. Rows 1 to 3 are left, which is
// every commit, and the anchor moves along to `c`. In the eighth, row 2 lies inside that span, so
// nothing happens.
test.each<[DiffScope, string, ScopeAction, Partial<DiffRows>, [DiffScope, string] | undefined]>([
  [all, 'a', { kind: 'click', item: workingRowKey }, {}, [working, workingRowKey]],
  [working, workingRowKey, { kind: 'shift', item: 'a' }, {}, [all, workingRowKey]],
  [working, workingRowKey, { kind: 'shift', item: 'a' }, { capped: true }, [run('a'), workingRowKey]],
  [pick('c', 'c'), 'c', { kind: 'shift', item: 'a' }, { workingShown: false }, [all, 'c']],
  [all, workingRowKey, { kind: 'toggle', item: workingRowKey }, {}, [{ kind: 'commits', pick: null }, 'c']],
  [pick('b', 'b'), 'b', { kind: 'toggle', item: 'a' }, {}, [pick('b', 'a'), 'b']],
  [pick('b', 'b'), 'b', { kind: 'toggle', item: 'b' }, {}, undefined],
  [all, 'a', { kind: 'toggle', item: 'b' }, {}, undefined],
  [all, 'a', { kind: 'whole-line' }, {}, undefined],
])('%j with the anchor %s, then %j, in rows with %j', (scope, anchor, action, other, expected) => {
  // An unchanged scope comes back as undefined, and `&&` passes that on to be compared as it is.
  const next = applyScopeSelection(scope, anchor, action, { ...rows, ...other })
  expect(next && [next.scope, next.anchor]).toEqual(expected)
})

// The third case has its ends the wrong way round: `a` is row 2 and `c` row 0 among the commits,
// so there is no span and the default takes over. In the fourth, the lost commit is left alone
// because the rows aren't loaded yet.
test.each<[DiffScope, Partial<DiffRows>, boolean, DiffScope | undefined]>([
  [run('b'), { working: false }, true, pick('c', 'b')],
  [run('b'), { working: false }, false, undefined],
  [pick('a', 'c'), {}, false, all],
  [pick('c', 'gone'), { settled: false }, false, undefined],
  [all, { commits: [] }, false, working],
])('%j under new rows with %j', (scope, other, requireWorking, expected) => {
  expect(reconcileDiffScope(scope, { ...rows, ...other }, requireWorking)).toEqual(expected)
})

test('a stored view state loses its bad fields, and is nothing without a scope', () => {
  const state = {
    worktreeResourceId: 'w',
    scope: run('a1b2c3d'),
    selection: [{ path: 'p', section: 's' }],
    root: false,
  }
  // The empty selection item, the fractional line and the unknown view are dropped one by one,
  // while `root: false` has to survive as a real value.
  expect(parseDiffViewState({ ...state, selection: [...state.selection, {}], line: 2.5, view: 'x' })).toEqual(state)
  expect(parseDiffViewState({ ...state, scope: { kind: 'commits', pick: { oldest: 'a1b2c3d' } } })).toBeUndefined()
  // Git would read such a name as an option, so a scope that carries it is refused, and the whole
  // state with it.
  expect(parseDiffViewState({ ...state, scope: run('--output=x') })).toBeUndefined()
})

const order = [{ n: 0 }, { n: 1 }, { n: 2 }]
// The second case shows that a row added with meta goes to the end, whatever its place in the
// order. In the last, 1 - 2 is before the first row, so the selection stays.
test.each<[ListSelectionAction<{ n: number }>, number[]]>([
  [{ type: 'activate', key: { n: 0 }, modifiers: { shift: true }, order }, [0, 1]],
  [{ type: 'activate', key: { n: 0 }, modifiers: { meta: true }, order }, [1, 0]],
  [{ type: 'activate', key: { n: 1 }, modifiers: { meta: true }, order }, [1]],
  [{ type: 'step', delta: 1, order }, [2]],
  [{ type: 'step', delta: -2, order }, [1]],
])('from the middle row, %j', (action, selected) => {
  // The keys are new objects, equal to those in `order` only by value.
  const { selection } = listSelectionReducer({ selection: [{ n: 1 }], anchor: { n: 1 } }, action)
  expect(selection.map(({ n }) => n)).toEqual(selected)
})
