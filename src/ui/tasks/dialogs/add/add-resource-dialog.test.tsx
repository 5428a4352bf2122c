/*
 * Opens the dialog in a browser window with a stubbed client and works it by its labels and the
 * keyboard. The first two tests show it for an existing task, where changes go to the client; the
 * last one shows it in collect mode, where they go to the composer's callbacks. The stubbed reads
 * answer with fixed lists.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { stagedAsResources } from '#ui/tasks/composer/new-task/staged-as-resources.ts'
import { startStagedResources } from '#ui/tasks/composer/staged/start-staged.ts'
import { AddResourceDialog } from './add-resource-dialog.tsx'
import type { CollectTarget } from './dialog-input.ts'

test('a new branch for a task is named as it was typed', async () => {
  const repo = { id: 'r', name: 'shop', path: '/shop', aliases: [], trusted: true }
  function TaskPage() {
    const [isOpen, setOpen] = useState(true)
    return (
      isOpen && <AddResourceDialog mode="task" taskId="t" initialCategory="location" onClose={() => setOpen(false)} />
    )
  }
  // The promise never settles, so the write stays under way and no created worktree has to be made
  // up. The test looks at the arguments alone.
  const createTaskWorktree = vi.fn<(taskId: string, config: unknown) => Promise<never>>(() => new Promise(() => {}))
  await openTestWindow({
    pages: { dashboard: TaskPage },
    client: {
      app: {
        createTaskWorktree,
        getRepos: async () => [repo],
        listFsResources: async () => [],
        listTaskResources: async () => [],
        listTasks: async () => [],
      } as never,
      agent: { listSessions: async () => [] },
      git: { branchList: async () => [], discoverWorktrees: async () => [] } as never,
      provider: { listProviders: async () => [] } as never,
    },
  })
  await page.getByRole('button', { name: 'shop' }).click()
  await page.getByRole('button', { name: /New branch/ }).click()
  await page.getByLabelText('Name of the new branch').click()
  // The name is typed with spaces, and the call below is expected with hyphens in their place.
  await userEvent.keyboard('fix the cart{Enter}')
  await page.getByRole('button', { name: 'Add 1' }).click()
  // Polled, because the call may come a moment after the click has returned.
  await expect.poll(() => createTaskWorktree.mock.calls).toMatchObject([['t', { branchName: 'fix-the-cart' }]])
})

test('worktrees of several repositories are told apart before one is taken out of the task', async () => {
  const repos = ['shop', 'till'].map((name) => ({ id: name, name, path: `/${name}`, aliases: [], trusted: true }))
  // Both have the branch 'login', so only the repository's name in the label can tell them apart.
  const worktrees = repos.map((repo) => ({
    id: `t:${repo.id}`,
    kind: 'worktree',
    bindingState: 'live',
    repo,
    branch: 'login',
    isMain: false,
    goneAt: null,
  }))
  const Dialog = () => <AddResourceDialog mode="task" taskId="t" initialCategory="location" onClose={() => {}} />
  await openTestWindow({
    pages: { dashboard: Dialog },
    client: {
      app: {
        getRepos: async () => repos,
        listFsResources: async () => [],
        listTaskResources: async () => worktrees,
        listTasks: async () => [],
      } as never,
      agent: { listSessions: async () => [] },
      provider: { listProviders: async () => [] } as never,
    },
  })
  await page.getByRole('button', { name: 'Remove login (till · worktree)' }).click()
  // The worktree of the other repository has to keep its full label after its namesake's removal
  // was pressed.
  await expect.element(page.getByRole('button', { name: 'Remove login (shop · worktree)' })).toBeVisible()
})

test('a folder that is taken away from a new task is gone once the dialog is left in a hurry', async () => {
  const folders = [{ resourceId: 'f', path: '/plans', name: 'plans' }]
  const onRemoveStaged = vi.fn<CollectTarget['onRemoveStaged']>()
  // Holds just the fields that this test fills in; the cast below passes it off as a whole target.
  const collect: Partial<CollectTarget> = {
    staged: stagedAsResources({ ...startStagedResources({}), folders }),
    onRemoveStaged,
    onAddPendingClone() {},
    stagedSlots: new Set(),
    stagedRepoIds: new Set(),
  }
  const Composer = () => (
    <AddResourceDialog
      mode="collect"
      collect={collect as CollectTarget}
      initialCategory="location"
      onClose={() => {}}
    />
  )
  await openTestWindow({
    pages: { dashboard: Composer },
    client: {
      app: { getRepos: async () => [], listFsResources: async () => [] } as never,
      provider: { listProviders: async () => [] } as never,
    },
  })
  await page.getByRole('button', { name: 'Remove plans' }).click()
  // The removal is still only picked, so Escape brings up the question about unsaved changes and
  // does not close the dialog at once.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('alertdialog')).toBeVisible()
  // No button is clicked: Enter has to land on the one that saves, which the call below proves.
  await userEvent.keyboard('{Enter}')
  // One call with one list, in which the folder with the resource id 'f' goes by 'folder:f'.
  expect(onRemoveStaged.mock.calls).toEqual([[['folder:f']]])
})
