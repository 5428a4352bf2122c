/*
 * Opens the batch update dialog in a test window with a fake client and checks what a person sees
 * and which calls go out. Each test replaces just the client calls it needs: the plan answer, and
 * in two tests the remote fetch, decide what the dialog offers. The cases are a start that fails
 * for one repository, a branch that turns out to be behind once its remote is fetched, and a fetch
 * that fails.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { BatchPlanItem } from '#common/git/batch-update.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { BatchUpdateDialog } from './batch-update-dialog.tsx'

test('a repository whose update can’t start keeps no other one from being updated', async () => {
  const onClose = vi.fn<() => void>()
  const runBatchUpdate = vi.fn<(repoId: string, worktreeIds: string[]) => Promise<never>>()
  // The first call rejects and later ones resolve, so the order of the targets decides that `shop`
  // fails and `blog` starts.
  runBatchUpdate.mockRejectedValueOnce(new Error('It is being updated already')).mockResolvedValue({} as never)
  await openTestWindow({
    pages: {
      dashboard: () => (
        <BatchUpdateDialog
          targets={['shop', 'blog'].map((repoId) => ({ repoId, itemId: `${repoId}-1` }))}
          onClose={onClose}
        />
      ),
    },
    client: {
      sync: {
        runBatchUpdate,
        // Both repositories get one item that is due, which is why the button reads "Update 2".
        planBatchUpdate: async (_repoId, [worktreeId]) =>
          [
            { worktreeId, branch: worktreeId, path: '/w', verdict: 'will-update', behind: 1, push: 'off' },
          ] as BatchPlanItem[],
      },
    },
  })
  await page.getByRole('button', { name: /^Update 2/ }).click()
  await expect.element(page.getByText('It is being updated already')).toBeVisible()
  // Seeing both ids proves that the loop went on after the rejection. The dialog still closes,
  // since `blog` did start.
  expect(runBatchUpdate.mock.calls.map(([repoId]) => repoId)).toEqual(['shop', 'blog'])
  expect(onClose).toHaveBeenCalledOnce()
})

test('a branch that is behind only on the remote is offered for an update', async () => {
  // Shared by both fakes: the plan reads it when it is asked, so it says `up-to-date` unless the
  // fetch came first.
  let behind = 0
  await openTestWindow({
    pages: {
      dashboard: () => <BatchUpdateDialog targets={[{ repoId: 'fetched', itemId: 'topic' }]} onClose={() => {}} />,
    },
    client: {
      git: {
        async fetchRepoRemotes() {
          behind = 2
          return [{ repoId: 'fetched', ok: true }]
        },
      },
      sync: {
        planBatchUpdate: async () => {
          const verdict = behind > 0 ? 'will-update' : 'up-to-date'
          // `ahead: 1` together with `will-push` is what brings up the warning under the default
          // operation, rebase.
          const item = {
            worktreeId: 'topic',
            branch: 'topic',
            path: '/w',
            verdict,
            ahead: 1,
            behind,
            push: 'will-push',
          }
          return [item] as BatchPlanItem[]
        },
      },
    },
  })
  await expect.element(page.getByRole('button', { name: /^Update 1/ })).toBeEnabled()
  const warning = page.getByText('replaces the commits of these branches on their remotes')
  await expect.element(warning).toBeVisible()
  // The fake plan gives the same item for a merge, so the operation alone accounts for the warning
  // going away.
  await page.getByRole('radio', { name: 'Merge' }).click()
  await expect.element(warning).not.toBeInTheDocument()
})

test('branches are not simply called up to date when their remote could not be asked', async () => {
  await openTestWindow({
    pages: {
      dashboard: () => <BatchUpdateDialog targets={[{ repoId: 'cut-off', itemId: 'topic' }]} onClose={() => {}} />,
    },
    client: {
      git: { fetchRepoRemotes: async () => [{ repoId: 'cut-off', ok: false, reason: 'Could not resolve host' }] },
      sync: {
        // The plan itself succeeds. Its verdict must not hide the failed fetch, so both texts are
        // expected side by side.
        planBatchUpdate: async () =>
          [
            { worktreeId: 'topic', branch: 'topic', path: '/w', verdict: 'up-to-date', behind: 0, push: 'off' },
          ] as BatchPlanItem[],
      },
    },
  })
  await expect.element(page.getByText('Up to date')).toBeVisible()
  await expect.element(page.getByText('Unable to fetch: Could not resolve host')).toBeVisible()
})
