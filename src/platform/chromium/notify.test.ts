/*
 * Runs the browser's notifications against a real dunst and reads from `dunstctl` how many are on
 * screen. One shell goes through clicks with and without a window, a withdrawn notice and one left
 * at the stop, so each step relies on the one before having cleared the screen.
 */
import { spawnSync } from 'node:child_process'
import { expect, onTestFinished, test } from 'vitest'
import { startProgram } from '#test/kit/processes.ts'
import { missingProgram } from '#test/kit/system-programs.ts'
import { createTestShell } from './testing/test-shell.ts'
import { noWindows, openTestScreen } from './testing/test-screen.ts'

const noNotices = noWindows ?? missingProgram('dunst')

test.skipIf(noNotices)(
  'the browser notifies with and without a window, and hears the click',
  async () => {
    onTestFinished(await openTestScreen())
    await using dunst = await startProgram({ command: 'dunst', args: [] })
    const dunstctl = (...args: string[]) => spawnSync('dunstctl', args, { encoding: 'utf8' }).stdout.trim()
    await expect.poll(() => dunstctl('count', 'displayed')).toBe('0')
    const own = createTestShell({ '/index.html': '<title>Page</title>' })
    onTestFinished(() => own.end())
    const { shell } = own
    await shell.start()
    const window = shell.createWindow()
    await window.page.loadFile('index.html')

    const heard: string[] = []
    const show = async (title: string) => {
      const onClick = () => heard.push(title)
      // The body has a closing tag, backticks and a placeholder, which would break the evaluated
      // expression if they were not quoted as data.
      const shown = await shell.notify!({ title, body: '</script> `${1}`', silent: true, onClick })
      // Exactly one: a notice left from an earlier step would fail here.
      await expect.poll(() => dunstctl('count', 'displayed')).toBe('1')
      return shown!
    }
    const click = async () => {
      dunstctl('action', '0')
      await expect.poll(() => dunstctl('count', 'displayed')).toBe('0')
    }
    await show('from a page')
    await click()

    // This browser goes with its last window, and the next one takes its place.
    window.destroy()
    // The second notice must not be asked for while the window still counts.
    await expect.poll(() => shell.windows()).toEqual([])
    await show('without a window')
    await click()
    expect(heard).toEqual(['from a page', 'without a window'])

    const withdrawn = await show('withdrawn')
    withdrawn.close()
    await expect.poll(() => dunstctl('count', 'displayed')).toBe('0')

    await show('left behind')
    await shell.stop()
    // Not polled, unlike the others: `stop` must have taken the notice away by the time it
    // resolves.
    expect(dunstctl('count', 'displayed')).toBe('0')
    expect(own.complaints).toEqual([])
    await dunst.kill()
  },
  60_000,
)
