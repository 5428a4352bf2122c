/*
 * Draws the list with one live and one archived link, and expects the live one alone.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { TaskLinksView } from './task-links-view.tsx'

test('the links of a task are those that were not archived', async () => {
  const linkOf = (title: string, bindingState: string) => ({
    kind: 'link',
    id: title,
    linkKind: 'url',
    url: `https://a.dev/${title}`,
    title,
    bindingState,
    addedAt: '2026-01-01',
  })
  const resources = [linkOf('plan', 'live'), linkOf('draft', 'archived')] as TaskResourceRecord[]
  await openTestWindow({ pages: { dashboard: () => <TaskLinksView taskId="t" resources={resources} /> } })
  // Waiting for this one first matters: the check after it looks just once, and would also pass on
  // a page that has not drawn yet.
  await expect.element(page.getByText('plan', { exact: true })).toBeVisible()
  expect(page.getByText('draft').elements()).toEqual([])
})
