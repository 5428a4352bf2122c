/*
 * Covers the remote half of renaming a branch: the warning about an open pull request, and a
 * second try after a rename that succeeded only locally. The dialog runs in a test window, and its
 * buttons are used as a person would.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { CodedError } from '#common/server/coded-error.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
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
  // The pull request is known from the start, but the warning waits until the checkbox is ticked,
  // because a local rename leaves the remote branch alone.
  expect(warning.query()).toBeNull()
  await remoteToo.click()
  await expect.element(warning).toBeVisible()
})

test('a branch that was renamed only here can be renamed on the remote after that', async () => {
  // Fails once and then succeeds. The dialog joins the error's message and git's output with a
  // colon, which gives the text expected below.
  const branchRename = vi
    .fn<BackendClient['git']['branchRename']>()
    .mockRejectedValueOnce(new CodedError('COMMAND_FAILED', 'Renamed only here', { data: { stderr: 'Bad name' } }))
    .mockResolvedValue('')
  function Dialog() {
    const [isOpen, setOpen] = useState(true)
    // The local branch already has its new name while the upstream keeps the old one, which is the
    // state after a half-finished rename.
    const places = { path: '/shop', repoPath: '/shop', branch: 'sign-in', upstream: 'origin/login' }
    return isOpen && <RenameBranchDialog {...places} openPullRequest={null} onClose={() => setOpen(false)} />
  }
  await openTestWindow({ pages: { dashboard: Dialog }, client: { git: { branchRename } } })
  const confirm = page.getByRole('button', { name: 'Rename' })
  await page.getByRole('checkbox', { name: 'Rename origin/login too' }).click()
  await confirm.click()
  await expect.element(page.getByText('Renamed only here: Bad name')).toBeVisible()
  await confirm.click()
  await expect.element(confirm).not.toBeInTheDocument()
  // Old and new name are equal, yet the request is sent, because the ticked checkbox keeps the
  // dialog from simply closing. Both tries send the same request.
  const request = { expectedBranch: 'sign-in', newBranch: 'sign-in', renameRemote: true }
  expect(branchRename.mock.calls).toEqual([
    ['/shop', request],
    ['/shop', request],
  ])
})
