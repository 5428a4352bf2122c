/*
 * Opens the folder list in a test window with a stubbed client and checks the message after a
 * nested folder is removed.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { TrustedFolderList } from './trusted-folders.tsx'

test('a folder that is taken off the list is called trusted still while one around it is', async () => {
  // The second path lies inside the first, so taking it off the list does not end its trust.
  const folders = ['/srv/code', '/srv/code/shop'].map((path) => ({ path, addedAt: '2026-01-01T00:00:00Z' }))
  await openTestWindow({
    pages: { dashboard: TrustedFolderList },
    client: { app: { listTrustedFolders: async () => folders, removeTrustedFolder: async () => true } as never },
  })
  await page.getByRole('button', { name: 'No longer trust /srv/code/shop' }).click()
  await expect.element(page.getByText('/srv/code/shop is still trusted, because it is in /srv/code')).toBeVisible()
})
