import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { RenameBranchDialog } from './rename-branch-dialog.tsx'

test('renaming a branch on the remote, too, tells of the pull request that this closes', async () => {
  const places = { path: '/shop', repoPath: '/shop', branch: 'login', upstream: 'origin/login' }
  await openTestWindow({
    pages: { dashboard: () => <RenameBranchDialog {...places} openPullRequest={12} onClose={() => {}} /> },
  })
  const warning = page.getByText('Pull request #12 is open for origin/login')
  const remoteToo = page.getByRole('checkbox', { name: 'Rename origin/login too' })
  await expect.element(remoteToo).toBeVisible()
  expect(warning.query()).toBeNull()
  await remoteToo.click()
  await expect.element(warning).toBeVisible()
})
