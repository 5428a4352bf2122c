/*
 * Runs the whole program on a test screen and opens the same `orvane:` link through the desktop in
 * three situations: with a window open, with the program running but its window closed, and after
 * it has quit. Each time a window must show the task that the link names.
 */
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { startTestPanel } from '#platform/linux/testing/test-panel.ts'
import { endProcessesNaming, startProgram } from '#test/kit/processes.ts'
import { missingProgram } from '#test/kit/system-programs.ts'
import { watchProgramWindows } from '../testing/program-windows.ts'
import { patiently } from '../testing/test-desktop.ts'

const noDesktop = noWindows ?? missingProgram('xdg-open') ?? missingProgram('dbus-daemon')

test.skipIf(noDesktop || process.platform !== 'linux')(
  'a link in another program shows its task, whether Orvane runs, has a window, or neither',
  async () => {
    onTestFinished(await openTestScreen())
    const home = process.env.HOME!
    // Ends programs by the home folder they name, since the last link starts one that `program`
    // doesn't stand for.
    onTestFinished(() => endProcessesNaming(home))
    const panel = await startTestPanel()
    onTestFinished(() => panel.end())
    const windows = watchProgramWindows(home, join(home, '.config/Orvane'))
    // Set before anything is started, because `xdg-open` and whatever it opens inherit this
    // environment.
    Object.assign(process.env, windows.env)

    const program = await startProgram({
      command: process.execPath,
      args: ['scripts/run.js', 'start'],
      cwd: fileURLToPath(new URL('../../../', import.meta.url)),
    })
    const page = await windows.findMain()
    const { id } = await page.evaluate<{ id: string }>(`__ipc.invoke('app.createTask', 'Linked', 'The prompt')`)
    // The program claims the scheme only after its start, so a link opened before this file exists
    // might find nobody to open it.
    await expect.poll(() => existsSync(join(home, '.config/mimeapps.list'))).toBe(true)

    // On a bare screen it stays for as long as what it opened.
    const openLink = () => spawn('xdg-open', [`orvane://task/${id}`], { stdio: 'ignore' })
    openLink()
    const shown = await windows.find(`#/task-detail/${id}`)

    // The panel shows the icon, so the program stays after its last window.
    await expect.poll(() => panel.registered, patiently).toHaveLength(1)
    await shown.close()
    openLink()
    await windows.find(`#/task-detail/${id}`)

    // Quits through the panel, with a clean exit code, so that the last link meets no running
    // program and has to start one.
    await panel.choose('Quit')
    expect(await program.exited).toMatchObject({ code: 0 })
    windows.forget()
    openLink()
    await windows.find(`#/task-detail/${id}`)
  },
  300_000,
)
