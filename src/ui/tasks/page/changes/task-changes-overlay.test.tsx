/*
 * Mounts the changes overlay in a browser window with stubbed client answers and checks that a
 * review comment stays readable when the task lists no worktree any more. The comment is opened,
 * then its quoted lines, and closing must reach the callback exactly once.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { TaskChangesOverlay } from './task-changes-overlay.tsx'

/**
 * Its `homeKey` equals the `worktreeResourceId` of the request below, while the resources are
 * answered as an empty list, so the comment belongs to a worktree that the task no longer lists.
 */
const comment = {
  id: 'c',
  taskId: 't',
  kind: 'comment',
  homeKey: 'removed',
  worktreeId: '',
  root: '/removed',
  path: 'cart.ts',
  side: 'additions',
  startLine: 3,
  endLine: 3,
  quoted: ['const wheels = 3'],
  scope: 'working',
  body: 'Three?\n\nA cart has four.',
  delivery: { state: 'unsent' },
  sends: [],
  replies: [],
  resolvedAt: null,
  sendingSessionId: null,
  createdAt: 1,
  updatedAt: 1,
}

test('comments can be read once the last worktree of their task is gone', async () => {
  const close = vi.fn<() => void>()
  const request = { taskId: 't', origin: { worktreeResourceId: 'removed', scope: { kind: 'working' }, selection: [] } }
  await openTestWindow({
    pages: {
      dashboard: () => <TaskChangesOverlay request={request as never} shownSession={undefined} onClose={close} />,
    },
    client: {
      app: { listTaskResources: async () => [], listReviewItems: async () => [comment] } as never,
      agent: { listTaskSessions: async () => [], listAdapters: async () => [] } as never,
    },
  })
  await page.getByRole('button', { name: /Three\?/ }).click()
  await expect.element(page.getByText('A cart has four.')).toBeVisible()
  await page.getByText('Lines as they were').click()
  // The expected text is the one held in the record's own `quoted`.
  await expect.element(page.getByText('const wheels = 3')).toBeVisible()
  await page.getByRole('button', { name: 'Close' }).click()
  expect(close).toHaveBeenCalledOnce()
})
