/*
 * Goes through the settings with mouse and keyboard and checks that they act at once, in this
 * window and in a second one, and that a half-written prompt outlives the visit. It covers search,
 * number limits, recording of shortcuts and the browser's history. In the end every setting id
 * that the Advanced page lists is searched for and opened. The steps share one page and one
 * server, so changed values, such as the new shortcut, hold for all that follows.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { settingPlaces } from '#contract/settings/places.ts'
import { startBrowser } from './kit/browser.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent } from './kit/start-screen.ts'

async function openSettings(page: Page, name: string) {
  const link = page.getByRole('navigation', { name: 'Settings' }).getByRole('link', { name, exact: true })
  await link.click()
  // The window's history follows the settings' own.
  const path = await link.evaluate((element) => new URL((element as HTMLAnchorElement).href).hash)
  // A page may add a query of its own, so only the part before the question mark is compared:
  // `#/settings/general?x=1` counts as `#/settings/general`.
  await page.waitForURL((url) => url.hash.split('?')[0] === path)
}

test('settings open over a prompt, are found by search, and take effect at once in every window', async () => {
  using agent = scriptedAgent()
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 900 })
  const picture = (name: string) => page.screenshot({ path: `.cache/screenshots/settings-${name}.png` })

  // Some settings only show once there is an agent.
  await addAgent(page, { name: 'Scripted', ...agent })

  // What is half written stays, whatever is done in the settings.
  const prompt = page.locator('main .cm-content').first()
  await prompt.click()
  await page.keyboard.type('Half a prompt')
  await page.keyboard.press('Control+,')
  await page.waitForURL((url) => url.hash === '#/settings/agents')
  await openSettings(page, 'General')
  await picture('general')

  const search = page.getByRole('combobox', { name: 'Search settings' })
  const results = page.getByRole('listbox', { name: 'Settings found' })
  await search.fill('font')
  await results.getByRole('option', { name: /^Code font size/ }).click()
  const size = page.getByRole('spinbutton', { name: 'Code font size' })
  // A result leads to the control itself and not just to its page, so the focus has to arrive
  // there.
  await expect.poll(() => size.evaluate((element) => element === document.activeElement)).toBe(true)
  await picture('search')

  // A page of the same browser context shares its sign-in. It is never reloaded, so the new size
  // can only reach it as a live update.
  const other = await page.context().newPage()
  await other.goto(`${server.origin}/#/dashboard`)
  // Reads the property from the root element's own style, where the app puts the setting. 13px is
  // the size before any change.
  const codeSize = (window: Page) =>
    window.evaluate(() => document.documentElement.style.getPropertyValue('--diffs-font-size'))
  await expect.poll(() => codeSize(other)).toBe('13px')
  await size.fill('17')
  await size.press('Enter')
  await expect.poll(() => codeSize(other)).toBe('17px')
  await other.close()
  // 99 lies outside 10 to 24. The message appears and the 17 from before stays in force.
  await size.fill('99')
  await size.press('Enter')
  await page.getByText('Enter a number from 10 to 24.').waitFor()
  expect(await codeSize(page)).toBe('17px')

  // The new keys work at once, the old ones don't, and nothing runs while they are recorded.
  await search.fill('')
  await openSettings(page, 'Keyboard shortcuts')
  const record = page.getByRole('button', { name: 'Change the keys of “Open settings”' })
  // While keys are recorded, Control+, is taken as the answer and opens or closes nothing. The
  // focus then returns to the button, so that Enter starts a second recording.
  await record.click()
  await page.keyboard.press('Control+,')
  await expect.poll(() => record.evaluate((element) => element === document.activeElement)).toBe(true)
  await page.keyboard.press('Enter')
  // A single letter is refused but the recording goes on, so the next keys are taken without
  // another click.
  await page.keyboard.press('j')
  await page.getByText('J alone would keep you from typing').waitFor()
  await page.keyboard.press('Alt+Shift+S')
  await page.getByRole('button', { name: 'Back to the default keys of “Open settings”' }).waitFor()
  await picture('shortcuts')
  // The old keys are pressed first and must do nothing. If they still closed the settings, the new
  // keys would open them again and the dashboard would not be reached.
  await page.keyboard.press('Control+,')
  await page.keyboard.press('Alt+Shift+S')
  await page.waitForURL((url) => url.hash.startsWith('#/dashboard'))
  expect(await prompt.textContent()).toBe('Half a prompt')
  await expect.poll(() => prompt.evaluate((element) => element === document.activeElement)).toBe(true)
  await page.keyboard.press('Alt+Shift+S')
  await page.waitForURL((url) => url.hash.startsWith('#/settings/'))
  // The next Tab leads into the settings, not to the beginning of the window.
  await expect.poll(() => page.evaluate(() => document.activeElement === document.body)).toBe(false)

  await openSettings(page, 'Chat and terminal')
  await page.getByText('Wide', { exact: true }).click()
  // Runs inside the page, so it can't use variables of the test.
  const readWidth = () => getComputedStyle(document.documentElement).getPropertyValue('--conversation-max-width')
  await expect.poll(() => page.evaluate(readWidth)).toBe('64rem')

  // Back steps through the settings, and out of them.
  await openSettings(page, 'Notifications')
  await openSettings(page, 'Advanced')
  // Notifications was opened before Advanced, so one step back leads there. The reload shows that
  // the address alone is enough to restore the page.
  await page.goBack()
  await page.getByRole('heading', { name: 'Notifications', exact: true }).waitFor()
  await page.reload()
  await page.getByRole('heading', { name: 'Notifications', exact: true }).waitFor()
  await openSettings(page, 'Advanced')

  // Every setting that has a page is found by its id, and its link lands on a control.
  const areas = page.locator('section[id^="advanced-"]:not(#advanced-advanced-developer)')
  await areas.first().waitFor()
  const ids = await areas.locator('code').allTextContents()
  // With an empty list the loop below would check next to nothing and still pass.
  expect(ids.length).toBeGreaterThan(20)
  const lost: string[] = []
  // There is only something to take back once somebody has approved for always.
  const places = settingPlaces.map(({ id }) => id).filter((id) => id.includes('.') && id !== 'agents.approvals')
  for (const id of [...ids, ...places]) {
    await search.fill(id)
    // A locator that is counted anew at each use. Waiting for either an option or the status that
    // nothing was found tells an empty result from a slow one.
    const option = results.getByRole('option')
    await expect
      .poll(async () => (await option.count()) > 0 || (await results.getByRole('status').count()) > 0)
      .toBe(true)
    // Only an id that the Advanced page has shown must be found. One that comes from
    // `settingPlaces` alone is passed over.
    if (!(await option.count())) {
      // Its page is not a part of this build.
      if (ids.includes(id)) lost.push(`${id}: not found`)
      continue
    }
    await option.first().click()
    // The ids contain dots, which would start a class name after `#`; hence the attribute
    // selector.
    const anchor = page.locator(`[id="setting-${id}"]`)
    const control = anchor.locator('button, input, select, textarea, a, [role="combobox"], [role="switch"]').first()
    // A missing control is noted and the loop goes on, so one run lists all that is lost.
    await control.waitFor().catch(() => lost.push(`${id}: no control`))
  }
  expect(lost).toEqual([])
}, 600_000)
