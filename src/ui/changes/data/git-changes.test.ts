/*
 * Runs the git event slot on a real event hub, bridge and query client, with only the backend
 * client faked, and checks which mounted queries are read again. `startPage` wires these together,
 * and `show` mounts a query, lets its first read start and empties the log. What `reads` holds
 * after an event was therefore caused by that event. A test emits, waits for `settle` and then
 * compares, except where the effect is immediate.
 */
import { QueryObserver, type QueryKey } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import type { GitChangeScope, GitChangedEvent } from '#common/git/change-scopes.ts'
import type { WorktreeInspection } from '#common/git/worktree-inventory.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys, recoveryFamilies } from '#ui/foundation/cache/query-keys.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { startEventBridge } from '#ui/foundation/events/event-bridge.ts'
import { recoveryOf } from '#ui/foundation/events/lost-events.ts'
import followGitChanges from './git-changes.events.ts'
import { queryKeysForGitScope } from './git-scopes.ts'

/**
 * A timer fires after the promise callbacks already queued, so reads with a ready answer are
 * through by then.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))

function startPage() {
  const queryClient = createPageQueryClient()
  const { events, emit } = createEventHub()
  const visibility = { isVisible: () => true, onVisible: () => () => {} }
  startEventBridge({ slots: [followGitChanges], client: fakeClient({ events }), queryClient, visibility })
  const reads: string[] = []
  return {
    queryClient,
    reads,
    // The event is spread last, so a case can override path and scopes. Without an `origin` the
    // change counts as `any`, index included.
    change: (event: Partial<GitChangedEvent>) =>
      emit('git-changed', { repoPath: '/a', scopes: ['working-tree'], ...event }),
    emit,
    async show(name: string, queryKey: QueryKey, options: { files?: string[]; read?: () => Promise<unknown> } = {}) {
      const queryFn = () => {
        reads.push(name)
        // The count merely serves as an answer, since a query function may not answer undefined.
        return options.read?.() ?? reads.length
      }
      const meta = options.files && { files: options.files }
      // Subscribing makes the query active and starts its first read. Nobody unsubscribes, so it
      // stays active for the rest of the test.
      new QueryObserver(queryClient, { queryKey, queryFn, meta }).subscribe(() => {})
      await settle()
      // Emptied in place, because the page has handed out this very array.
      reads.length = 0
    },
  }
}

test('only what a change makes untrue is read again', async () => {
  const page = startPage()
  const working = { kind: 'working' } as const
  await page.show('status', queryKeys.gitStatus('/a'))
  await page.show('other worktree', queryKeys.gitStatus('/b'))
  await page.show('written', queryKeys.gitDiffFile('/a', working, { path: 'src/x' }), { files: ['src/x'] })
  await page.show('untouched', queryKeys.gitDiffFile('/a', working, { path: 'y' }), { files: ['y'] })
  // The same file as in `untouched`, but from a commit: it appears in none of the expected lists,
  // as commits don't change.
  await page.show('commit', queryKeys.gitDiffFile('/a', { kind: 'commit', hash: 'h' }, { path: 'y' }), { files: ['y'] })
  await page.show('log', queryKeys.gitLogScoped('/a', 9, null, false, null, false, null))

  // In the first case `src` covers `src/x` but not `y`, and `status` names no files, so it always
  // counts. `worktree-state` reads `untouched` despite its paths, because paths narrow only pure
  // `working-tree` changes. The expected names are in alphabetical order to match the sorted log.
  const cases: [Partial<GitChangedEvent>, string[]][] = [
    [{ origin: 'watcher', paths: ['src'] }, ['status', 'written']],
    [{ origin: 'watcher' }, ['status', 'untouched', 'written']],
    [{ scopes: ['refs'] }, ['log', 'status']],
    [{ scopes: ['config'] }, ['log', 'status']],
    [{ scopes: ['worktree-state'], paths: ['src/x'] }, ['status', 'untouched', 'written']],
    [{ scopes: ['all'], repoPaths: ['/b'] }, ['other worktree']],
  ]
  for (const [event, expected] of cases) {
    page.reads.length = 0
    page.change(event)
    await settle()
    // The event stands on both sides so that a failure shows which case it was.
    expect([event, page.reads.toSorted()]).toEqual([event, expected])
  }
})

test('a slow read is finished while changes go on, and made once more after the last of them', async () => {
  const page = startPage()
  const answers: PromiseWithResolvers<string>[] = []
  // Every read gets a promise of its own that stays open until the test resolves it by its place
  // in `answers`.
  const read = () => (answers[answers.length] = Promise.withResolvers<string>()).promise
  await page.show('status', queryKeys.gitStatus('/a'), { read })
  for (let change = 0; change < 5; change++) page.change({})
  await settle()
  // Five changes have neither restarted the open read nor started a second beside it.
  expect(answers).toHaveLength(1)
  answers[0]!.resolve('before')
  await settle()
  expect(page.queryClient.getQueryData(queryKeys.gitStatus('/a'))).toBe('before')
  // The first answer was kept, and the five changes together led to one further read.
  expect(answers).toHaveLength(2)
  answers[1]!.resolve('after')
  await settle()
  expect(page.queryClient.getQueryData(queryKeys.gitStatus('/a'))).toBe('after')
  // Still two: the follow-up read doesn't call for another.
  expect(answers).toHaveLength(2)
})

test('what an inspection found is merged into the inventory, which is not read again', async () => {
  const page = startPage()
  const entries = [
    { worktreeId: 'a', inspectedAt: null },
    { worktreeId: 'b', inspectedAt: null },
  ]
  const read = async () => ({ entries })
  await page.show('inventory', queryKeys.worktreeInventory(), { read })
  const inspection = { worktreeId: 'b', inspectedAt: 'now' } as WorktreeInspection
  page.emit('worktree-inventory-inspected', inspection)
  await settle()
  // Entry `a` is as before, and `b` went from null to `now` for `inspectedAt`.
  expect(page.queryClient.getQueryData(queryKeys.worktreeInventory())).toEqual({ entries: [entries[0], inspection] })
  expect(page.reads).toEqual([])
})

test('new worktrees of one repository leave the lists of the others alone', async () => {
  const page = startPage()
  const worktreesOf = (repoId: string) => [{ repoId }] as never
  await page.show('changed', queryKeys.gitWorktrees('/a'), { read: async () => worktreesOf('a') })
  await page.show('other', queryKeys.gitWorktrees('/b'), { read: async () => worktreesOf('b') })
  // Belongs to another key family than the worktree lists, so the comparison of repositories
  // doesn't spare it.
  await page.show('inventory', queryKeys.worktreeInventory())
  page.emit('worktrees-changed', { repoPath: '/a', worktrees: worktreesOf('a') })
  await settle()
  expect(page.reads.toSorted()).toEqual(['changed', 'inventory'])
})

test("a worktree's new counts take the place of those before", () => {
  const page = startPage()
  const signals = { uncommittedFiles: 3 } as never
  // Nothing is mounted here: the handler creates the cache entry itself, and does so before `emit`
  // returns, so no `settle` is needed.
  page.emit('worktree-signals-changed', { worktreePath: '/a', signals })
  expect(page.queryClient.getQueryData(queryKeys.worktreeSignals('/a'))).toBe(signals)
})

test('a change of everything reads whatever a lost event would, each once', () => {
  const keys = queryKeysForGitScope('/a', 'all')
  // Keys are arrays, which a set would tell apart by identity; as text, equal ones coincide.
  // `gitStatus`, for one, stands in all three lists that `all` joins.
  const texts = keys.map((key) => JSON.stringify(key))
  expect(new Set(texts).size).toBe(texts.length)
  // A family is missing when none of the keys matches it, so a new one in the recovery list fails
  // here until `all` covers it.
  const missing = recoveryOf('git-changed').filter(({ family }) => !keys.some(recoveryFamilies[family].match))
  expect(missing).toEqual([])
  // An unknown scope must throw, as an empty list of keys would leave stale data unnoticed.
  expect(() => queryKeysForGitScope('/a', 'weather' as GitChangeScope)).toThrow('Unhandled git change scope: weather')
})
