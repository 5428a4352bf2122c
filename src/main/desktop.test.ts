/*
 * Runs the whole desktop with real windows against a test backend, and looks at it from inside its
 * pages. Two of the tests stop the shell and start a second desktop on the same backend and
 * folder, to see what was kept. The third lets a window show a server's page and then kills that
 * server. The steps in a test build on each other, so their order matters.
 */
import { describe, expect, test } from 'vitest'
import type { ListedWindow } from '#contract/desktop-channels/host-bridge.ts'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { evaluate } from '#platform/chromium/testing/test-shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import { startServer } from '#test/kit/server.ts'
import { interfaceOf, patiently, see, shareTestScreen, startTestDesktop } from './testing/test-desktop.ts'
import type { RemoteBinding } from './windows/first-load.ts'
import { defaultWindowRecord } from './windows/placement.ts'

/**
 * Expects exactly one button with that label in an open alert dialog. The click follows 50 ms
 * after the count, so the evaluation has its answer before the click can close the window it runs
 * in.
 */
const press = (window: ShellWindow, label: string) =>
  see(
    window,
    `[...document.querySelectorAll('[role=alertdialog] button')]
      .filter((button) => button.textContent === '${label}').map((button) => setTimeout(() => button.click(), 50)).length`,
  ).toBe(1)

describe.skipIf(noWindows)('the desktop', { timeout: 300_000 }, () => {
  shareTestScreen()

  test('pages show targets and ask before work is lost; places and zoom outlive a restart', async () => {
    const { root, folder } = openTestBackend()
    const { windows, quitting, zoom, shell, registry } = await startTestDesktop(root, folder)
    const first = windows.showMain()
    // Its page is not there yet.
    windows.showTarget({ sessionId: 's1' })
    // The target was given before the page could take it, so it must have been kept until the page
    // was ready.
    await see(first, 'location.hash').toBe('#/dashboard?session=s1')
    expect(windows.shows(first)).toEqual({ sessionId: 's1' })

    const second = windows.open()
    await interfaceOf(second)
    const listed = (await evaluate(second.page, '__native.window.listWindows()')) as ListedWindow[]
    expect(listed.map(({ id, isCurrent }) => [id, isCurrent])).toEqual([
      [first.id, false],
      [second.id, true],
    ])
    // Goes through the second window's bridge, which shows that one window can bring another to
    // the front.
    await evaluate(second.page, `__native.window.focusWindow(${first.id})`)
    await expect.poll(() => first.focused).toBe(true)
    await evaluate(second.page, '__native.window.setUnsavedWork(true)')
    const quit = quitting.quit()
    // The question about quitting is expected in the focused window, or in the main one when none
    // has the focus. Cancelling must settle the quit with false and leave everything open.
    const asked = shell.windows().find(({ focused }) => focused) ?? windows.main()!
    await press(asked, 'Cancel')
    expect(await quit).toBe(false)
    // Closing asks each time while there is unsaved work: after 'Cancel' the window stays and its
    // dialog goes, and the second attempt ends with 'Discard and close'.
    second.close()
    await press(second, 'Cancel')
    await see(second, `document.querySelector('[role=alertdialog]')`).toBeNull()
    second.close()
    await press(second, 'Discard and close')
    await expect.poll(() => second.destroyed, patiently).toBe(true)

    const launcher = windows.openLauncher()
    await see(launcher, 'location.search').toBe('?mode=launcher')
    // A second call gives the launcher that is already open, and the launcher doesn't become the
    // main window.
    expect([windows.openLauncher(), windows.main()]).toEqual([launcher, first])

    const bounds = { x: 40, y: 50, width: 900, height: 600 }
    first.setBounds(bounds)
    zoom.set(1.5)
    const looks = '[screenX, screenY, outerWidth, innerWidth, __native.window.getState().zoom]'
    // At a zoom of 1.5 the 900 pixels outside are 600 inside. The precision of -1.5 allows a
    // difference of just under 16, which leaves room for a window frame.
    await see(first, looks).toEqual([40, 50, 900, expect.closeTo(600, -1.5), 1.5])
    registry.close()
    await shell.stop()

    const next = await startTestDesktop(root, folder)
    expect(next.stored).toMatchObject([{ bounds, route: '#/dashboard?session=s1' }])
    // Neither the zoom nor the place is set again here, so both must come from what the first
    // start stored.
    const restored = next.windows.open({ restoreFrom: next.stored[0]! })
    await see(restored, looks).toEqual([40, 50, 900, expect.closeTo(600, -1.5), 1.5])
  })

  test("a theme file reaches the window, and the next start's first frame", async () => {
    const { root, folder } = openTestBackend()
    const { windows, shell } = await startTestDesktop(root, folder)
    const window = windows.open({ initialRoute: '#/settings/appearance' })
    await see(window, `!!document.querySelector('[aria-label="Open the themes folder"]')`).toBe(true)
    // The lightness, chroma and hue of this colour serve as the mark that is looked for after the
    // restart.
    const theme = { id: 'harbor', name: 'Harbor', extends: 'dark', colors: { 'surface-canvas': 'oklch(0.2 0.05 250)' } }
    await root.userThemes.save({ text: JSON.stringify({ name: 'Harbor', themes: [theme] }) })
    const tile = `document.querySelector('[aria-label="Use Harbor when dark"]')`
    // Clicks the tile and reads its state in one expression. As long as the tile isn't there, the
    // result is undefined.
    await see(window, `(${tile}?.click(), ${tile}?.ariaPressed)`).toBe('true')
    // The page shows the choice before it need be stored, so the shell is stopped only once the
    // setting has arrived.
    await expect.poll(() => root.db.getSetting('themeDark')).toBe('harbor')
    await shell.stop()

    const next = await startTestDesktop(root, folder)
    await see(next.windows.showMain(), 'globalThis.__native?.window.getThemeBoot()?.themeBlobs').toContain(
      '0.2 0.05 250',
    )
  })

  test("a server's page that keeps failing gives way to the recovery screen", async () => {
    const { root, folder } = openTestBackend()
    await using server = await startServer()
    // Exchanges the code in the server's sign-in address for a token, as the window needs one to
    // open the server's page.
    const body = JSON.stringify({ bootstrap: new URL(server.signInAddress).searchParams.get('bootstrap') })
    const answer = await fetch(`${server.origin}/api/auth/exchange`, { method: 'POST', body })
    const targetBinding: RemoteBinding = {
      kind: 'remote',
      baseUrl: server.origin,
      token: ((await answer.json()) as { token: string }).token,
      config: { id: 'c1', name: 'Far', type: 'loopback' },
    }
    const { windows, shell, lines, state } = await startTestDesktop(root, folder)
    const record = defaultWindowRecord('k', { kind: 'remote', configId: 'c1' }, undefined, shell.primaryDisplay())
    const window = windows.open({ restoreFrom: { ...record, route: '#/dashboard?session=far' }, targetBinding })
    // Ties the window to the server, so that the recovery screen can later name the connection it
    // belonged to.
    state.connectionManager!.bindWindow(window.id, targetBinding, async () => {}, undefined)
    await interfaceOf(window)
    // The page comes from the server itself, and the global __ipc must not exist there.
    await see(window, '[location.origin, typeof __ipc]').toEqual([server.origin, 'undefined'])
    await see(window, `navigator.permissions.query({ name: 'microphone' }).then(({ state }) => state)`).toBe('granted')

    await server.kill()
    window.page.reload()
    // The recovery screen has to keep both the connection and the route, so that reconnecting can
    // lead back to the same session. The detail is the expected refusal of the type 'loopback'.
    await see(window, `location.search + JSON.stringify(globalThis.__native?.window.peekPendingReconnect())`).toBe(
      '?mode=recovery{"configId":"c1","postConnectRoute":"#/dashboard?session=far",' +
        `"detail":"Orvane can't open connections of the type \\"loopback\\"."}`,
    )
    // The token was in use throughout the failure, and no log line may have picked it up.
    expect(JSON.stringify(lines)).not.toContain(targetBinding.token)
  })
})
