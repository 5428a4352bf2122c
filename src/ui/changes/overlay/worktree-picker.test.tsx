/*
 * Checks the accessible name of the picker's button when a task's worktrees lie in different
 * repositories and when they share one, with the same branch name throughout.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { WorktreePicker } from './worktree-picker.tsx'

// Beside "till" the branch alone would be ambiguous, so "· shop" follows it. With "shop" twice the
// repository tells nothing apart and is left out.
test.each([
  { repos: ['shop', 'till'], shown: 'Worktree: login · shop' },
  { repos: ['shop', 'shop'], shown: 'Worktree: login' },
])('a review of $repos says what it shows', async ({ repos, shown }) => {
  const worktrees = repos.map((repoName, index) => ({
    resourceId: `${index}`,
    worktreeId: `${index}`,
    repoId: repoName,
    repoName,
    path: `/${index}`,
    branch: 'login',
  }))
  await openTestWindow({
    pages: { dashboard: () => <WorktreePicker worktree={worktrees[0]!} worktrees={worktrees} onWorktree={() => {}} /> },
  })
  await expect.element(page.getByRole('button', { name: shown, exact: true })).toBeVisible()
})
