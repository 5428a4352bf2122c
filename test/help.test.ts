/*
 * Opens the release notes from the settings and the about dialog from the "Go to" palette, and
 * checks that both name the version.
 */
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { startServer } from './kit/server.ts'

test('a person learns which Orvane this is, and what is new in it', async () => {
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.goto(`${server.origin}/#/settings/updates`)
  await page.getByRole('button', { name: 'Release notes' }).click()
  // The dots are escaped and the start is anchored, so the dialog's name has to begin with this
  // very version.
  const notes = page.getByRole('dialog', { name: /^v0\.1\.0/ })
  await notes.getByText('The first version of Orvane.').waitFor()
  await page.screenshot({ path: '.cache/screenshots/help-notes.png' })
  await page.keyboard.press('Escape')
  // The notes must be gone before the screenshot and before the next shortcut is pressed.
  await notes.waitFor({ state: 'detached' })
  await page.screenshot({ path: '.cache/screenshots/help-updates.png' })

  await page.keyboard.press('Control+Shift+P')
  await page.getByRole('dialog', { name: 'Go to' }).getByRole('combobox').fill('About Orvane')
  await page
    .getByRole('option', { name: /^About Orvane/ })
    .first()
    .click()
  // Polled, because the dialog may be open before its text is complete.
  await expect.poll(() => page.getByRole('dialog', { name: 'About Orvane' }).textContent()).toContain('0.1.0')
  await page.screenshot({ path: '.cache/screenshots/help-about.png' })
}, 200_000)
