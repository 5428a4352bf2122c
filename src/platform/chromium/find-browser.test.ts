/*
 * Checks which browser is found and where its profile goes, with small files in a temporary home
 * playing the browsers. Each test gets a new home, and `install` puts a file there with the mode
 * that makes it a program or not.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { chooseProfileFolder, findBrowser } from './find-browser.ts'

let home: string
beforeEach(() => {
  const temporary = temporaryFolder()
  // Vitest runs the returned function after each test.
  home = temporary.path
  return () => temporary.remove()
})

function install(path: string, mode = 0o755): string {
  const file = join(home, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, '')
  chmodSync(file, mode)
  return file
}

test('the better browser wins over the earlier folder, and the choice of the person over both', () => {
  const chrome = install('one/google-chrome')
  const chromium = install('two/chromium')
  // It has the best name and lies in the first folder, but may not be executed, so the search must
  // pass over it.
  install('one/chromium', 0o644)
  const env = { PATH: [join(home, 'one'), join(home, 'two')].join(':') }
  expect(findBrowser({ env, platform: 'linux', home })).toBe(chromium)
  expect(findBrowser({ env: { ...env, ORVANE_BROWSER: chrome }, platform: 'linux', home })).toBe(chrome)
  // A wrong choice must be noticed, not quietly replaced.
  expect(findBrowser({ env, platform: 'linux', home, setting: join(home, 'gone') })).toBeNull()
})

test.each([
  { platform: 'darwin' as const, path: 'Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge' },
  { platform: 'win32' as const, path: 'Local/BraveSoftware/Brave-Browser/Application/brave.exe' },
])('without one on the path, the usual places of $platform are searched', ({ platform, path }) => {
  const browser = install(path)
  // With an empty path only the usual places are left; `LOCALAPPDATA` matters to Windows alone.
  const env = { PATH: '', LOCALAPPDATA: join(home, 'Local') }
  expect(findBrowser({ env, platform, home })).toBe(browser)
})

test('a browser from a snap gets its profile where it may write, one for each folder', () => {
  const script = install('bin/chromium-browser')
  writeFileSync(script, '#!/bin/sh\nexec /snap/bin/chromium "$@"\n')
  // What follows the prefix is a hash of the folder, hence `toContain` below.
  const inSnap = join(home, 'snap/chromium/common/orvane-')
  expect(chooseProfileFolder(script, '/data/one', home)).toContain(inSnap)
  expect(chooseProfileFolder('/snap/bin/chromium', '/data/one', home)).toBe(
    chooseProfileFolder(script, '/data/one', home),
  )
  expect(chooseProfileFolder(script, '/data/two', home)).not.toBe(chooseProfileFolder(script, '/data/one', home))
  // This file is empty and names no snap, so the profile stays inside the given folder.
  expect(chooseProfileFolder(install('bin/chromium'), '/data/one', home)).toBe('/data/one/browser')
})
