/*
 * Checks the tree's model without a page: the order of paths and rows, the building and flattening
 * of trees, summaries, listings, reveal plans and type-ahead. Input is mostly written as names
 * parted by blanks, which `keys` turns into file keys. `describe` and `draw` go the other way and
 * turn results into one line of text, so that a whole order or tree can be compared at once. The
 * tests share these helpers but no state.
 */
import { expect, test, vi } from 'vitest'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import { buildTree, flattenTree, type FolderFacts, type TreeNode } from './build-tree.ts'
import { summarizeFolders } from './folder-summaries.ts'
import { expandListedFolders, placeFoldersInList, type ListingEntry } from './listed-folders.ts'
import { comparePaths } from './path-order.ts'
import { planReveal } from './reveal.ts'
import { createPathFilter, orderRows, resolveSelection } from './tree-rows.ts'
import { createTypeAhead } from './type-ahead.ts'

/**
 * Splitting a text without names still yields one blank entry. The filter drops it, so that such a
 * text means no files.
 */
const keys = (names: string, section = 'working'): FileKey[] =>
  names
    .split(' ')
    .filter(Boolean)
    .map((path) => ({ path, section }))
/**
 * Leaves out the section that `keys` gives by default, so an expected text names a section just
 * where it differs, as in `u(untouched)`.
 */
const describe = (rows: readonly FileKey[]) =>
  rows.map(({ path, section }) => (section === 'working' ? path : `${path}(${section})`)).join(' ')

/** `a/{b.ts}`: what the tree shows when all of it is open. */
const draw = (nodes: readonly TreeNode[]): string =>
  nodes
    .map((node) =>
      node.kind === 'directory'
        ? `${node.name}{${draw(node.children)}}`
        : node.kind === 'outcome'
          ? `<${node.outcome}>`
          : node.name,
    )
    .join(' ')

// `src/lib/y.ts` and `src/x.ts` agree on `src/`. Behind it the first still has a slash and the
// second has none, so the one in the sub-folder comes first, though `x` and `lib` would sort that
// way by name too. `a2.ts` before `a10.ts` shows that digits count as a number.
test('paths stand as the tree shows them: folders first, numbers by their value', () => {
  const paths = ['b.ts', 'a10.ts', 'a2.ts', 'src/x.ts', 'src/lib/y.ts', 'lib/', 'a.ts']
  expect(paths.toSorted(comparePaths)).toEqual(['lib/', 'src/lib/y.ts', 'src/x.ts', 'a2.ts', 'a10.ts', 'a.ts', 'b.ts'])
})

// In the first case `z` is missing from the three paths and stands at index 3 of the changed
// files, so its rank is 3 + 3 = 6, behind the ranks 0 to 2 of the others. In `all-files` the paths
// decide: `gone` gets no row, and `a`, which has no change, gets the untouched section.
test.each([
  { mode: 'changed', changed: 'c a b z', paths: 'a b c', expected: 'a b c z' },
  { mode: 'changed', changed: 'c a', paths: '', expected: 'c a' },
  { mode: 'changed', changed: 'CA.ts b.ts', filter: ' ca ', paths: '', expected: 'CA.ts' },
  { mode: 'all-files', changed: 'b gone', paths: 'a b', expected: 'a(untouched) b' },
  { mode: 'all-files', changed: 'b', paths: '', expected: '' },
] as const)(
  'in the mode $mode, "$changed" beside "$paths" is "$expected"',
  ({ mode, changed, paths, expected, ...more }) => {
    // One case alone has a `filter`, and the type lets it be read only after the `in` check.
    const passes = createPathFilter(('filter' in more && more.filter) || '')
    expect(describe(orderRows({ mode, passes }, keys(changed), paths.split(' ').filter(Boolean)))).toBe(expected)
  },
)

// The steps of falling back, in order: a row of the same path in another section, the first row
// that isn't untouched, the first row of whatever kind. Without rows the selection stays as it
// was, so a list that is empty for a moment doesn't lose it.
test.each([
  { selected: [{ path: 'a', section: 'all' }], rows: keys('a b'), expected: 'a' },
  { selected: keys('x'), rows: [...keys('u', 'untouched'), ...keys('b')], expected: 'b' },
  { selected: keys('x'), rows: keys('u', 'untouched'), expected: 'u(untouched)' },
  { selected: keys('x'), rows: [], expected: 'x' },
])('a selection becomes "$expected" under new rows', ({ selected, rows, expected }) => {
  expect(describe(resolveSelection(selected, rows))).toBe(expected)
})

// Braces mark a directory node, so `b` without them is a node of another kind that still stands
// among the folders. `x{y} x` works because a folder's id ends in a slash and the file's doesn't.
// `dist{}` is a directory that has no children yet.
test.each<{ name: string; files: string; folders?: FolderFacts[]; expected: string }>([
  { name: 'folders without files of their own share a row', files: 'a/b/c/x a/b/c/y', expected: 'a/b/c{x y}' },
  { name: 'a file ends the row', files: 'a/x a/b/c/y', expected: 'a{b/c{y} x}' },
  { name: 'a file may have the name of a folder that took its place', files: 'x x/y', expected: 'x{y} x' },
  { name: 'an untracked repository has one row, among the folders', files: 'a/x b/ c/d/ e', expected: 'a{x} b c{d} e' },
  {
    name: 'a folder that was listed says what came of it',
    files: 'a/x',
    folders: [{ path: 'a/b/', outcome: { outcome: 'empty' } }],
    expected: 'a{b{<empty>} x}',
  },
  {
    name: 'an ignored folder keeps a row of its own, and a tracked one joins',
    files: '',
    folders: [
      { path: 'a/dist/', onDemand: { state: 'unloaded', joins: false } },
      { path: 'b/src/', onDemand: { state: 'unloaded', joins: true } },
    ],
    expected: 'a{dist{}} b/src{}',
  },
])('$name', ({ files, folders, expected }) => {
  expect(draw(buildTree(files.split(' ').filter(Boolean), folders).roots)).toBe(expected)
})

// `a/b/` is closed, so its row is there but `a/b/y` has none. Positions count from 1 among
// siblings, while `parentIndex` is an index into the flat rows, with -1 at the top level.
test('only open folders show what they hold, and each row knows its place', () => {
  const { roots } = buildTree(['a/x', 'a/b/y', 'z'])
  const rows = flattenTree(roots, ({ id }) => id === 'a/')
  expect(
    rows.map(({ node, depth, posInSet, setSize, parentIndex }) => [node.id, depth, posInSet, setSize, parentIndex]),
  ).toEqual([
    ['a/', 0, 1, 2, -1],
    ['a/b/', 1, 1, 2, 0],
    ['a/x', 1, 2, 2, 0],
    ['z', 0, 2, 2, -1],
  ])
})

// The tree is built from `a/y` alone, so `a/new/x` has no node of its own in either run. While the
// folder is unloaded the file counts toward `a/new/` and then `a/`; once it is loaded, neither
// gets a summary.
test('files that a folder does not show yet count toward it; once it is read, their own rows do', () => {
  const files = [{ path: 'a/new/x', additions: 2, status: 'added' }]
  const sumUp = (state: 'unloaded' | 'loaded') => {
    const tree = buildTree(['a/y'], [{ path: 'a/new/', onDemand: { state, joins: false } }])
    return [...summarizeFolders(tree, files).keys()]
  }
  expect([sumUp('unloaded'), sumUp('loaded')]).toEqual([['a/new/', 'a/'], []])
})

// Covers a folder that was read, one that was cut off, one that failed and is being fetched again,
// and one that holds just a symlink and so counts as empty.
test('listings lead from folder to folder, as far as they were read', () => {
  const listings = new Map<string, ListingEntry>([
    ['out/', { listing: { files: ['a.js'], folders: ['deep', 'more', 'none'], symlinks: ['link'] } }],
    ['out/deep/', { listing: { files: ['b.js'], folders: [], symlinks: [], truncated: true } }],
    ['out/more/', { threw: true, fetching: true }],
    ['out/none/', { listing: { files: [], folders: [], symlinks: ['only'] } }],
  ])
  // `out/more/hidden` lies in a folder that hasn't been read, so it stays out of `paths`; `known`
  // lies in no listed folder and is added at the end.
  const { paths, folders, flatPaths, unread } = expandListedFolders(['out/', '.env'], listings, {
    extraPaths: ['out/more/hidden', 'known'],
  })
  expect(paths).toEqual(['out/a.js', 'out/deep/b.js', '.env', 'known'])
  expect([flatPaths, unread]).toEqual([['.env'], ['out/more/']])
  expect(folders.slice(1)).toEqual([
    { path: 'out/deep/', topmost: false, state: 'loaded', outcome: 'cut-off', cutOffCount: 1 },
    { path: 'out/more/', topmost: false, state: 'loading', retrying: true },
    { path: 'out/none/', topmost: false, state: 'loaded', outcome: 'empty' },
  ])
})

test('in a list, a folder stands before the first file that comes after it', () => {
  const list = placeFoldersInList([{ path: 'a/x' }, { path: 'c' }], [{ path: 'b/' }])
  expect(list.map(({ path }) => path)).toEqual(['a/x', 'b/', 'c'])
})

// `a/new/y` has no node in these trees, so the state of `a/new/` decides. Unloaded means waiting,
// and asking unless that was done before. Failed means landing on the folder itself, with just
// `a/` to open. Loaded means that the file isn't there, so the request is dropped.
test.each([
  { path: 'a/x', state: 'loaded', expected: { kind: 'land', target: 'a/x', chain: ['a/'] } },
  {
    path: 'a/new/y',
    state: 'unloaded',
    expected: { kind: 'hold', folder: 'a/new/', chain: ['a/', 'a/new/'], ask: true },
  },
  {
    path: 'a/new/y',
    state: 'unloaded',
    asked: 'a/new/',
    expected: { kind: 'hold', folder: 'a/new/', chain: ['a/', 'a/new/'], ask: false },
  },
  { path: 'a/new/y', state: 'failed', expected: { kind: 'land', target: 'a/new/', chain: ['a/'] } },
  { path: 'a/new/y', state: 'loaded', expected: { kind: 'drop' } },
  { path: 'b/x', state: 'loaded', expected: { kind: 'drop' } },
] as const)('$path beside a folder that is $state', ({ path, state, expected, ...more }) => {
  const tree = buildTree(['a/x'], [{ path: 'a/new/', onDemand: { state, joins: false } }])
  expect(planReveal(tree, path, new Set('asked' in more && more.asked ? [more.asked] : []))).toEqual(expected)
})

test('typed letters lead to names, the same letter from one to the next, and a pause begins anew', () => {
  const names = ['Bar', 'beta', 'bank', 'alpha']
  // Starts on `alpha`, the last row, so that the first search has to wrap around to the top.
  let [current, time] = [3, 0]
  const typeAhead = createTypeAhead({
    isHotkey: ({ key }) => key === 'F2',
    onTyping: () => {},
    now: () => time,
  })
  const type = (key: string, pauseMs = 100, more = {}) => {
    // The clock is moved by hand: 100 ms is within the pause that type-ahead allows, and 900 ms is
    // beyond it.
    time += pauseMs
    const event = { key, altKey: false, ctrlKey: false, metaKey: false, preventDefault: vi.fn<() => void>(), ...more }
    const isTaken = typeAhead.handle(event, {
      current,
      count: 4,
      nameOf: (index) => names[index]!,
      moveTo: (index) => (current = index),
    })
    return isTaken && names[current]
  }
  // `b`, `bb` and `bbb` repeat one letter, so each press searches from the row after the current
  // one.
  expect([type('b', 900), type('b'), type('b')]).toEqual(['Bar', 'beta', 'bank'])
  // `ba` is a longer beginning rather than a repeat, so the search starts at the current row, and
  // `Bar` keeps its place.
  expect([type('b', 900), type('a')]).toEqual(['Bar', 'Bar'])
  expect([type(' ', 900), type('a', 900, { ctrlKey: true }), type('*', 900)]).toEqual([false, false, false])
  // A hotkey counts as taken but moves nothing, so the name is still that of the row before.
  expect(type('F2')).toBe('Bar')
  typeAhead.dispose()
})
