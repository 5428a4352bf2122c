/*
 * Runs the Linux services against a real session bus and X display, with test doubles for the
 * panel and the portal and real programs for notifications, key presses and opened addresses. Each
 * test joins the desktop anew and leaves it when it finishes. What crosses a process is awaited by
 * polling, since the bus gives no moment at which the other side is done.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram, waitUntil } from '#test/kit/processes.ts'
import { missingProgram } from '#test/kit/system-programs.ts'
import { noWindows, openTestScreen } from '../chromium/testing/test-screen.ts'
import { createTestLogger } from '../chromium/testing/test-shell.ts'
import { claimLinuxScheme } from './desktop-entry.ts'
import { joinLinuxServices } from './linux-services.ts'
import { startTestPanel } from './testing/test-panel.ts'
import { startTestPortal } from './testing/test-portal.ts'

/**
 * Holds the reason for skipping: no windows, or else the first program that isn't installed.
 */
const noDesktop =
  noWindows ?? (['dbus-daemon', 'dunst', 'xdotool', 'xdg-open'] as const).map(missingProgram).find(Boolean)
/**
 * Four bytes per pixel, so a size of 16 takes 1024 bytes.
 */
const dot = (size: number) => ({ size, rgba: new Uint8Array(size * size * 4).fill(200) })

describe.skipIf(noDesktop || process.platform !== 'linux')(
  `a Linux desktop${noDesktop ? ` (skipped: ${noDesktop})` : ''}`,
  () => {
    // Does nothing until the screen is open, so the cleanup can run even if opening fails.
    let closeScreen = () => {}
    beforeAll(async () => {
      closeScreen = await openTestScreen()
    })
    afterAll(() => closeScreen())

    // Each call makes connections of its own, so two calls in one test act like two programs. The
    // complaints collect what the services log.
    async function joinDesktop() {
      const complaints: string[] = []
      const services = await joinLinuxServices(createTestLogger(complaints))
      onTestFinished(() => services.close())
      return { ...services, complaints }
    }

    test('a panel shows icon and menu, and gets them again when it restarts', async () => {
      const first = await startTestPanel()
      const { tray: createTray } = await joinDesktop()
      const tray = await createTray!([dot(16), dot(32)])
      const done: string[] = []
      const shown: boolean[] = []
      tray.onClick(() => done.push('click'))
      tray.onShownChanged((isShown) => shown.push(isShown))
      tray.setToolTip('a < b')
      const task = { label: 'fix_it', icon: dot(16), click: () => done.push('task') }
      tray.setMenu([task, { type: 'separator' }, { label: 'More', submenu: [{ label: 'Off', enabled: false }] }])

      await expect.poll(() => first.readIcon()).toEqual({ sizes: [16, 32], toolTip: 'a &lt; b' })
      // Keeps the id for later, when this menu has been replaced and its label can no longer be
      // looked up.
      const [shownTask] = await first.readMenu()
      // The doubled underscore is how a plain one travels in a menu label.
      expect(await first.readMenu()).toMatchObject([
        { label: 'fix__it', hasIcon: true },
        { hasIcon: false },
        { label: 'More', items: [{ label: 'Off', enabled: false }] },
      ])
      await first.choose('fix__it')
      await first.click()
      expect([done, tray.isShown()]).toEqual([['task', 'click'], true])

      // The menu changes while the person looks at it: a click does what they read.
      tray.setMenu([{ label: 'Quit', click: () => done.push('quit') }])
      // Chooses by the id from the old menu, which must still run the old task and not the new
      // Quit.
      await first.chooseId(shownTask!.id)
      expect(done).toEqual(['task', 'click', 'task'])

      // Locking first makes the loss of the panel look like a locked screen: listeners hear that
      // the icon is gone, while `isShown` keeps saying true.
      await first.lock()
      await first.end()
      await expect.poll(() => shown).toEqual([true, false])
      // Orvane ends without a window and an icon, but not because the person went for lunch.
      expect(tray.isShown()).toBe(true)
      const second = await startTestPanel()
      onTestFinished(() => second.end())
      // The new panel has to be registered with before its menu can be read, without any call on
      // the tray here.
      await expect.poll(() => second.registered).toHaveLength(1)
      await second.choose('Quit')
      // The second panel got the menu that was set last, and listeners heard the icon come back.
      expect([done.at(-1), shown]).toEqual(['quit', [true, false, true]])
    })

    test('the dock hears the count', async () => {
      const panel = await startTestPanel()
      onTestFinished(() => panel.end())
      const { setLauncherCount } = await joinDesktop()
      setLauncherCount!(3)
      setLauncherCount!(0)
      // Zero has to be sent as well, or the dock would keep showing 3.
      await expect.poll(() => panel.counts).toEqual([3, 0])
    })

    test('a notification tells of its click, its buttons and its end', async () => {
      const { notify } = await joinDesktop()
      // No notification service runs yet, so the answer is null rather than an error.
      expect(await notify!({ title: 'Nobody shows it' })).toBeNull()
      await using dunst = await startProgram({ command: 'dunst', args: [] })
      const dunstctl = (...args: string[]) => spawnSync('dunstctl', args, { encoding: 'utf8' }).stdout
      // Until dunst answers on the bus, a notification could still find no service.
      await waitUntil(() => dunstctl('count', 'displayed').includes('0'), { what: 'dunst to be there' })

      const heard: string[] = []
      const show = (title: string) =>
        notify!({
          title,
          body: '<b>1</b> & 2',
          actions: ['Allow', 'Deny'],
          onClick: () => heard.push(`${title} clicked`),
          onAction: (index) => heard.push(`${title} ${index}`),
          onClose: () => heard.push(`${title} closed`),
        })
      await show('A')
      await expect.poll(() => dunstctl('count', 'displayed').trim()).toBe('1')
      // Invokes the default action, which must arrive as a click and not as one of the two
      // buttons.
      dunstctl('action', '0')
      await expect.poll(() => heard).toEqual(['A clicked', 'A closed'])
      const shown = await show('B')
      shown!.close()
      // Closing from this side is reported like any other end.
      await expect.poll(() => heard.at(-1)).toBe('B closed')
      // It is no longer displayed, so its body is read from the history.
      expect(JSON.parse(dunstctl('history')).data[0][0]).toMatchObject({ body: { data: expect.stringContaining('1') } })
      await dunst.kill()
    })

    test('a key is heard whatever locks are on, and one that is taken is refused', async () => {
      const { hotkeys } = await joinDesktop()
      const { hotkeys: others, complaints } = await joinDesktop()
      let presses = 0
      const press = (...keys: string[]) => spawnSync('xdotool', ['key', ...keys])
      expect(await hotkeys!.register('Shift+Alt+N', () => presses++)).toBe(true)
      // The first client holds the key on the same display. Being refused is a normal answer, so
      // nothing is logged.
      expect(await others!.register('Shift+Alt+N', () => presses++)).toBe(false)
      expect(complaints).toEqual([])

      press('shift+alt+n')
      // Presses the key with Num Lock, with both locks, then with Caps Lock alone, and ends with
      // both off. With the plain press before, that makes 4.
      press('Num_Lock', 'shift+alt+n', 'Caps_Lock', 'shift+alt+n', 'Num_Lock', 'shift+alt+n', 'Caps_Lock')
      await expect.poll(() => presses).toBe(4)

      await hotkeys!.unregister('Shift+Alt+N')
      // Adds ten per press, which shows whose listener ran: only the second press matches, so 4
      // becomes 14, and the released listener adds nothing.
      expect(await others!.register('Shift+Alt+N', () => (presses += 10))).toBe(true)
      press('alt+n', 'shift+alt+n')
      await expect.poll(() => presses).toBe(14)
    })

    test('where nobody may grab keys, the desktop keeps them and asks the person', async () => {
      // Turns X11 grabbing off even though the test screen's display is still there.
      vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
      onTestFinished(() => void vi.unstubAllEnvs())
      // Without a portal on the bus there are no hotkeys. The choice is made once while joining,
      // hence the second join below.
      expect((await joinDesktop()).hotkeys).toBeNull()
      const portal = await startTestPortal()
      onTestFinished(() => portal.end())
      const { hotkeys } = await joinDesktop()
      let presses = 0
      expect(await hotkeys!.register('Mod+Shift+N', () => presses++)).toBe(true)
      const [[session, trigger]] = [...portal.bound] as [[string, string]]
      // `Mod` becomes Control in the portal's notation, and the letter is lower case.
      expect(trigger).toBe('CTRL+SHIFT+n')
      portal.press(session)
      await expect.poll(() => presses).toBe(1)
      await hotkeys!.unregister('Mod+Shift+N')
      expect(portal.bound.size).toBe(0)
      // A person who declines gives false, the same answer as a taken key.
      portal.declines = true
      expect(await hotkeys!.register('Alt+N', () => presses++)).toBe(false)
    })

    test('the desktop opens addresses with this program, which gets them behind its switches', async () => {
      // The script writes each argument on a line of its own, into a file beside itself.
      using folder = temporaryFolder({
        program: '#!/bin/sh\nprintf "%s\\n" "$@" > "$(dirname "$0")/given"\n',
        'icon.svg': '<svg xmlns="http://www.w3.org/2000/svg"/>',
      })
      const path = join(folder.path, 'program')
      chmodSync(path, 0o755)
      const program = { path, args: ['start'], icon: join(folder.path, 'icon.svg') }
      await claimLinuxScheme('orvane', program)
      // Carries text that looks like a switch and a shell command; both must arrive unchanged as
      // part of one argument.
      const address = 'orvane://task/t1?prompt=--quit&x=$(id)'
      spawnSync('xdg-open', [address])
      const given = () => existsSync(join(path, '../given')) && readFileSync(join(path, '../given'), 'utf8')
      // The last, empty part stands for the line break after the address.
      await expect.poll(given).toBe(['start', '--', address, ''].join('\n'))

      const entry = join(process.env.HOME!, '.local/share/applications/orvane.desktop')
      const before = statSync(entry).mtimeMs
      await claimLinuxScheme('orvane', program)
      // An unchanged time shows that the second claim didn't write the entry again.
      expect(statSync(entry).mtimeMs).toBe(before)
    })

    test('without a bus there is no tray, and nothing fails', async () => {
      const address = process.env.DBUS_SESSION_BUS_ADDRESS
      onTestFinished(() => void (process.env.DBUS_SESSION_BUS_ADDRESS = address))
      for (const missing of ['', 'unix:path=/nowhere']) {
        process.env.DBUS_SESSION_BUS_ADDRESS = missing
        // Hotkeys aren't checked, since on X11 they work without a bus.
        expect(await joinDesktop()).toMatchObject({ tray: null, notify: null, setLauncherCount: null })
      }
    })
  },
)
