import { expect, onTestFinished, test, vi } from 'vitest'
import { decodeErrorText } from '#common/server/coded-error.ts'
import { noWindows, openTestScreen } from '#platform/chromium/test-screen.ts'
import { createTestShell, evaluate } from '#platform/chromium/test-shell.ts'
import { connectDesktopPages } from './desktop-pages.ts'
import { openTestBackend } from './test-backend.ts'

test.skipIf(noWindows)('a window reaches the back end of its own process', { timeout: 60_000 }, async () => {
  onTestFinished(await openTestScreen())
  const desktop = createTestShell({ '/index.html': '<title>Page</title>' })
  onTestFinished(() => desktop.end())
  const { shell } = desktop
  const { root } = openTestBackend()
  let isRemote = false
  connectDesktopPages({
    root,
    channels: shell.ipc,
    pages: () => shell.windows().map(({ page }) => page),
    isRemote: () => isRemote,
  })
  await shell.start()
  const { page } = shell.createWindow({
    bridgeScript: `
      bridge.expose('invoke', bridge.invoke)
      const heard = []
      bridge.on('settings-changed', (rows) => heard.push(rows))
      bridge.expose('heard', heard)`,
  })
  await page.loadFile('index.html')
  const invoke = (...args: unknown[]) =>
    evaluate(page, `invoke(${args.map((arg) => JSON.stringify(arg)).join()}).catch((err) => 'failed: ' + err.message)`)

  expect(await invoke('app.getConnectionRole')).toBe('owner')
  await invoke('app.setSetting', 'themeMode', 'dark')
  expect(await invoke('app.getSettings')).toEqual([{ key: 'themeMode', value: 'dark' }])
  await vi.waitFor(async () => expect(await evaluate(page, 'heard')).toEqual([[{ key: 'themeMode', value: 'dark' }]]))

  const refusal = String(await invoke('app.setSetting', 'themeMode', 'blue')).replace('failed: ', '')
  expect(decodeErrorText(refusal)).toMatchObject({
    code: 'invalid_setting',
    message: 'appearance.mode must be one of: system, light, dark',
  })

  isRemote = true
  expect(await invoke('app.getSettings')).toBe("failed: 'app.getSettings' is only for pages of this computer")
  root.settingsWriter.set('themeMode', 'light')
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(await evaluate(page, 'heard.length')).toBe(1)
})
