import { expect, test } from 'vitest'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { NotificationGridConnected } from './notification-grid.tsx'

test('only notices that Orvane gives can be switched', async () => {
  const { screen } = await openTestWindow({ pages: { dashboard: NotificationGridConnected } })
  await expect.element(screen.getByRole('switch', { name: 'Questions, Desktop' })).toBeVisible()
  expect(screen.getByText('Suggestions').elements()).toEqual([])
})
