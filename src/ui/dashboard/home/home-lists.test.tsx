/*
 * Opens the home page's lists in a browser test window with a scripted client and checks how
 * sessions without a task appear: while they load, when reading them fails, and when the address
 * names an archived one.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import DashboardPage from '../dashboard.page.tsx'
import { HomeLists } from './home-lists.tsx'

test('sessions without a task are not called none while they load or once their reading failed', async () => {
  // Stays open until the test rejects it, which holds the list in its loading state.
  const answer = Promise.withResolvers<never>()
  const archived = {
    sessionId: 'a',
    taskId: null,
    label: 'Old talk',
    worktreePath: '/shop',
    lastActiveAt: '2026-01-01',
  }
  // With isEmpty the tasks are not rendered, so the empty props are never read.
  await openTestWindow({
    pages: { dashboard: () => <HomeLists {...({} as Parameters<typeof HomeLists>[0])} isEmpty /> },
    client: { agent: { listSessions: () => answer.promise, listArchived: async () => [archived] as never } },
  })
  const none = page.getByText('All sessions belong to tasks.')
  // Before the page is drawn, the text would be missing for the wrong reason.
  await expect.element(page.getByRole('main')).toBeInTheDocument()
  expect(none.query()).toBeNull()
  answer.reject(new Error('The list is damaged'))
  await expect.element(page.getByText('The list is damaged')).toBeVisible()
  expect(none.query()).toBeNull()
})

test('an archived session without a task can be opened, as from a search', async () => {
  const archived = {
    sessionId: 'a',
    adapterId: 'scripted',
    strategy: 'terminal',
    taskId: null,
    label: 'Old talk',
    worktreePath: '/shop',
    lastActiveAt: '2026-01-01',
  }
  await openTestWindow({
    address: '/dashboard?session=a',
    pages: { dashboard: DashboardPage },
    client: {
      agent: {
        // With no live session, the label can only come from the archived one.
        listSessions: async () => [],
        listArchived: async () => [archived] as never,
        listArchivedPanelChats: async () => [],
      },
    },
  })
  await expect.element(page.getByText('Old talk')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Resume' })).toBeVisible()
})
