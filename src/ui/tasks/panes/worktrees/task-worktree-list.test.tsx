/*
 * Checks the worktree list in a real browser page, with the client's answers replaced by fixed
 * data. The first test walks the rows by keyboard and records where the focus lands; the second
 * opens a pull request from a row's menu and looks at the target that the pane host receives. Both
 * wrap the list in a `PreviewPaneHost`, because the rows open things through it.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { WorktreeCorrelationRequest } from '#common/tasks/correlations.ts'
import type { TaskResourceRecord, WorktreeResource } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { PreviewPaneHost } from '../preview-host.tsx'
import { TaskWorktreeList } from './task-worktree-list.tsx'

/**
 * One word serves as id, worktree id and branch, so that a test can find a row by the same name
 * that it put in.
 */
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
          <TaskWorktreeList task={null} resources={worktrees} sessions={[]} />
          <button>after</button>
        </PreviewPaneHost>
      ),
    },
    client: { app: { getRepos: async () => [], listTaskResources: async () => worktrees } },
  })
  // Waits for the last row; keys pressed before it is drawn would find nothing to move to.
  await expect.element(page.getByRole('group', { name: 'prices' })).toBeVisible()
  page.getByText('before').element().focus()
  const visited = []
  // The third key, ArrowUp, has no row above `cart` and leaves the focus on its menu button. The
  // seventh goes from the menu of `prices` to that of `cart`, not to the start of the row. The
  // last Tab leaves the list at once, though other buttons follow in it.
  for (const key of ['Tab', 'ArrowRight', 'ArrowUp', 'ArrowLeft', 'ArrowDown', 'ArrowRight', 'ArrowUp', 'Tab']) {
    await userEvent.keyboard(`{${key}}`)
    // The menu button is told by its label; the button with the branch has none, so its text is
    // taken.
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

test('a worktree leads to its own pull request, also where another repository has a branch of that name', async () => {
  const pullOf = (name: string) => `https://github.com/ada/${name}/pull/1`
  // Both worktrees and both pull requests carry the branch `cart`; only the ids and addresses tell
  // `shop` from `web`.
  const resources = ['shop', 'web'].flatMap((name) => [
    { ...worktreeOf(name), branch: 'cart' },
    { kind: 'link', id: `link-${name}`, linkKind: 'pr', bindingState: 'live', url: pullOf(name), headBranch: 'cart' },
  ]) as TaskResourceRecord[]
  const worktreeEntries = ['shop', 'web'].map((name) => ({ repoId: name, worktreeId: name }))
  const task = { id: 't', prLinks: [], issueLinks: [], worktreeEntries } as unknown as TaskSummary
  // Ties each worktree to the pull request of its own repository. This answer is all that lets the
  // list choose rightly between the two.
  const getWorktreeCorrelationsBatch = async (requests: WorktreeCorrelationRequest[]) =>
    requests.map(({ worktreeId }) => {
      const entry = { providerId: 'github', pullRequest: { url: pullOf(worktreeId) } }
      return { correlations: { branch: 'cart', issues: [], pullRequests: [{ source: 'branch-match', entry }] } }
    })
  const open = vi.fn<(target: unknown) => void>()
  await openTestWindow({
    pages: {
      dashboard: () => (
        <PreviewPaneHost open={open}>
          <TaskWorktreeList task={task} resources={resources} sessions={[]} />
        </PreviewPaneHost>
      ),
    },
    client: {
      app: { getRepos: async () => [], listTaskResources: async () => resources },
      git: { declareInterest: async () => {} },
      provider: { getWorktreeCorrelationsBatch } as never,
    },
  })
  // The last row is `web`, and its last button opens the menu. A match by branch name would take
  // the first pull request, `link-shop`, and fail the check below.
  await page.getByRole('listitem').last().getByRole('button').last().click()
  await page.getByRole('menuitem', { name: 'Show pull request' }).click()
  expect(open).toHaveBeenCalledWith({ kind: 'link', linkKey: 'link-web' })
})
