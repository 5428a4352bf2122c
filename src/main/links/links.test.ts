import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { evaluate } from '#platform/chromium/testing/test-shell.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, startProgram, waitUntil } from '#test/kit/processes.ts'
import { welcomeProfile } from '#test/kit/welcomed-profile.ts'
import { interfaceOf, patiently, see, shareTestScreen, startTestDesktop } from '../testing/test-desktop.ts'

const projectFolder = fileURLToPath(new URL('../../../', import.meta.url))

describe.skipIf(noWindows)('links from outside', { timeout: 300_000 }, () => {
  shareTestScreen()

  test('open a window where none is, and else the one that shows the task', async () => {
    const { root, folder } = openTestBackend()
    const { id } = await root.handlers.app.createTask('Linked', '')
    const { openLink, windows, shell, lines } = await startTestDesktop(root, folder)

    openLink(`orvane://task/${id}`)
    openLink('orvane://settings/appearance.mode')
    // Two links come in a row while there is no window. They must share one window, and the later
    // link decides what it shows.
    const first = windows.main()!
    expect(shell.windows()).toEqual([first])
    await see(first, 'location.hash').toBe('#/settings/appearance#setting-appearance.mode')

    const second = windows.open()
    await interfaceOf(second)
    await evaluate(first.page, `location.hash = '#/task-detail/${id}'`)
    await expect.poll(() => windows.shows(first)?.taskId, patiently).toBe(id)
    second.focus()
    // The capital letters and the query must not hide that this is the task in the first window.
    // Focus was just given to the second window, so its return to the first can only come from the
    // link.
    openLink(`orvane://TASK/${id}?comment=1`)
    await expect.poll(() => first.focused, patiently).toBe(true)
    await evaluate(second.page, `__native.protocol.openLink('orvane://task/new?prompt=Try%20it')`)
    await see(second, `document.querySelector('[role=dialog]')?.textContent.includes('Try it')`).toBe(true)

    const changes = windows.open({ initialRoute: `#/changes/${id}` })
    await interfaceOf(changes)
    // Asks from a third window whether some window shows the task: true for `id`, which the first
    // window shows, and false for `another`, which none does.
    const hand = (task: string) =>
      evaluate(
        changes.page,
        `__native.protocol.openInWindowShowingTask('orvane://task/${task}', '/task-detail/${task}?draft=draft%3A${task}')`,
      )
    // Without this the poll below would prove nothing, as the first window might have kept its
    // focus.
    expect(first.focused).toBe(false)
    expect([await hand(id), await hand('another')]).toEqual([true, false])
    await expect.poll(() => first.focused, patiently).toBe(true)

    openLink('https://example.com/?token=secret')
    expect(JSON.stringify(lines)).toContain('what was to be opened is no link')
    expect(JSON.stringify(lines)).not.toContain('secret')
  })

  test('start Orvane, and reach the one that runs', async () => {
    using home = temporaryFolder()
    const dataDir = join(home.path, 'data')
    welcomeProfile(dataDir)
    const root = openScratchBackend(home.path, createRecordingLogger().logger)
    const { id } = await root.handlers.app.createTask('Linked', '')
    await root.shutdown({ endSessions: true })
    const browserFile = join(home.path, 'browser')
    // Port 0 lets the browser pick a free port, which it writes to `DevToolsActivePort` in its
    // profile folder.
    writeFileSync(browserFile, `#!/bin/sh\nexec ${findBrowser()} --remote-debugging-port=0 "$@"\n`, { mode: 0o755 })
    const start = (address: string) =>
      startProgram({
        command: process.execPath,
        args: ['scripts/run.js', 'start', `--user-data-dir=${dataDir}`, '--', address],
        cwd: projectFolder,
        env: { HOME: home.path, ORVANE_BROWSER: browserFile },
      })

    await using orvane = await start(`orvane://task/${id}`)
    const portFile = join(dataDir, 'browser/DevToolsActivePort')
    // The port is the first line of the file. While the file is missing or empty the value is
    // falsy, so the wait goes on.
    const port = await waitUntil(() => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0], {
      what: 'a browser',
      timeoutMs: 120_000,
    })
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    const addresses = () => browser.contexts().flatMap((context) => context.pages().map((page) => page.url()))
    await expect.poll(addresses, patiently).toEqual([expect.stringContaining(`#/task-detail/${id}`)])
    expect(await browser.contexts()[0]!.pages()[0]!.evaluate('__native.fromCheckout')).toBe(true)

    await using second = await start('orvane://settings/appearance.mode')
    expect(await second.exited).toMatchObject({ code: 0 })
    await expect.poll(addresses, patiently).toEqual([expect.stringContaining('#/settings/appearance')])
    // For a browser reached over CDP this only disconnects, so the processes are ended separately
    // below.
    await browser.close()
    await orvane.kill()
    endProcessesNaming(home.path)
  })
})
