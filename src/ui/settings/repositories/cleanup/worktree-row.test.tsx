/*
 * Renders one worktree row in a test window and checks the accessible name of its pull request
 * button.
 */
import { expect, test } from 'vitest'
import type { WorktreeInventoryEntry } from '#common/git/worktree-inventory.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { WorktreeRow } from './worktree-row.tsx'

test('a pull request of a worktree says how it stands', async () => {
  // Holds little more than what the row reads, hence the cast through `unknown`.
  const entry = {
    worktreeId: 'w',
    branch: 'topic',
    path: '/w/topic',
    guard: { isMainWorktree: false, lock: null },
    upstream: null,
    baseCheck: null,
    evidence: [],
    idleDays: null,
    pullRequests: [{ url: 'https://github.com/acme/shop/pull/12', status: 'merged' }],
  } as unknown as WorktreeInventoryEntry
  const { screen } = await openTestWindow({
    pages: {
      dashboard: () => (
        <ul>
          <WorktreeRow entry={entry} picked={false} tasks={[]} sessions={[]} onPick={() => {}} />
        </ul>
      ),
    },
    client: { provider: { listProviders: async () => [] } },
  })
  // The number is taken from the end of the address, and the word from the status.
  await expect.element(screen.getByRole('button', { name: '#12, Merged' })).toBeVisible()
})
