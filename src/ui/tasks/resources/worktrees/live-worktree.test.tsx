/*
 * Runs useLiveWorktree in a test window against scripted lists of worktrees and records what each
 * render showed. The helper hands out one list per call, waits until the page says 'present' and
 * returns the distinct states, so that a test can tell whether a wrong one appeared on the way.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useLiveWorktree } from './live-worktree.ts'

const repo = { id: 'shop', path: '/shop', name: 'shop', trusted: true } as RepoRecord
const worktree = {
  kind: 'worktree',
  worktreeId: 'new',
  path: '/new',
  branch: 'cart',
  repo,
  goneAt: null,
} as Partial<WorktreeResource> as WorktreeResource

/** Answers what the worktree was shown as while one list after another was read. */
async function show(...lists: Pick<WorktreeEntry, 'id' | 'path' | 'branch'>[][]) {
  const seen: string[] = []
  function Shown() {
    const { disk, isLoading, title } = useLiveWorktree(worktree)
    // Recorded while rendering, so that a state which lasts for a single render is caught too.
    seen.push(isLoading ? 'loading' : `${title}: ${disk}`)
    return <output>{seen.at(-1)}</output>
  }
  const discoverWorktrees = vi.fn<BackendClient['git']['discoverWorktrees']>()
  // Each list answers one call, in the order given.
  for (const list of lists) discoverWorktrees.mockResolvedValueOnce(list as WorktreeEntry[])
  await openTestWindow({
    pages: { dashboard: Shown },
    client: { app: { getRepos: async () => [repo] }, git: { discoverWorktrees } },
  })
  await expect.element(page.getByRole('status')).toHaveTextContent('present')
  // A set, because how often a state is rendered doesn't matter.
  return new Set(seen)
}

test('a worktree that is newer than the list of worktrees is looked for once more before it counts as lost', async () => {
  // The first list lacks the worktree and the second has it. Comparing the whole set proves that
  // nothing was shown between loading and present.
  const seen = await show([], [{ id: 'new', path: '/new', branch: 'cart' }])
  expect(seen).toEqual(new Set(['loading', 'cart: present']))
})

test('a worktree keeps the name of its branch while a rebase waits', async () => {
  // Git detaches HEAD during a rebase, so the list has no branch and the title must come from the
  // worktree's own record.
  expect(await show([{ id: 'new', path: '/new', branch: null }])).toContain('cart: present')
})
