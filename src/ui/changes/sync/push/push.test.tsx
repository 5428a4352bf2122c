import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { PushOptions } from '#common/git/network.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useWorktreePush } from './use-worktree-push.tsx'

test('a confirmed force push replaces the branch that it asked about, whatever is checked out by then', async () => {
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
  const pushes: (PushOptions | undefined)[] = []
  await openTestWindow({
    pages: { dashboard: Push },
    client: {
      git: {
        async push(_path, options) {
          pushes.push(options)
          if (!options)
            throw new CodedError('PUSH_FORCE_REQUIRED', '', { data: { branch: 'login', ahead: 1, behind: 1 } })
        },
      },
    },
  })
  await page.getByRole('button', { name: 'Push' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Force push' }).click()
  await expect.poll(() => pushes).toEqual([undefined, { branch: 'login', force: true }])
  await expect.element(page.getByText('Pushed', { exact: true })).toBeInTheDocument()
})
