/*
 * Opens the advanced page without stored notification settings and checks that the switches show
 * what applies: on for questions, off for replies.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import AdvancedSettings from './settings-advanced.page.tsx'

test('a notification that was never set is shown as it is in force', async () => {
  await openTestWindow({
    pages: { dashboard: AdvancedSettings },
    client: { agent: { listAdapters: async () => [] } },
  })
  await expect.element(page.getByRole('switch', { name: 'Questions, Desktop' })).toBeChecked()
  await expect.element(page.getByRole('switch', { name: 'Replies, Desktop' })).not.toBeChecked()
})
