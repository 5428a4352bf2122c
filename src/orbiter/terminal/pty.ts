import { constants } from 'node:os'
import { createRequire } from 'node:module'
import { isSea } from 'node:sea'
import type { Readable } from 'node:stream'
import { createTerminalInput } from '#backend/foundation/processes/terminal-input.ts'
import { joinWindowsArguments } from '#backend/foundation/processes/windows-command-line.ts'
import type { HostedLaunch } from '#common/orbiter/frames.ts'

/** The package with its native part lies beside the executable, which can't hold it. */
const require = createRequire(isSea() ? process.execPath : import.meta.url)

export interface Pty {
  readonly pid: number
  write(bytes: Uint8Array): void
  resize(cols: number, rows: number): void
  pause(): void
  resume(): void
}

export interface PtyListener {
  onOutput(bytes: Buffer): void
  /** Comes after the last output. */
  onExit(exit: { code: number | null; signal: string | null }): void
}

export function openPty(launch: HostedLaunch, size: { cols: number; rows: number }, listener: PtyListener): Pty {
  const { spawn } = require('@lydell/node-pty') as typeof import('@lydell/node-pty')
  const [file = '', ...args] = launch.argv
  const name = launch.env.TERM ?? 'xterm-256color'
  const { cwd, env } = launch
  const isWindows = process.platform === 'win32'
  const pty = spawn(file, isWindows ? joinWindowsArguments(args) : args, { ...size, name, cwd, env })
  // Only a terminal that is opened for UTF-8 takes back whole characters where a program reads plain lines. Its output is
  // then read in an encoding that keeps every byte, through what the pinned library has inside. Windows knows only text.
  const encoding = isWindows ? 'utf8' : 'latin1'
  if (!isWindows) (pty as unknown as { _socket: Readable })._socket.setEncoding(encoding)
  pty.onData((output) => listener.onOutput(Buffer.from(output, encoding)))
  pty.onExit(({ exitCode, signal }) => {
    listener.onExit(signal ? { code: null, signal: signalName(signal) } : { code: exitCode, signal: null })
  })
  return {
    pid: pty.pid,
    write: isWindows ? (bytes) => pty.write(bytes as unknown as string) : createTerminalInput(pty),
    resize: (cols, rows) => pty.resize(cols, rows),
    pause: () => pty.pause(),
    resume: () => pty.resume(),
  }
}

function signalName(number: number): string {
  const found = Object.entries(constants.signals).find(([, value]) => value === number)
  return found?.[0] ?? `signal ${number}`
}
