/*
 * Holds the keys to their exact order, since a changed order would still compile while
 * invalidations by a shorter key quietly miss their reads. Some tests compare keys as plain
 * arrays; others put them into a real page client and look at what an invalidation or a cancelled
 * read leaves behind.
 */
import { QueryObserver } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { cancelRead, createPageQueryClient } from './query-client.ts'
import { queryKeyMatchers, queryKeys } from './query-keys.ts'

const search = { matchCase: true, wholeWord: false, regex: false }
test.each([
  [{ kind: 'working' }, 'working/file/new\0old', 'working/search/q/true/false/false/changes'],
  [{ kind: 'base', baseSha: 'sha' }, 'base/file/sha/new\0old', 'base/search/sha/q/true/false/false/changes'],
  [{ kind: 'commit', hash: 'h' }, 'commit/h/file/new\0old', 'commit/h/search/q/true/false/false/changes'],
  [{ kind: 'range', from: 'a', to: 'b' }, 'range/a/b/file/new\0old', 'range/a/b/search/q/true/false/false/changes'],
] as const)('diffs of %o', (target, file, found) => {
  // The path brings a slash of its own, which is why two follow `git` in the joined text.
  const start = 'git//repo/diff/'
  expect(queryKeys.gitDiffFile('/repo', target, { path: 'new', oldPath: 'old' }).join('/')).toBe(start + file)
  expect(queryKeys.gitDiffSearch('/repo', target, 'q', search).join('/')).toBe(start + found)
})

test('the same files of two commits are two reads', () => {
  const keyOf = (hash: string) => queryKeys.gitFileContents('/repo', { kind: 'commit', hash, files: [{ path: 'a' }] })
  expect(keyOf('1')).not.toEqual(keyOf('2'))
})

test('the start of a family reaches all its keys, and no key of another family', () => {
  const queryClient = createPageQueryClient()
  const keys = {
    asked: queryKeys.worktreeCorrelations('r', 'w', 't'),
    askedByNobody: queryKeys.worktreeCorrelations('r', 'w', undefined),
    deletionGuard: queryKeys.worktreeDeletionGuard('r', 'w'),
  }
  for (const key of Object.values(keys)) queryClient.setQueryData(key, 'data')
  // Nothing has to be awaited: the entries are marked before the call returns, and only reading
  // anew would take time.
  void queryClient.invalidateQueries({ queryKey: queryKeys.worktreeCorrelationsRoot() })
  const invalidated = Object.entries(keys).filter(([, key]) => queryClient.getQueryState(key)?.isInvalidated)
  expect(invalidated.map(([name]) => name)).toEqual(['asked', 'askedByNobody'])
})

test('a matcher reads back what a key was made from, and nothing from others', () => {
  const { worktreeCorrelationsRoot, subagentPanel, sessionStream } = queryKeyMatchers
  expect(worktreeCorrelationsRoot.parse(queryKeys.worktreeCorrelations('r', 'w', null))).toEqual({
    repoId: 'r',
    worktreeId: 'w',
    askedBy: null,
  })
  expect(subagentPanel.parse(queryKeys.subagentPanel('s', 'call'))).toEqual({ sessionId: 's', toolCallId: 'call' })
  expect(subagentPanel.match(queryKeys.subagentPanels('s'))).toBe(false)
  expect(sessionStream.parse(queryKeys.sessionStreamAnchored('s'))).toBeUndefined()
})

test('every family has keys of its own', () => {
  // Left out are names that answer the start of other keys and so may equal them, and the diffs,
  // which need a source object in place of a letter. The others get the same four letters, so
  // equal results mean that two families share an entry.
  const makers = Object.entries(queryKeys).filter(([name]) => !/(Root|Prefix|All|Provider|Of|s)$|^gitDiff/.test(name))
  const keys = makers.map(([, make]) => JSON.stringify((make as (...args: unknown[]) => unknown)('a', 'b', 'c', 'd')))
  expect(keys.filter((key, index) => keys.indexOf(key) !== index)).toEqual([])
})

test('a cancelled read keeps what was written meanwhile, and has not failed', async () => {
  const queryClient = createPageQueryClient()
  const queryKey = queryKeys.sleepBlockingStatus()
  const answer = Promise.withResolvers<string>()
  const queryFn = () => answer.promise
  // Subscribing begins the read, which then hangs on `answer` until the test resolves it.
  new QueryObserver(queryClient, { queryKey, queryFn }).subscribe(() => {})
  queryClient.setQueryData(queryKey, 'new')
  await cancelRead(queryClient, queryKey)
  answer.resolve('old')
  // Runs after the waiting promise callbacks, so the late answer has had its chance to overwrite
  // `new`.
  await new Promise((resolve) => setImmediate(resolve))
  expect(queryClient.getQueryState(queryKey)).toMatchObject({ data: 'new', status: 'success', fetchStatus: 'idle' })
})
