import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { endProcessesNaming, startProgram } from '#test/kit/processes.ts'
import { missingProgram } from '#test/kit/system-programs.ts'
import { watchProgramWindows } from '../testing/program-windows.ts'

const noDesktop = noWindows ?? missingProgram('xdg-open')

test.skipIf(noDesktop || process.platform !== 'linux')(
  'a link in another program shows its task, whether Orvane runs or not',
  async () => {
    onTestFinished(await openTestScreen())
    const home = process.env.HOME!
    onTestFinished(() => endProcessesNaming(home))
    const windows = watchProgramWindows(home, join(home, '.config/Orvane'))
    Object.assign(process.env, windows.env)

    const program = await startProgram({
      command: process.execPath,
      args: ['scripts/run.js', 'start'],
      cwd: fileURLToPath(new URL('../../../', import.meta.url)),
    })
    const page = await windows.findMain()
    const { id } = await page.evaluate<{ id: string }>(`__ipc.invoke('app.createTask', 'Linked', 'The prompt')`)
    await expect.poll(() => existsSync(join(home, '.config/mimeapps.list'))).toBe(true)

    // On a bare screen it stays for as long as what it opened.
    const openLink = () => spawn('xdg-open', [`orvane://task/${id}`], { stdio: 'ignore' })
    openLink()
    await windows.find(`#/task-detail/${id}`)

    await program.kill()
    windows.forget()
    openLink()
    await windows.find(`#/task-detail/${id}`)
  },
  300_000,
)
