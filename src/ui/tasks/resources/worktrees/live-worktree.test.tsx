import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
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

test('a worktree that is newer than the list of worktrees is looked for once more before it counts as lost', async () => {
  const seen: string[] = []
  function Shown() {
    const { disk, isLoading } = useLiveWorktree(worktree)
    seen.push(isLoading ? 'loading' : disk)
    return <output>{seen.at(-1)}</output>
  }
  const listed = [{ id: 'new', path: '/new', branch: 'cart' }]
  const discoverWorktrees = vi
    .fn<BackendClient['git']['discoverWorktrees']>()
    .mockResolvedValueOnce([])
    .mockResolvedValue(listed as Awaited<ReturnType<BackendClient['git']['discoverWorktrees']>>)
  await openTestWindow({
    pages: { dashboard: Shown },
    client: { app: { getRepos: async () => [repo] }, git: { discoverWorktrees } },
  })
  await expect.element(page.getByRole('status')).toHaveTextContent('present')
  expect(new Set(seen)).toEqual(new Set(['loading', 'present']))
})
