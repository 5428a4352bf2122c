import { describe, expect, test } from 'vitest'
import type { AppMenuItem } from '#contract/desktop-channels/app-menu.ts'
import { hotkeyOverridesKey } from '#contract/hotkeys/overrides.ts'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { evaluate } from '#platform/chromium/testing/test-shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import { interfaceOf, patiently, see, shareTestScreen, startTestDesktop } from '../testing/test-desktop.ts'
import { toCaughtKeys } from './caught-keys.ts'

test.each([
  ['Mod+Shift+N', [{ control: true, alt: false, shift: true, key: 'n', code: 'KeyN' }]],
  ['Mod+0', [expect.objectContaining({ key: '0' }), expect.objectContaining({ code: 'Digit0' })]],
  ['Mod++', [expect.objectContaining({ key: '+', shift: false }), expect.objectContaining({ key: '+', shift: true })]],
])('a page hands over the presses of %s', (combo, keys) => {
  expect(toCaughtKeys(combo, false)).toEqual(keys)
})

describe.skipIf(noWindows)('the application menu', { timeout: 300_000 }, () => {
  shareTestScreen()

  const control = 2
  const shift = 8
  const press = async ({ page }: ShellWindow, key: string, code = key, modifiers = 0) => {
    const event = {
      key,
      code,
      modifiers,
      windowsVirtualKeyCode: key === 'Enter' ? 13 : key.toUpperCase().charCodeAt(0),
    }
    for (const type of ['keyDown', 'keyUp']) await page.devtools.send('Input.dispatchKeyEvent', { ...event, type })
  }

  test('is used by keyboard, and does nothing that it did not offer', async () => {
    const { root, folder } = openTestBackend()
    const { windows, zoom } = await startTestDesktop(root, folder)
    const window = windows.showMain()
    await interfaceOf(window)
    const button = `document.querySelector('[data-slot=top-bar] [aria-haspopup=menu]')`
    // The page takes the focus when it is there.
    await see(window, `!!${button} && document.activeElement.isContentEditable`).toBe(true)
    await evaluate(window.page, `${button}.focus()`)
    await press(window, 'Enter')
    const focused = () => see(window, 'document.activeElement.textContent')
    await focused().toMatch(/^File/)
    for (const [key, item] of [
      ['ArrowDown', /^Edit/],
      ['ArrowDown', /^View/],
      ['ArrowRight', /^Command palette/],
      ['ArrowUp', /^Command palette/],
      ['End', /^Toggle full screen/],
      ['ArrowUp', /^Zoom out/],
      ['ArrowUp', /^Zoom in/],
    ] as const) {
      await press(window, key)
      await focused().toMatch(item)
    }
    await press(window, 'Enter')
    await expect.poll(() => zoom.get(), patiently).toBe(1.1)

    const choose = (id: string) => evaluate(window.page, `__native.window.chooseAppMenuItem('${id}')`)
    await choose('zoom-in')
    const menus = (await evaluate(window.page, '__native.window.popupAppMenu({ x: 0, y: 0 })')) as AppMenuItem[]
    const items = menus.flatMap((menu) => (menu.type === 'submenu' ? menu.items : []))
    expect(items).toContainEqual({ type: 'item', id: 'new-task', label: 'New task', enabled: true, combo: 'Mod+N' })
    expect(items).not.toContainEqual(expect.objectContaining({ id: 'check-for-updates' }))
    await choose('check-for-updates')
    await choose('zoom-in')
    expect(zoom.get()).toBe(1.1)
  })

  test('a window is named in the language that is chosen while it is open', async () => {
    const { root, folder } = openTestBackend()
    const { windows } = await startTestDesktop(root, folder)
    const window = windows.showMain()
    await see(window, 'document.title').toBe('Tasks - Orvane')
    root.settingsWriter.set('locale', '"es"')
    await expect.poll(() => evaluate(window.page, 'document.title'), patiently).toBe('Tareas - Orvane')
  })

  test('keys are the page’s before they are the window’s, and follow the person’s own combinations', async () => {
    const { root, folder } = openTestBackend()
    const { windows, shell, state } = await startTestDesktop(root, folder)
    const window = windows.showMain()
    await interfaceOf(window)
    await see(window, 'document.title').toBe('Tasks - Orvane')

    const focused = `document.activeElement?.getAttribute('role')`
    await see(window, focused).toBe('textbox')
    // The page takes this one and leads to its form for a new task, though the browser would open a window.
    await evaluate(window.page, 'document.activeElement.blur()')
    await press(window, 'n', 'KeyN', control)
    await see(window, focused).toBe('textbox')

    await evaluate(window.page, 'globalThis.isOld = true')
    await evaluate(window.page, `addEventListener('keydown', (event) => event.preventDefault(), { once: true })`)
    await press(window, 'r', 'KeyR', control)
    await press(window, 'N', 'KeyN', control | shift)
    await expect.poll(() => shell.windows().length, patiently).toBe(2)
    expect(await evaluate(window.page, 'globalThis.isOld')).toBe(true)
    await press(window, 'r', 'KeyR', control)
    await see(window, 'globalThis.isOld').toBeUndefined()
    await interfaceOf(window)

    root.settingsWriter.set(
      hotkeyOverridesKey,
      JSON.stringify({ 'new-window': ['Mod+Shift+Y'], 'new-local-window': ['Mod+Shift+U'] }),
    )
    await expect.poll(() => state.mainHotkeys!.comboOf('new-window')).toBe('Mod+Shift+Y')
    await evaluate(window.page, '0')
    await press(window, 'N', 'KeyN', control | shift)
    await evaluate(window.page, '0')
    await press(window, 'Y', 'KeyY', control | shift)
    await expect.poll(() => shell.windows().length, patiently).toBe(3)
    // The main process alone runs this one, which has no key unless the person gives it one.
    await press(window, 'U', 'KeyU', control | shift)
    await expect.poll(() => shell.windows().length, patiently).toBe(4)

    const heard: boolean[] = []
    state.mainHotkeys!.onCapturingChange((isCapturing) => heard.push(isCapturing))
    const other = shell.windows().at(-1)!
    // The one before it may be shown later, and take the focus.
    for (const each of shell.windows()) await interfaceOf(each)
    other.focus()
    await expect.poll(() => other.focused, patiently).toBe(true)
    await evaluate(
      other.page,
      `captured = []; __hotkeys.onCaptured(({ key }) => captured.push(key)); __hotkeys.setCapturing(true)`,
    )
    await expect.poll(() => heard, patiently).toEqual([true])
    await press(other, 'Y', 'KeyY', control | shift)
    await see(other, 'captured').toEqual(['Y'])
    other.page.reload()
    await expect.poll(() => heard, patiently).toEqual([true, false])
    expect(shell.windows()).toHaveLength(4)
  })
})
