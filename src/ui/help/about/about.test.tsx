/*
 * Checks that the about dialog names 'source' beside the version when the bridge reports a
 * checkout.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { isAboutShown } from './about-shown.ts'
import about from './about.host.tsx'

test('an Orvane that runs from its sources does not pass for a release', async () => {
  // Set before the window opens, so no command is needed.
  isAboutShown.set(true)
  await openTestWindow({ pages: { dashboard: () => null }, hosts: [about], native: { fromCheckout: true } as never })
  await expect.element(page.getByText('1 (source)')).toBeVisible()
})
