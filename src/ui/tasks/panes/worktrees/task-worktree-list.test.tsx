import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { PreviewPaneHost } from '../preview-host.tsx'
import { TaskWorktreeList } from './task-worktree-list.tsx'

const worktreeOf = (branch: string) =>
  ({
    id: branch,
    kind: 'worktree',
    bindingState: 'live',
    taskId: 't',
    worktreeId: branch,
    repo: { id: 'shop', name: 'shop' },
    branch,
    path: `/shop/${branch}`,
    goneAt: null,
  }) as WorktreeResource

const worktrees = ['cart', 'prices'].map(worktreeOf)

test('the worktrees of a task are one tab stop, and arrows lead through them', async () => {
  await openTestWindow({
    pages: {
      dashboard: () => (
        <PreviewPaneHost open={() => {}}>
          <button>before</button>
          <TaskWorktreeList resources={worktrees} sessions={[]} />
          <button>after</button>
        </PreviewPaneHost>
      ),
    },
    client: { app: { getRepos: async () => [], listTaskResources: async () => worktrees } },
  })
  await expect.element(page.getByRole('group', { name: 'prices' })).toBeVisible()
  page.getByText('before').element().focus()
  const visited = []
  for (const key of ['Tab', 'ArrowRight', 'ArrowUp', 'ArrowLeft', 'ArrowDown', 'ArrowRight', 'ArrowUp', 'Tab']) {
    await userEvent.keyboard(`{${key}}`)
    visited.push(document.activeElement?.ariaLabel ?? document.activeElement?.textContent)
  }
  const menuOf = (name: string) => page.getByRole('group', { name }).getByRole('button').last().element().ariaLabel
  expect(visited).toEqual([
    'cart',
    menuOf('cart'),
    menuOf('cart'),
    'cart',
    'prices',
    menuOf('prices'),
    menuOf('cart'),
    'after',
  ])
})
