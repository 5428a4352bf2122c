/*
 * Checks the logic behind the changes panel without rendering it: its stored state, staging,
 * discarding, commit failures and the rows of its list. Working trees are written as names with
 * spaces between them, which `statusOf` turns into a status and `modelOf` into a staging model.
 * `openService` puts the real staging service over a fake git and records what it says and which
 * edits it drops. Texts come from the English translator, so the expected sentences are literal.
 */
import { expect, test, vi } from 'vitest'
import type { StatusAnswer } from '#common/git/status.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { findCommitBlock, readCommitFailure } from './commit/commit-failure.ts'
import { createNoticeGate, type FailureNotice } from './commit/notice-gate.ts'
import { rowMenu } from './list/row-actions.ts'
import { addIndexOnlyFiles, addListedFiles } from './list/scope-rows.ts'
import { createPanelState, parseChangesPanelState, reducePanelState } from './panel-state.ts'
import { planDiscard, readDiscardFacts, splitDiscard } from './staging/discard-plan.ts'
import { discardText, stageText } from './staging/result-texts.ts'
import { buildStagingModel, createStageStates, narrowStaging } from './staging/staging-model.ts'
import { createStagingService } from './staging/staging-service.ts'
import { dropQuestionsOf, type WorkingTreeState } from './staging/working-tree-state.ts'

const sha = 'a1b2c3d'
/**
 * Splitting an empty string gives one empty name, which the filter takes out, so '' stands for no
 * files.
 */
const files = (names: string) =>
  names
    .split(' ')
    .filter(Boolean)
    .map((path) => ({ path, status: 'modified' as const }))

/**
 * Names are separated by spaces. One that is both in `staged` and `unstaged` is a file that was
 * edited again after staging.
 */
interface Changes {
  staged?: string
  unstaged?: string
  untracked?: string
  conflicted?: string
  /** The folders with the number of their files. */
  folders?: Record<string, number | null>
}

/**
 * The cast lets a status have only the fields that these tests need. Every file is 'modified' and
 * every conflict 'both-modified', so a test that needs another kind writes it out itself.
 */
const statusOf = ({ staged = '', unstaged = '', untracked = '', conflicted = '', folders = {} }: Changes) =>
  ({
    staged: files(staged),
    unstaged: files(unstaged),
    untracked: files(untracked).map(({ path }) => path),
    conflicted: files(conflicted).map(({ path }) => ({ path, kind: 'both-modified' })),
    untrackedFolders: Object.entries(folders).map(([path, fileCount]) => ({ path, fileCount })),
    canTrash: true,
  }) as unknown as StatusAnswer
const modelOf = (changes: Changes) => buildStagingModel(statusOf(changes))

test('a panel that was stored comes back whole, or not at all', () => {
  // Valid but for its filter, which is longer than the limit of 500. Each call of `parse` then
  // changes one thing or two.
  const state = { ...createPanelState({ kind: 'working' }), filter: 'x'.repeat(900) }
  const parse = (change: object) => parseChangesPanelState({ ...state, ...change })
  // The filter is cut, not refused, and opens the search although `searchOpen` was stored as
  // false: otherwise nobody would see why files are missing.
  expect(parse({})).toMatchObject({ filter: 'x'.repeat(500), searchOpen: true })
  // The scope is 'working' here, and all files go with the scope 'all' only.
  expect(parse({ treeMode: 'all-files' })).toBeUndefined()
  expect(parse({ scope: { kind: 'commits', pick: { oldest: sha, newest: '--all' } } })).toBeUndefined()
  expect(parse({ runAnchor: 3 })).toBeUndefined()
  // A held state is no reason to refuse the rest. `heldFiles` has a scope that can't be read, and
  // `heldChanges` is valid but has no place while the changes are shown, so both become null.
  expect(parse({ heldFiles: { scope: {} }, heldChanges: state })).toMatchObject({ heldFiles: null, heldChanges: null })
})

test('each mode comes back as it was left, and all files go with all changes', () => {
  const scope = { kind: 'commits', pick: { oldest: sha, newest: sha } } as const
  const before = { ...createPanelState(scope), activeFile: 'a.ts' }
  // Nothing is held for all files yet, so the mode begins with the scope 'all' and no active file,
  // and what was there moves to `heldChanges`.
  const all = reducePanelState(before, { type: 'set-tree-mode', treeMode: 'all-files' })
  expect(all).toMatchObject({ scope: { kind: 'all' }, activeFile: null, heldChanges: { scope, activeFile: 'a.ts' } })
  const opened = reducePanelState(all, { type: 'set-active-file', path: 'b.ts' })
  // The two swap: 'a.ts' returns with its commits, and 'b.ts' waits in `heldFiles`.
  const back = reducePanelState(opened, { type: 'set-tree-mode', treeMode: 'changed' })
  expect(back).toMatchObject({ scope, activeFile: 'a.ts', heldFiles: { activeFile: 'b.ts' }, heldChanges: null })
  // A scope other than 'all' leaves the all-files mode by itself.
  expect(reducePanelState(opened, { type: 'set-scope', scope: { kind: 'working' } }).treeMode).toBe('changed')
})

test('a search that is closed hides no file any more', () => {
  const searching = { ...createPanelState({ kind: 'all' }), searchOpen: true, filter: 'cart' }
  const closed = reducePanelState(searching, { type: 'set-search-open', open: false })
  expect(closed).toMatchObject({ searchOpen: false, filter: '' })
})

test('a folder is as staged as the files below it', () => {
  const model = modelOf({
    staged: 'a/x a/y b/x',
    unstaged: 'a/y',
    untracked: 'b/z',
    folders: { 'many/': 300, 'odd/': null },
  })
  // Four different files, a/x, a/y, b/x and b/z, and the 300 of many/ make 304; a/y counts once
  // although it is on both sides. The folder without a number adds nothing and is named apart.
  expect([model.stagedCount, model.total, model.uncountedFolders]).toEqual([3, 304, ['odd/']])
  // The set has the paths that git is working on.
  const stateOf = createStageStates(model, new Set(['b/z']))
  const read = (path: string) => {
    const { paths, checked, partly, busy } = stateOf(path)
    return [paths.join(' '), checked, partly, busy]
  }
  expect(read('a/x')).toEqual(['a/x', true, false, false])
  // Staged and edited again, so a single file can be mixed as well.
  expect(read('a/y')).toEqual(['a/y', 'mixed', true, false])
  // b/x is staged and b/z is not, which makes the folder mixed, and one busy file makes all of it
  // busy.
  expect(read('b/')).toEqual(['b/x b/z', 'mixed', true, true])
  expect(read('many/')).toEqual(['many/', false, false, false])
  // Only the folder's listing names it.
  expect(read('many/3.txt')).toEqual(['many/3.txt', false, false, false])
  // A file without a change has no paths, so there is nothing to stage for it.
  expect(read('clean.ts')).toEqual(['', false, false, false])
  // A filter shows less, and what is hidden is not meant.
  const narrowed = createStageStates(
    narrowStaging(model, (path) => path.endsWith('x')),
    new Set(),
  )
  // With a/y hidden, the folder stands for a/x alone and is checked, where the whole model would
  // make it mixed.
  expect(narrowed('a/')).toMatchObject({ paths: ['a/x'], checked: true })
})

// One path is told by its name and more by their number. A folder without a count would make that
// number wrong, so the text names the folder instead, and a second one becomes "other folders".
test.each([
  [{ verb: 'stage', everything: false, count: 1, path: 'a', uncounted: [] }, 'Staged a'],
  [{ verb: 'stage', everything: false, count: 1, path: 'm/', uncounted: ['m/'] }, 'Staged m/'],
  [{ verb: 'unstage', everything: true, count: 3, path: 'a', uncounted: [] }, 'Unstaged 3 files'],
  [
    { verb: 'stage', everything: true, count: 3, path: 'a', uncounted: ['m/'] },
    'Staged all changes, including all files in m/',
  ],
  [
    { verb: 'stage', everything: false, count: 3, path: 'a', uncounted: ['m/', 'n/'] },
    'Staged the selected files, including all files in m/ and other folders',
  ],
] as const)('%j is told as "%s"', (result, text) => {
  expect(stageText(t, result)).toBe(text)
})

// A single selected file changes nothing: the button still means all unstaged changes. From two on
// the selection comes first and the unstaged changes become the alternative; of 'a b b gone' the
// double and the unlisted name fall out. A conflict blocks the button even when its file isn't
// listed, though the plan is still made.
test.each([
  { name: 'staged and edited again', changes: { staged: 'a', unstaged: 'a' }, listed: 'a', primary: ['unstaged', 'a'] },
  { name: 'only staged', changes: { staged: 'a b' }, listed: 'a b', primary: ['staged', 'a b'] },
  { name: 'one selected', changes: { unstaged: 'a b' }, listed: 'a b', selected: 'a', primary: ['unstaged', 'a b'] },
  {
    name: 'two selected',
    changes: { staged: 'a', unstaged: 'b c' },
    listed: 'a b c',
    selected: 'a b b gone',
    primary: ['selected', 'a b'],
    alt: ['unstaged', 'b c'],
  },
  {
    name: 'a conflict elsewhere',
    changes: { unstaged: 'a', conflicted: 'x' },
    listed: 'a',
    primary: ['unstaged', 'a'],
    blocked: 'conflicted',
  },
  { name: 'nothing', changes: {}, listed: '', blocked: 'empty' },
])('the discard button with $name', ({ changes, listed, selected = '', primary, alt, blocked = null }) => {
  const split = (text: string) => text.split(' ').filter(Boolean)
  const plan = planDiscard({
    listed: split(listed),
    selected: split(selected),
    staging: modelOf(changes),
    isBusy: false,
  })
  const read = (choice: typeof plan.primary) => choice && [choice.scope, choice.paths.join(' ')]
  // A row leaves out what it doesn't expect, and the plan has null there.
  expect([read(plan.primary), read(plan.alt), plan.blocked]).toEqual([primary ?? null, alt ?? null, blocked])
})

test('discarding leaves what was staged of a file that has more, and takes it of one that has not', () => {
  const staging = modelOf({ staged: 'both staged', unstaged: 'both plain', untracked: 'new', folders: { 'm/': 4 } })
  const paths = ['both', 'staged', 'plain', 'new', 'm/']
  // A file with changes on both sides goes with the unstaged group, which keeps its staged part.
  // Only a file with nothing but staged changes goes with the other.
  expect(splitDiscard(staging, paths)).toEqual([
    { kind: 'unstaged', paths: ['both', 'plain', 'new', 'm/'] },
    { kind: 'staged', paths: ['staged'] },
  ])
  // Four files and the 4 of m/ make 8, and `untracked` is `new` with those 4. `both` keeps its
  // staged part, `staged` loses it.
  expect(readDiscardFacts(staging, paths)).toMatchObject({
    kind: 'all',
    count: 8,
    keepStaged: 1,
    loseStaged: 1,
    untracked: 5,
  })
  expect(readDiscardFacts(staging, ['both']).kind).toBe('unstaged')
  expect(readDiscardFacts(staging, ['staged'])).toMatchObject({ kind: 'staged', added: 0 })
  // Written by hand because `files` knows only 'modified', and `added` counts files that are new
  // in the index.
  const withNew = buildStagingModel({ ...statusOf({}), staged: [{ path: 'created', status: 'added' }] })
  expect(readDiscardFacts(withNew, ['created'])).toMatchObject({ kind: 'staged', added: 1 })
  expect(discardText(t, 'unstaged', { count: 2, path: 'a', uncounted: [] })).toBe(
    'Discarded unstaged changes to 2 files',
  )
})

/**
 * `git` needs only the methods that a test expects to be called. The names in `edited` serve both
 * as open edits and as unsaved ones. Messages land in `said` in their order, with a prefix for
 * warnings and errors.
 */
function openService(changes: Changes, git: Record<string, unknown>, edited: string[] = []) {
  const said: string[] = []
  const dropped: string[] = []
  const state = createPageValue<WorkingTreeState>({
    busy: [],
    isCommitting: false,
    pending: { discard: null, delete: null, resolve: null, replace: null, amend: null, trashFailed: null },
  })
  const service = createStagingService({
    git: git as never,
    repoPath: '/r',
    owner: 'p',
    state,
    // The status stays as it began, whatever the fake git was told to do.
    readStatus: () => statusOf(changes),
    refreshStatus: async () => {},
    readSeen: () => undefined,
    edits: {
      editedItems: () => edited.map((path) => ({ itemId: path, path, isSaving: false })),
      // Only recorded: the edit stays in `editedItems`, so a later step still finds it.
      dropPaths: (paths) => void dropped.push(...paths),
    },
    listUnsaved: () => edited.map((path) => ({ path })),
    t,
    say: (text) => said.push(text),
    warn: (text) => said.push(`warning: ${text}`),
    fail: (text) => said.push(`error: ${text}`),
  })
  return { service, state, said, dropped }
}

test('an empty list stages nothing, and a file with an unsaved edit waits for it', async () => {
  const stage = vi.fn<() => Promise<string[]>>(async () => [])
  const { service, said } = openService({ unstaged: 'a b' }, { stage }, ['b'])
  // An empty list is not the same as no list: it neither calls git nor says anything, while the
  // next call without a list means all changes.
  await service.stage([])
  await service.stage()
  expect([stage.mock.calls, said]).toEqual([[], ['warning: Save or discard your edit to b first']])
  // The edit to b doesn't hold up a, since only the paths asked for are looked at.
  await service.stage(['a'])
  expect([stage.mock.calls, said.at(-1)]).toEqual([[['/r', ['a']]], 'Staged a'])
  // Git's answer names what it left out, here without the slash that the request has.
  stage.mockResolvedValue(['tool'])
  await service.stage(['tool/'])
  expect(said).toContain('warning: The files of tool are not staged: it is a repository of its own')
})

test('what the bin refuses is offered for good, and only edits of files that are gone are given up', async () => {
  // `remaining` has what is still there after the refusal. The 3 is no path and must be dropped on
  // reading.
  const refusal = new CodedError('TRASH_FAILED', 'No room', { data: { remaining: ['b', 3] } })
  // Only the first call is refused; those after it succeed.
  const discard = vi.fn<() => Promise<unknown>>().mockRejectedValueOnce(refusal).mockResolvedValue({ trashed: false })
  const { service, state, said, dropped } = openService({ unstaged: 'a b', staged: 'c' }, { discard }, ['a', 'b', 'c'])
  service.askToDiscard(['a', 'b', 'c'])
  await service.discard(state.read().pending.discard!.data, false)
  // a is gone, so its edit is given up. b was refused and c never reached, so their edits stay,
  // and a question takes the place of a message.
  expect([dropped, said]).toEqual([['a'], []])
  const failed = state.read().pending.trashFailed!.data
  // b comes from the refusal, c from the staged group whose turn hadn't come.
  expect(failed.paths).toEqual(['b', 'c'])
  await service.finishWithoutBin(failed)
  // The first call is the refused one. The rest goes group by group again, now with `permanent`.
  expect(discard.mock.calls.slice(1)).toEqual([
    ['/r', ['b'], { kind: 'unstaged', permanent: true }],
    ['/r', ['c'], { kind: 'staged', permanent: true }],
  ])
  // Two files, not three: a was gone before this step. An empty `busy` shows that no path stays
  // locked after the failure.
  expect([dropped, said, state.read().busy]).toEqual([['a', 'b', 'c'], ['Discarded 2 files'], []])
})

test('conflicted files are checked for markers before they count as resolved', async () => {
  const stage = vi.fn<() => Promise<string[]>>(async () => [])
  // The first check finds markers in x, the later ones find none.
  const conflictMarkers = vi
    .fn<() => Promise<unknown>>()
    .mockResolvedValueOnce([{ path: 'x', state: 'markers' }])
    .mockResolvedValue([{ path: 'x', state: 'clean' }])
  const { service, state, said } = openService({ conflicted: 'x y' }, { stage, conflictMarkers })
  await service.toggle(['x'])
  // Markers hold back staging and raise a question about the one marked file instead.
  expect([stage.mock.calls.length, state.read().pending.resolve?.data.marked.length]).toEqual([0, 1])
  // 'p' is the owner that `openService` gives, so the question goes with its owner.
  expect(dropQuestionsOf(state.read().pending, 'p').resolve).toBeNull()
  await service.toggle(['x', 'y'])
  expect(said).toEqual(['Marked 2 files as resolved'])
})

// The rows also fix which reason comes first: with conflicts, a merge and nothing staged, the
// conflicts are told. Amending needs nothing staged, and a message of white space counts as none.
test.each([
  { facts: { conflicted: 'x', unstaged: 'a' }, operation: 'merge', reason: 'conflicts' },
  { facts: { staged: 'a' }, operation: 'merge', reason: 'operation' },
  { facts: { unstaged: 'a' }, reason: 'staged' },
  { facts: { unstaged: 'a' }, amends: true, reason: undefined },
  { facts: { staged: 'a' }, message: ' \n', reason: 'message' },
  { facts: { staged: 'a' }, hasUnsavedEdits: true, reason: 'dirty' },
  { facts: { staged: 'a' }, reason: undefined },
] as const)('$facts is blocked by $reason', ({ facts, reason, ...more }) => {
  // Nothing here blocks a commit, so a row is blocked only by its own facts and by what `more`
  // overrides.
  const rest = { isStaging: false, operation: undefined, hasUnsavedEdits: false, message: 'm', amends: false }
  expect(findCommitBlock({ ...rest, staging: modelOf(facts), ...more })?.reason).toBe(reason)
})

test('a failed commit is read by its code', () => {
  const read = (code: string, data?: unknown) => readCommitFailure(t, new CodedError(code, 'No', { data }))
  // Output that isn't text is read as empty, and the failure keeps its kind.
  expect(read('COMMIT_HOOK_FAILED', { output: 3 })).toEqual({ kind: 'hook-failed', output: '', truncated: false })
  // One code has two readings: with the path of a lock that was left behind, the message says what
  // to delete. A code without a reading of its own keeps the error's message.
  expect([read('INDEX_LOCKED'), read('INDEX_LOCKED', { leftLock: '/r/index.lock' }), read('GPG_FAILED')]).toEqual([
    { kind: 'index-locked' },
    { kind: 'other', message: expect.stringContaining('delete /r/index.lock') },
    { kind: 'other', message: 'No' },
  ])
})

test('a notice waits for the focus, and only the newest of a worktree shows, unless its form is in sight by then', () => {
  let isFocused = false
  const [parked, shown, listeners] = [new Set(['w', 'v']), [] as string[], new Set<() => void>()]
  const gate = createNoticeGate({
    isFocused: () => isFocused,
    // Answers the function that takes the listener away again, as the gate needs it to stop
    // listening.
    onFocusChange: (listener) => (listeners.add(listener), () => listeners.delete(listener)),
    isParked: (id) => parked.has(id),
    show: ({ branch }) => shown.push(branch),
  })
  const notice = (worktreeResourceId: string, branch: string): FailureNotice => ({
    worktreeResourceId,
    branch,
    failure: { kind: 'index-locked' },
    showForm: null,
  })
  for (const each of [notice('w', 'old'), notice('w', 'new'), notice('v', 'seen')]) gate.raise(each)
  // Three notices wait behind a single listener, and nothing shows without the focus.
  expect([shown, listeners.size]).toEqual([[], 1])
  // Whether a form is out of sight is asked when the focus comes, not when the notice is raised,
  // so v's notice is dropped.
  parked.delete('v')
  isFocused = true
  // A listener may remove itself during this loop, which a Set allows.
  for (const listener of listeners) listener()
  expect([shown, listeners.size]).toEqual([['new'], 0])
})

test('a list has conflicted files and staged changes that git leaves out, and the files of folders that are shown', () => {
  const known = [{ path: 'a.txt', status: 'modified' as const, hunks: [] }]
  const conflicted = [
    { path: 'B.txt', kind: 'both-deleted' as const },
    { path: 'c.txt', kind: 'deleted-by-us' as const },
  ]
  // Only staged changes that the working tree has undone or changed since are added: back.txt and
  // gone.txt have an unstaged side, late.txt has none and is left out.
  const staged = ['a.txt', 'back.txt', 'gone.txt', 'late.txt'].map((path) => ({ path, status: 'added' as const }))
  const unstaged = [
    { path: 'back.txt', status: 'modified' as const },
    { path: 'gone.txt', status: 'deleted' as const },
    { path: 'saved.txt', status: 'modified' as const },
  ]
  // saved.txt isn't staged, so it isn't added either, and a.txt keeps its one known row. The
  // conflict kind decides the status: 'both-deleted' becomes deleted, 'deleted-by-us' modified.
  // Capitals sort first, so B.txt is before a.txt.
  expect(
    addIndexOnlyFiles(known, { conflicted, staged, unstaged }).map(({ path, status }) => `${path} ${status}`),
  ).toEqual(['B.txt deleted', 'a.txt modified', 'back.txt modified', 'c.txt modified', 'gone.txt deleted'])
  const summary = { files: known, untrackedFolders: [] }
  // The very same object, by which `useShownFiles` can tell that nothing was added.
  expect(addListedFiles(summary, new Map())).toBe(summary)
  // Of four entries one is left: a nested folder, a path outside m/ and a double are dropped.
  const listed = addListedFiles(summary, new Map([['m/', ['m/x', 'm/sub/', 'elsewhere', 'm/x']]]))
  expect(listed.files.map(({ path }) => path)).toEqual(['a.txt', 'm/x'])
})

// The row's path has forward slashes in both cases; the form of the worktree's path decides how
// the whole is written.
test.each([
  { worktreePath: '/home/ada/shop', copied: '/home/ada/shop/src/a.ts' },
  { worktreePath: 'C:\\Users\\Ada\\shop', copied: 'C:\\Users\\Ada\\shop\\src\\a.ts' },
])('a path is copied as its system writes it: $copied', ({ worktreePath, copied }) => {
  const menu = rowMenu(
    { kind: 'file', path: 'src/a.ts', file: { key: { path: 'src/a.ts', section: 'unstaged' } } },
    { t, actions: null, openInAction: null, worktreePath, selected: [], show: () => {}, hide: () => {} },
  )
  const entry = menu.flatMap(({ items }) => items).find(({ id }) => id === 'copy-path')
  // A missing entry, or one of another type, gives false and fails the comparison.
  expect(entry?.type === 'copy' && entry.text()).toBe(copied)
})
