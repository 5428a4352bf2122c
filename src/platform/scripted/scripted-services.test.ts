/*
 * Runs the services against a real child process, `test-helper.ts`, which answers each order at
 * once as if a person had used what it shows. So one call leads through the order, the pipe and
 * the report back to a callback, and the tests wait for those by polling.
 */
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { createTestLogger } from '../chromium/testing/test-shell.ts'
import { startScriptedServices } from './scripted-services.ts'

const helper = {
  program: process.execPath,
  args: [fileURLToPath(new URL('testing/test-helper.ts', import.meta.url))],
}
const picture = { size: 1, rgba: new Uint8Array(4) }

test('a helper shows tray and menu and holds keys, and one that dies is replaced', async () => {
  const complaints: string[] = []
  const services = startScriptedServices(createTestLogger(complaints), helper)
  onTestFinished(() => services.close())
  const done: string[] = []
  const tray = await services.tray!([picture])
  tray.onClick(() => done.push('click'))
  tray.setMenu([{ label: 'More', submenu: [{ label: 'Quit', click: () => done.push('quit') }] }])
  await expect.poll(() => done).toEqual(['click', 'quit'])

  // The test helper leaves out keys whose `key` is `t`, so the id is missing from its report and
  // `register` answers false.
  expect(await services.hotkeys!.register('Alt+T', () => done.push('taken'))).toBe(false)
  expect(await services.hotkeys!.register('Alt+N', () => done.push('key'))).toBe(true)
  await expect.poll(() => done.at(-1)).toBe('key')
  await services.hotkeys!.unregister('Alt+N')
  expect(await services.hotkeys!.register('Alt+M', () => done.push('next key'))).toBe(true)
  await expect.poll(() => done.at(-1)).toBe('next key')

  done.length = 0
  // The first text makes the helper exit with 3. The second replaces it among the remembered
  // orders before the exit can be noticed; otherwise each new helper would be told to die again.
  // As `done` was emptied, what arrives now stems from the replayed tray, menu and keys.
  tray.setToolTip('die')
  tray.setToolTip('live')
  await expect.poll(() => complaints.length).toBeGreaterThan(0)
  expect(complaints[0]).toContain('the desktop helper ended')
  await expect.poll(() => done).toEqual(expect.arrayContaining(['click', 'quit', 'next key']))
})

test('where the helper cannot run, no icon is shown, no key is held, and nobody waits', async () => {
  const services = startScriptedServices(createTestLogger(), { program: '/nowhere', args: [] })
  const tray = await services.tray!([picture])
  const changes: boolean[] = []
  tray.onShownChanged((isShown) => changes.push(isShown))
  // The failed start comes to light only after the tray was handed out, so the change has to be
  // heard.
  await expect.poll(() => [tray.isShown(), changes]).toEqual([false, [false]])
  expect(await services.hotkeys!.register('Alt+N', () => {})).toBe(false)
  expect(await services.hotkeys!.register('Alt+M', () => {})).toBe(false)
  await services.close()
})
