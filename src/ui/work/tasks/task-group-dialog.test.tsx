/*
 * Renders the creation form in a browser window and checks that a typed name marks the page as
 * needed, and that emptying the field takes the mark away.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { TaskGroupDialog } from './task-group-dialog.tsx'

test('the page is kept for the name of a group that is being typed', async () => {
  await openTestWindow({
    pages: { dashboard: () => <TaskGroupDialog target={{ taskIds: ['a'] }} onClose={() => {}} /> },
    client: { app: { listTaskGroups: async () => [] } },
  })
  const name = page.getByRole('textbox', { name: 'Name' })
  await name.fill('Release')
  await expect.poll(isPageNeeded).toBe(true)
  // The target has `taskIds`, so the starting name is empty and a cleared field equals it.
  await userEvent.clear(name)
  await expect.poll(isPageNeeded).toBe(false)
})
