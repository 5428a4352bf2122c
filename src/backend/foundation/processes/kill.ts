import { spawn } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { isPidTaken } from './is-pid-taken.ts'
import { windowsSystemProgram } from './windows-system-program.ts'

/** How long a program may take to end after it was asked to, before it is forced. */
const forceAfterMs = 2000

export const hasExited = (child: Pick<ChildProcess, 'exitCode' | 'signalCode'>) =>
  child.exitCode !== null || child.signalCode !== null

/** Asks a child to end and forces it when it has not closed 2000 ms later. */
export function endChild(child: ChildProcess): void {
  if (hasExited(child)) return letGoOfOutput(child)
  child.once('exit', () => letGoOfOutput(child))
  child.kill('SIGTERM')
  const force = setTimeout(() => child.kill('SIGKILL'), forceAfterMs)
  child.once('close', () => clearTimeout(force))
}

/**
 * Closes our end of a child's output. Descendants may hold it open for as long as they like, and the child would not
 * count as closed until then.
 */
function letGoOfOutput(child: ChildProcess): void {
  child.stdout?.destroy()
  child.stderr?.destroy()
}

/** Ends a child that leads its own process group (on Windows: any child) together with its descendants. */
export function killProcessTree(
  child: Pick<ChildProcess, 'pid' | 'exitCode' | 'signalCode' | 'kill'>,
  signal: NodeJS.Signals,
): void {
  // The system gives its number to another process only once nothing is left of its group.
  if (child.pid === undefined || (hasExited(child) && isPidTaken(child.pid))) return
  killTree(child.pid, signal, () => child.kill(signal))
}

export function killProcessTreeByPid(pid: number, signal: NodeJS.Signals): void {
  killTree(pid, signal, () => process.kill(pid, signal))
}

function killTree(pid: number, signal: NodeJS.Signals, killAlone: () => unknown): void {
  // The group of pid 1 is, for kill(2), every process of the user.
  if (!Number.isSafeInteger(pid) || pid < 2 || pid === process.pid) return
  if (process.platform === 'win32') return taskkill(pid, signal, killAlone)
  if (!attempt(() => process.kill(-pid, signal))) attempt(killAlone)
}

function taskkill(pid: number, signal: NodeJS.Signals, killAlone: () => unknown): void {
  const force = signal === 'SIGKILL'
  const fallBack = () => force && attempt(killAlone)
  try {
    const args = ['/pid', String(pid), '/t', ...(force ? ['/f'] : [])]
    const killer = spawn(windowsSystemProgram('taskkill.exe'), args, { stdio: 'ignore', windowsHide: true })
    killer.once('error', fallBack)
    killer.once('exit', (code) => code !== 0 && fallBack())
    killer.unref()
  } catch {
    fallBack()
  }
}

/** Tries to kill, and answers whether that worked. A process that is already gone, or is not ours, is no failure. */
function attempt(kill: () => unknown): boolean {
  try {
    kill()
    return true
  } catch {
    return false
  }
}
