import { exchange, parseObject, readOrigin } from './exchange.ts'

/** Tells the back end what the status line is given, and runs the person's own command, whose output is the line. */
export async function forwardStatusLine(providerId: string, input: string, ownCommand: string): Promise<void> {
  if (ownCommand) {
    // Agent programs run it in a POSIX shell, on Windows too.
    const shell = process.platform === 'win32' ? (process.env.SHELL ?? true) : true
    const { spawn } = process.getBuiltinModule('node:child_process')
    const own = spawn(ownCommand, { shell, stdio: ['pipe', 'inherit', 'inherit'], windowsHide: true })
    own.on('error', () => {})
    own.stdin.on('error', () => {}).end(input)
  }
  // A back end that stands still must not hold up the person's line.
  const patience = setTimeout(() => {}, 1000)
  await exchange('/agents/status-line', { providerId, origin: readOrigin(), input: parseObject(input) }, false)
  clearTimeout(patience)
}
