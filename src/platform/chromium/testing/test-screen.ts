import { spawn } from 'node:child_process'
import type { Readable } from 'node:stream'
import { missingProgram } from '#test/kit/system-programs.ts'

/** Why windows cannot be tested on this machine; nothing when they can. */
export const noWindows = missingProgram('Xvfb')

/** Points `DISPLAY` to a screen: the one that is there, or an invisible one of its own. Answers how to end it. */
export async function openTestScreen(): Promise<() => void> {
  if (process.env.DISPLAY || process.platform !== 'linux') return () => {}
  const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1280x800x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const number = await new Promise<string>((resolve, reject) => {
    ;(screen.stdio[3] as Readable).once('data', (line: Buffer) => resolve(line.toString().trim()))
    screen.once('exit', (code) => reject(new Error(`Xvfb ended with code ${code}`)))
  })
  process.env.DISPLAY = `:${number}`
  return () => {
    delete process.env.DISPLAY
    screen.kill()
  }
}
