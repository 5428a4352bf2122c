/*
 * Checks which rows the notification grid offers, and that a failed save on one switch doesn't
 * block its neighbor.
 */
import { expect, test, vi } from 'vitest'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { NotificationGridConnected } from './notification-grid.tsx'

test('only notices that Orvane gives can be switched', async () => {
  const { screen } = await openTestWindow({ pages: { dashboard: NotificationGridConnected } })
  await expect.element(screen.getByRole('switch', { name: 'Questions, Desktop' })).toBeVisible()
  // Comes after the wait for a visible switch, because on a page not yet drawn the absence would
  // prove nothing.
  expect(screen.getByText('Suggestions').elements()).toEqual([])
})

test('the reason of a switch that could not be saved leaves the switch beside it free', async () => {
  // The first save fails with a lost connection and later ones succeed.
  const setSetting = vi
    .fn<(key: string, value: string) => Promise<void>>()
    .mockRejectedValueOnce(new ConnectionLostError())
    .mockResolvedValue()
  const { screen } = await openTestWindow({
    pages: { dashboard: NotificationGridConnected },
    client: { app: { setSetting } },
  })
  await screen.getByRole('switch', { name: 'Questions, In Orvane' }).click()
  await expect.element(screen.getByText(/^Unable to save: /)).toBeVisible()
  await screen.getByRole('switch', { name: 'Questions, Desktop' }).click()
  // Polls for the last key, as the first click has already left a call with another key.
  await expect.poll(() => setSetting.mock.lastCall?.[0]).toBe('notifications.questions.desktop')
})
