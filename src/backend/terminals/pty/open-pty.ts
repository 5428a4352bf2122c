import { constants } from 'node:os'
import { spawn } from '@lydell/node-pty'
import type { IPty } from '@lydell/node-pty'
import { createTerminalInput } from '#backend/foundation/processes/terminal-input.ts'
import { joinWindowsArguments } from '#backend/foundation/processes/windows-command-line.ts'

export interface PtyLaunch {
  command: string
  args: readonly string[]
  cwd: string
  env: Record<string, string>
  cols: number
  rows: number
}

export interface Pty {
  /** The process id; null until it is known, which takes a moment on Windows. */
  readonly pid: number | null
  /** Throws once the program has ended. */
  write(data: string): void
  resize(cols: number, rows: number): void
  /** Sends a signal to the program alone. On Windows there is only one way to end it. */
  kill(signal: NodeJS.Signals): void
}

export interface PtyListener {
  onData(data: string): void
  /** Called after the last output. A program that was ended by a signal has no code. */
  onExit(code: number | null, signal: string | null): void
}

const signalNames = new Map(Object.entries(constants.signals).map(([name, number]) => [number as number, name]))

export function openPty({ command, args, ...options }: PtyLaunch, listener: PtyListener): Pty {
  const isWindows = process.platform === 'win32'
  const pty = spawn(command, isWindows ? joinWindowsArguments(args) : [...args], { ...options, name: 'xterm-256color' })
  let hasExited = false
  // Without a listener of ours, a failed read would be thrown out of the socket and end the back end.
  ;(pty as IPty & { on(event: 'error', listener: () => void): void }).on('error', () => {})
  pty.onData((data) => listener.onData(data))
  pty.onExit(({ exitCode, signal }) => {
    hasExited = true
    if (signal) listener.onExit(null, signalNames.get(signal) ?? `signal ${signal}`)
    else listener.onExit(exitCode, null)
  })
  const type = isWindows ? undefined : createTerminalInput(pty)
  const assertRunning = () => {
    if (hasExited) throw new Error('The terminal has exited')
  }
  return {
    get pid() {
      return pty.pid > 0 ? pty.pid : null
    },
    write(data) {
      assertRunning()
      if (type) type(Buffer.from(data))
      else pty.write(data)
    },
    resize(cols, rows) {
      assertRunning()
      pty.resize(cols, rows)
    },
    kill(signal) {
      if (!hasExited) pty.kill(isWindows ? undefined : signal)
    },
  }
}
