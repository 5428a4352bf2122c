import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { TaskCleanupDialog } from './task-cleanup-dialog.tsx'

test('whoever deletes a task with its worktree is told that one with work stays, until they tick it', async () => {
  const guard: WorktreeDeletionGuard = {
    repoId: 'r',
    worktreeId: 'w',
    worktreePath: '/w/cart',
    isMainWorktree: false,
    lock: null,
    otherTasks: [],
    branch: 'cart',
    headSha: 'a',
    uncommittedFiles: 1,
    unpushed: { kind: 'counts', aheadBy: 0 },
  }
  const tasks = [{ id: 't', name: 'Cart' }]
  await openTestWindow({
    pages: { dashboard: () => <TaskCleanupDialog operation="delete" tasks={tasks} onClose={() => {}} /> },
    client: {
      app: {
        getSettings: async () => [],
        getRepos: async () => [],
        inspectTasksWorktrees: async () => ({ t: [guard] }),
      },
    },
  })
  await page.getByRole('checkbox', { name: 'Delete worktrees' }).click()
  const stays = page.getByText('The worktree holds work, and stays unless you tick it.')
  await expect.element(stays).toBeVisible()
  await page.getByRole('checkbox', { name: 'cart' }).click()
  // Their commits are on the remote, so no more is lost without the branch.
  await page.getByRole('checkbox', { name: 'Delete their branches too' }).click()
  await expect.element(page.getByRole('checkbox', { name: 'cart' })).toBeChecked()
  await expect.element(stays).not.toBeInTheDocument()
})
