import { spawn, type ChildProcess } from 'node:child_process'
import { hasExited } from '#backend/foundation/processes/kill.ts'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'

const taskkillTimeoutMs = 5000

/** Makes `child.kill` end the whole tree: on Windows, git's launcher would leave git itself and its hooks running. */
export function installWindowsTreeKill(child: ChildProcess, start: typeof spawn = spawn): void {
  const killAlone = child.kill.bind(child)
  let asked = false

  child.kill = (signal = 'SIGTERM') => {
    if (typeof signal === 'number' || child.pid === undefined || hasExited(child)) return killAlone(signal)
    if (asked) return true
    asked = true
    Object.assign(child, { killed: true })
    child.prependOnceListener('exit', (code) => {
      // What taskkill ends exits with 1, which would read as a failure of git.
      if (code === 1) Object.assign(child, { exitCode: null, signalCode: signal })
      if (child.signalCode === null) return
      child.stdout?.destroy()
      child.stderr?.destroy()
    })

    let fellBack = false
    const fallBack = () => {
      if (fellBack || hasExited(child)) return
      fellBack = true
      try {
        killAlone(signal)
      } catch {
        // It ended meanwhile.
      }
    }
    try {
      const options = { stdio: 'ignore', windowsHide: true, timeout: taskkillTimeoutMs } as const
      start(windowsSystemProgram('taskkill.exe'), ['/T', '/F', '/PID', String(child.pid)], options)
        .once('error', fallBack)
        .once('exit', (code) => code !== 0 && fallBack())
    } catch {
      fallBack()
    }
    return true
  }
}
