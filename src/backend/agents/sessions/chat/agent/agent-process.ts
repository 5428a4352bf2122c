import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { hasExited, killProcessTree } from '#backend/foundation/processes/kill.ts'
import { watchUnreadInput } from '#backend/foundation/processes/unread-input.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { AgentPipes } from '#backend/agents/sessions/acp/direct-connection.ts'
import type { AgentProcessLaunch } from '../session-launch.ts'

export interface AgentExit {
  /** The exit code; null when a signal ended the process. */
  code: number | null
  /** When the process ended, in milliseconds. */
  endedAt: number
  /** The process has not read the last that was written to it. */
  leftInput?: boolean
  /** The process ended while no back end was there. */
  replayed?: boolean
}

/** An agent that runs as a child of the back end. */
export interface AgentProcess extends AgentPipes {
  readonly pid: number
  /** When the process was started, in milliseconds. */
  readonly startedAt: number
  readonly hasExited: boolean
  readonly exited: Promise<AgentExit>
  onStderr(listener: (bytes: Uint8Array) => void): void
  /** Ends the process with all that it started; after `graceMs` by force. */
  end(graceMs: number): Promise<void>
}

/** Starts an agent as a child. Fails when its program can't be started. */
export async function startAgentProcess({ command, args, env, cwd }: AgentProcessLaunch): Promise<AgentProcess> {
  // A group of its own, so that its own children end with it.
  const isWindows = process.platform === 'win32'
  const child: ChildProcessWithoutNullStreams = spawn(command, args, {
    cwd,
    env,
    detached: !isWindows,
    windowsHide: true,
  })
  let leftInput = false
  const inputClosed = watchUnreadInput(child.stdin, () => (leftInput = true))
  const exited = new Promise<AgentExit>((resolve) =>
    child.once('exit', (code) => {
      const endedAt = Date.now()
      void inputClosed.then(() => resolve({ code, endedAt, leftInput }))
    }),
  )
  await new Promise<void>((resolve, reject) => child.once('spawn', resolve).once('error', reject))
  child.on('error', () => {})

  return {
    pid: child.pid!,
    startedAt: Date.now(),
    get hasExited() {
      return hasExited(child)
    },
    exited,
    stdin: child.stdin,
    stdout: child.stdout,
    onStderr: (listener) => void child.stderr.on('data', listener),
    async end(graceMs) {
      if (!hasExited(child)) {
        child.stdin.end()
        killProcessTree(child, 'SIGTERM')
        await Promise.race([exited, sleep(graceMs)])
      }
      // The leader may be gone and its children not.
      killProcessTree(child, 'SIGKILL')
      await exited
    },
  }
}
