/*
 * Runs `useWorktreePush` in a test window with a faked git client that refuses the first push.
 * Each test clicks Push and checks which question the refusal turns into: a confirmation to force,
 * or a dialog asking for another name.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { PushOptions, RepoRemote } from '#common/git/network.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useWorktreePush } from './use-worktree-push.tsx'

/**
 * The smallest page that can use the hook: a button for `pushClick`, and the dialog that the hook
 * returns. Errors that reach `onError` are swallowed.
 */
function Push() {
  const { pushClick, dialog } = useWorktreePush('/shop', { onError: () => {} })
  return (
    <>
      <button type="button" onClick={() => void pushClick()}>
        Push
      </button>
      {dialog}
    </>
  )
}

test('a confirmed force push replaces the branch that it asked about, whatever is checked out by then', async () => {
  const pushes: (PushOptions | undefined)[] = []
  await openTestWindow({
    pages: { dashboard: Push },
    client: {
      git: {
        async push(_path, options) {
          pushes.push(options)
          // Only the plain push is refused. The confirmed one carries options and succeeds, which
          // leads to the announcement awaited at the end.
          if (!options)
            throw new CodedError('PUSH_FORCE_REQUIRED', '', { data: { branch: 'login', ahead: 1, behind: 1 } })
        },
      },
    },
  })
  await page.getByRole('button', { name: 'Push' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Force push' }).click()
  // The branch comes from the refusal's data, not from a fresh look at the worktree.
  await expect.poll(() => pushes).toEqual([undefined, { branch: 'login', force: true }])
  await expect.element(page.getByText('Pushed', { exact: true })).toBeInTheDocument()
})

test('whoever publishes a branch whose name is taken on the remote is asked for another one', async () => {
  await openTestWindow({
    pages: { dashboard: Push },
    client: {
      git: {
        declareInterest: async () => {},
        async push(_path, options) {
          // The plain push finds no upstream, so the hook tries `{ publish: true }`; that one has
          // options and is rejected as taken, which opens the dialog.
          throw new CodedError(options ? 'PUSH_LEASE_REJECTED' : 'PUSH_NO_UPSTREAM', '')
        },
        status: async () => ({ branch: 'login', upstream: null }) as StatusAnswer,
        getPublishTarget: async () => ({ remote: 'origin', branch: 'login', exists: true }),
        // The dialog shows a failure beside its name field, which is rendered only when there is a
        // remote to choose.
        listRemotes: async () => [{ name: 'origin' }] as RepoRemote[],
      },
    },
  })
  await page.getByRole('button', { name: 'Push' }).click()
  await expect.element(page.getByRole('dialog').getByText('origin already has a branch named login')).toBeVisible()
})
