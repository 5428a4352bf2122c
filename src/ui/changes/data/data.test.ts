/*
 * Checks how the data layer of the changes view batches diff reads, tells unpushed commits,
 * follows expected outcomes, reads tracked folders, limits remote fetches and sorts paths into
 * worktrees. The backend is replaced by small fakes that count or record their calls, and the
 * store's timer by a function that the test runs itself. Promises that the test settles make calls
 * overlap in a known order.
 */
import { expect, test, vi } from 'vitest'
import type { DiffSource } from '#common/git/diffs.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { createDiffFileBatcher } from './diff-file-batches.ts'
import { createExpectedOutcomeStore } from './expected-outcomes.ts'
import { fetchDueRemotes } from './remote-fetches.ts'
import { readTrackedLevel, toRankedPaths } from './tracked-reads.ts'
import { unpushedCommitHashes } from './unpushed-commits.ts'
import { parseIdleDays } from './worktree-inventory.ts'
import { findCoveringPlace } from './worktree-places.ts'

const working: DiffSource = { kind: 'working' }
const emptyDiff = (path: string) => ({
  files: [{ path, status: 'modified' as const, additions: 1, deletions: 0, hunks: [] }],
})

test('diffs that are asked for together take one call for each 32 files of a source, and fail alone', async () => {
  const calls: string[] = []
  const batcher = createDiffFileBatcher(
    fakeClient({
      git: {
        async diffFiles(_repoPath, { source, files }) {
          calls.push(`${source.kind} ${files.length}`)
          if (source.kind === 'commit') throw new Error('unknown commit')
          const paths = files.map((file) => ('path' in file ? file.path : ''))
          // Leaves out the last file of its run, so the answers before it keep their places and
          // only `file69` goes without one.
          return paths.filter((path) => path !== 'file69').map(emptyDiff)
        },
      },
    }),
  )
  const ask = (path: string, source: DiffSource = working, signal?: AbortSignal) =>
    batcher.ask({ repoPath: '/a', source, file: { path } }, signal)
  const givenUp = new AbortController()
  const reads = Array.from({ length: 70 }, (_, index) => ask(`file${index}`))
  // Has the same key as the first read, so it shares that answer and adds no file to the calls.
  const again = ask('file0')
  const dropped = ask('unwanted', working, givenUp.signal)
  const ofCommit = ask('file0', { kind: 'commit', hash: 'h' })
  // Given up before anything is sent, so `unwanted` reaches no call.
  givenUp.abort(new Error('scrolled away'))
  const outcomes = await Promise.allSettled([...reads, again, dropped, ofCommit])
  // The 70 different files of the working tree make 32, 32 and 6. The commit is another source and
  // gets a call of its own.
  expect(calls).toEqual(['working 32', 'working 32', 'working 6', 'commit 1'])
  expect(outcomes[70]).toEqual({ status: 'fulfilled', value: emptyDiff('file0') })
  const failures = outcomes.flatMap((outcome, index) =>
    outcome.status === 'rejected' ? [[index, (outcome.reason as Error).message]] : [],
  )
  // Places 0 to 69 are the reads, 70 the repeated one, 71 the dropped one and 72 that of the
  // commit.
  expect(failures).toEqual([
    [69, 'The batched diff file read returned no answer'],
    [71, 'scrolled away'],
    [72, 'unknown commit'],
  ])
})

/**
 * Newest first, with `d` merging `x` into `c`. The tag on `x` has the upstream's name, but only
 * the remote ref on `c` counts: from there `c` and `b` are reached, which leaves `d` and `x`.
 */
const log = [
  { hash: 'd', parents: ['c', 'x'], refTypes: [] },
  { hash: 'x', parents: ['b'], refTypes: [{ name: 'origin/main', type: 'tag' as const }] },
  { hash: 'c', parents: ['b'], refTypes: [{ name: 'origin/main', type: 'remote' as const }] },
  { hash: 'b', parents: ['a'], refTypes: [] },
]
/**
 * `ahead` matters only where the log doesn't hold the upstream: then the first two commits are
 * taken.
 */
const onBranch = { detached: false, upstream: 'origin/main', ahead: 2 }
test.each([
  { name: 'what the upstream cannot reach', status: onBranch, expected: 'dx' },
  { name: 'nothing on a detached head', status: { ...onBranch, detached: true }, expected: '' },
  {
    name: 'everything when the upstream is gone',
    status: { ...onBranch, upstreamMissing: true as const },
    expected: 'dxcb',
  },
  {
    name: 'as many as are ahead of an upstream outside the log',
    status: { ...onBranch, upstream: 'origin/x' },
    expected: 'dx',
  },
])('unpushed are $name', ({ status, expected }) => {
  expect([...unpushedCommitHashes(log, status)].join('')).toBe(expected)
})

test('an expected outcome ends when it is seen, dismissed or overdue, and a failure stays', () => {
  // Holds the action of the latest timer, so calling it lets the time run out. Cancelling puts an
  // empty function in its place.
  let expire = () => {}
  const store = createExpectedOutcomeStore({
    after(action) {
      expire = action
      return () => void (expire = () => {})
    },
  })
  const id = store.begin('a', 'old tip')!
  // While one outcome is awaited, a second for the same key is refused and gets no id.
  expect(store.begin('a', 'other')).toBeUndefined()
  // Another value than the expected one settles nothing.
  store.settle('a', 'new tip')
  expect(store.read('a')).toMatchObject({ inFlight: true, expected: 'old tip' })
  store.settle('a', 'old tip')
  expect(store.read('a')).toBeUndefined()

  // The outcome was already seen, yet a failure reported late under its id is still kept, and time
  // running out doesn't remove it.
  store.fail('a', id, 'refused')
  expire()
  expect(store.read('a')).toMatchObject({ failure: 'refused', inFlight: false })
  store.dismissFailure('a')
  store.begin('a', 'old tip')
  expire()
  expect(store.read('a')).toBeUndefined()
})

test('an unchanged folder keeps its list, and is read whole when the list is gone', async () => {
  let reads = 0
  // Answers `unchanged` to the first three reads, even to the third, which knows no list. Only a
  // fourth read without a known list gets the files, so the last call below must ask twice.
  const answer: BackendClient['git']['readTrackedLevel'] = async (_path, folder, known) =>
    ++reads > 3 && known === undefined
      ? { snapshot: '2', folder, files: ['x'], folders: [] }
      : { snapshot: '2', folder, unchanged: true }
  const git = { readTrackedLevel: answer }
  const known = { snapshot: '1', folder: '', files: ['a'], folders: [] }
  expect(await readTrackedLevel(git, '/a', '', known)).toEqual({ ...known, snapshot: '2' })
  const current = { ...known, snapshot: '2' }
  // With the same snapshot the very same object comes back, not a copy.
  expect(await readTrackedLevel(git, '/a', '', current)).toBe(current)
  expect(await readTrackedLevel(git, '/a', '', undefined)).toMatchObject({ files: ['x'] })
  // The ranks cover only the first path; one without a rank counts as 0.
  expect(toRankedPaths('/a', ['a', 'b'], { snapshot: '1', ranks: [4], tracked: [true] }).rankOf.get('b')).toBe(0)
})

test('views fetch a repository once at a time, and unasked only now and then', async () => {
  // Stays open until both fetches have been asked for, so that they overlap.
  const answer = Promise.withResolvers<{ repoId: string; ok: boolean; reason?: string }[]>()
  const fetchRepoRemotes = vi.fn<BackendClient['git']['fetchRepoRemotes']>(() => answer.promise)
  const fetches = [
    ...fetchDueRemotes({ fetchRepoRemotes }, ['r'], false),
    ...fetchDueRemotes({ fetchRepoRemotes }, ['r'], true),
  ]
  expect(fetches).toHaveLength(2)
  answer.resolve([{ repoId: 'r', ok: false, reason: 'offline' }])
  await Promise.all(fetches)
  // A fetch that failed counts too: asking again unprompted right after it starts nothing.
  expect(fetchDueRemotes({ fetchRepoRemotes }, ['r'], false)).toEqual([])
  expect(fetchRepoRemotes).toHaveBeenCalledOnce()
  // A fetch that the person asks for doesn't wait for the next due time.
  await Promise.all(fetchDueRemotes({ fetchRepoRemotes }, ['r'], true))
  expect(fetchRepoRemotes).toHaveBeenLastCalledWith(['r'], 'user')
})

// A leading number is enough. Zero, negative numbers, other words and a missing setting fall back
// to 14.
test.each([
  ['21', 21],
  ['12 days', 12],
  ['0', 14],
  ['-3', 14],
  ['abc', 14],
  [undefined, 14],
])('worktrees are idle after %s: %d days', (text, days) => expect(parseIdleDays(text)).toBe(days))

// The innermost place wins. `/w/inner2` only begins like `/w/inner` and so belongs to `/w`;
// Windows paths match whatever their case and slashes.
test.each([
  ['/w/inner/src/a', '/w/inner'],
  ['/w/inner2', '/w'],
  ['/other', undefined],
  ['c:\\Repo\\a', 'C:/repo'],
])('%s lies in %s', (path, expected) => {
  const places = ['/w', '/w/inner', 'C:/repo'].map((place) => ({ path: place }))
  expect(findCoveringPlace(path, places)?.path).toBe(expected)
})
