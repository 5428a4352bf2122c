/*
 * Checks how the branch of a pull request behaves in the branch picker and in the hook that finds
 * the folder where a branch is checked out. The first test opens the popover over a fake client,
 * clicks its mode buttons and looks at the calls that reach `onChange`. The second renders the
 * hook alone and reads its lock once it says that it is ready.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { renderHook } from 'vitest-browser-react'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { RepoStrategyValue } from '#ui/work/composer/staged-resources.ts'
import { StrategyPicker } from './strategy-picker.tsx'
import { useBranchLock } from './use-branch-lock.ts'

test('a task keeps its pull request until another way to work is chosen, which asks for no branch of a fork', async () => {
  const onChange = vi.fn<(value: RepoStrategyValue) => void>()
  const value = {
    strategy: 'pr-branch',
    branch: 'fix',
    worktree: true,
    branchName: '',
    headRepo: { owner: 'eve' },
  } as const
  const Picker = () => (
    <StrategyPicker repo={{ id: 'r', path: '/shop' }} value={value} onChange={onChange}>
      <button type="button">Branch</button>
    </StrategyPicker>
  )
  await openTestWindow({
    pages: { dashboard: Picker },
    client: {
      app: { getRepos: async () => [{ id: 'r', name: 'shop', path: '/shop', trusted: true }] as never },
      git: {
        branchList: async () => [{ name: 'trunk', current: true, remote: false, committedAt: '1' }] as never,
        discoverWorktrees: async () => [],
      } as never,
    },
  })
  await page.getByRole('button', { name: 'Branch', exact: true }).click()
  await expect.element(page.getByRole('button', { name: 'trunk' })).toBeVisible()
  // `pr-branch` is shown as mode `branch`, so this button is pressed already. `changeMode` returns
  // early for it, since a call to `choose` would lose `headRepo`.
  await page.getByRole('button', { name: 'Use it' }).click()
  expect(onChange).not.toHaveBeenCalled()
  await page.getByRole('button', { name: 'New branch' }).click()
  // `fix` is a name in the fork, so the base becomes null rather than a local `fix`. `worktree`
  // stays true because no worktree here holds the branch, and `headRepo` is gone because `choose`
  // builds its value anew.
  expect(onChange.mock.calls[0]![0]).toEqual({ strategy: 'new-branch', branch: null, worktree: true, branchName: '' })
})

// Both rows ask for `trunk`, which the main folder `/shop` has checked out. They differ only in
// `headRepo`, which turns the lookup off.
test.each([
  { name: 'that is checked out here is worked on there', headRepo: undefined, path: '/shop' },
  { name: 'of a fork is not the one that has its name here', headRepo: { owner: 'eve' }, path: undefined },
])('the branch of a pull request $name', async ({ headRepo, path }) => {
  const git = {
    branchList: async () => [{ name: 'trunk', current: true, remote: false, committedAt: '1' }],
    discoverWorktrees: async () => [{ id: 'w', path: '/shop', branch: 'trunk', isMainWorktree: true }],
  }
  const value = {
    strategy: 'pr-branch',
    branch: 'trunk',
    worktree: true,
    branchName: '',
    ...(headRepo && { headRepo }),
  } as const
  // The callback can do nothing: a lock switches `worktree` only for strategy `branch`, so for
  // `pr-branch` the hook asks for no change.
  const { result } = await renderHook(() => useBranchLock({ id: 'r', path: '/shop' }, value, () => {}), {
    wrapper: ({ children }) => (
      <QueryClientProvider client={new QueryClient()}>
        <BackendClientProvider value={fakeClient({ git: git as never })}>{children}</BackendClientProvider>
      </QueryClientProvider>
    ),
  })
  // Before both reads are done the lock is undefined for either row, which would look like the
  // result for the fork.
  await expect.poll(() => result.current.ready).toBe(true)
  expect(result.current.lock?.path).toBe(path)
})
