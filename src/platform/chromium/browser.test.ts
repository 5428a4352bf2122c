/*
 * Runs the machine's real browser without windows, each time with a fresh profile folder, to check
 * how `startBrowser` starts it and what it leaves in the profile.
 */
import { chmodSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startBrowser } from './browser.ts'
import { findBrowser } from './find-browser.ts'

test.skipIf(process.platform === 'win32').each(['--do-not-de-elevate', '--edge-skip-compat-layer-relaunch'])(
  'a browser that starts itself anew without %s, and so loses our pipes, is told not to',
  async (wanted) => {
    // The script hands over to the real browser only if the wanted switch is among its arguments.
    // Otherwise it ends with code 0 and never answers.
    using folder = temporaryFolder({
      browser: `#!/bin/sh\ncase "$*" in *${wanted}*) exec '${findBrowser()}' "$@" ;; esac\n`,
    })
    const path = join(folder.path, 'browser')
    chmodSync(path, 0o755)
    const browser = await startBrowser({ path, profileFolder: join(folder.path, 'profile'), switches: ['--headless'] })
    expect(browser.version).toMatch(/^\d+/)
    await browser.close()
  },
)

test('the browser asks nobody to save a token, and keeps its other preferences', async () => {
  const before = { intl: { selected_languages: 'es' } }
  using folder = temporaryFolder({ 'Default/Preferences': JSON.stringify(before) })
  const browser = await startBrowser({ path: findBrowser()!, profileFolder: folder.path, switches: ['--headless'] })
  // The file is read only after the browser has ended, when it no longer writes there.
  await browser.close()
  const after: unknown = JSON.parse(readFileSync(join(folder.path, 'Default/Preferences'), 'utf8'))
  // Nothing put `profile` there before, so its presence shows that the browser wrote the file
  // itself.
  expect(after).toMatchObject({ ...before, credentials_enable_service: false, profile: expect.anything() })
})
