/*
 * Tests helpers that draw on what a page holds: its address, its query cache and the state of its
 * hooks. The plain functions get their data directly or from a filled cache, while hooks are
 * rendered and driven through `act` or new arguments. Only the last test goes through a backend
 * client, which is a fake one.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { createPageQueryClient } from '../cache/query-client.ts'
import { queryKeys } from '../cache/query-keys.ts'
import { BackendClientProvider } from '../client/backend-client.ts'
import { fakeClient } from '../client/testing/fake-client.ts'
import { changesWindowOriginPath } from './changes-prefetch.ts'
import { useDiscoveredSessionsForFolders } from './discovered-sessions.ts'
import { placeContext } from './place-context.ts'
import { useEdits } from './use-edits.ts'
import { useTabState } from '../uncalled/use-tab-state.ts'
import { useTaskOpened } from '../uncalled/use-task-opened.ts'

test.each([
  ['#/changes?origin={"worktreeResourceId":"2"}', '/2'],
  ['#/changes?origin={"worktreeResourceId":"gone"}', '/1'],
  ['#/changes', '/1'],
])('%s opens on %s', (hash, path) => {
  // The folder comes first in the list but isn't a worktree, so the fallback is `/1` and not `/0`.
  const resources = ['0', '1', '2'].map((id) => ({ id, kind: id === '0' ? 'folder' : 'worktree', path: `/${id}` }))
  expect(changesWindowOriginPath(hash, resources)).toBe(path)
})

test("a tab's change is written once, and another tab reads its own value", async () => {
  const write = vi.fn<(tab: string, value: string) => void>()
  const { result, rerender, act } = await renderHook((tab = 'a') => useTabState(String(tab), (name) => name, write))
  // The updater is given the tab's present value, so `a` becomes `a!`.
  await act(() => result.current[1]((value) => `${value}!`))
  await rerender('b')
  // The single call belongs to tab `a`: going over to `b` writes nothing, and the value shown is
  // that of `b`.
  expect([result.current[0], write.mock.calls]).toEqual(['b', [['a', 'a!']]])
})

test('what a form corrects by itself is an edit only where the person has changed it', async () => {
  const { result, act } = await renderHook(() => useEdits(() => ({ name: 'Swift', model: 'gone' })))
  // Nothing was changed by hand yet, so the correction must not make the form count as edited.
  await act(() => result.current.correct({ model: 'quick' }))
  expect(result.current).toMatchObject({ form: { model: 'quick' }, isEdited: false })
  await act(() => result.current.change({ model: 'large' }))
  await act(() => result.current.correct({ model: 'largest' }))
  // After a change by hand, a correction moves the form alone. `first` stays at `quick`, the value
  // from before the change, so the form still differs from it.
  expect(result.current).toMatchObject({ first: { model: 'quick' }, form: { model: 'largest' }, isEdited: true })
})

test('a task stays opened once it was active, and the next one starts anew', async () => {
  const { result, rerender } = await renderHook((shown: [string, boolean] = ['a', true]) => useTaskOpened(...shown))
  // The same task is now inactive, and the earlier activity has to be remembered.
  await rerender(['a', false])
  expect(result.current).toBe(true)
  // Another task's name has to clear that memory, or `b` would count as opened without ever being
  // active.
  await rerender(['b', false])
  expect(result.current).toBe(false)
})

test('a place is named from what the page has read', () => {
  const queryClient = createPageQueryClient()
  // Both entries are put into the cache by hand, under the keys that `placeContext` reads, so the
  // test needs no backend.
  queryClient.setQueryData(queryKeys.repos(), [{ id: 'r', name: 'shop', path: '/shop' }])
  queryClient.setQueryData(queryKeys.gitWorktrees('/shop'), [
    { id: 'w', repoId: 'r', path: '/w', branch: 'refs/heads/x' },
  ])
  // Only the worktree's path is given; the repository is found through the worktree's `repoId`,
  // and the branch loses its `refs/heads/` prefix.
  expect(placeContext(queryClient, { worktreePath: '/w' }).context).toEqual({ repo: 'shop', branch: 'x' })
})

test('a session found under two folders is listed once, beside the error of a third', async () => {
  const session = { adapterId: 'a', sessionId: 's', accountId: null, lastActiveAt: 1, previewAvailable: false }
  const client = fakeClient({
    agent: {
      // The session is the same for both good folders except for `cwd`, which isn't part of its
      // identity and so shows which copy was kept.
      listDiscoveredSessions: async (cwd) =>
        cwd === '/bad' ? Promise.reject(new Error('no')) : { sessions: [{ ...session, cwd: cwd! }] },
    },
  })
  const queryClient = createPageQueryClient()
  const { result } = await renderHook(() => useDiscoveredSessionsForFolders(['/a', '/b', '/bad']), {
    wrapper: ({ children }) => (
      <QueryClientProvider client={queryClient}>
        <BackendClientProvider value={client}>{children}</BackendClientProvider>
      </QueryClientProvider>
    ),
  })
  // A query that failed is settled too, so this becomes true although one folder has no data.
  await expect.poll(() => result.current.isSettled).toBe(true)
  // `/b` comes after `/a` in the list of folders, so its copy is the one that remains.
  expect(result.current).toMatchObject({ sessions: [{ cwd: '/b' }], errors: [{ message: 'no' }] })
})
