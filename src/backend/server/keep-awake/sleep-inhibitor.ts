import { spawn, type ChildProcess } from 'node:child_process'
import type { SleepBlockingStatus } from '#common/settings/sleep-blocking.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { SleepInhibitorCommand } from './inhibitor-command.ts'

/** Starts and ends the program that keeps the machine awake. Both `acquire` and `release` may be repeated. */
export interface SleepInhibitor {
  acquire(): void
  release(): void
  getStatus(): SleepBlockingStatus
  dispose(): void
}

interface SleepInhibitorOptions {
  command: SleepInhibitorCommand | undefined
  onStatus: (status: SleepBlockingStatus) => void
  logger: ScopedLogger
}

/**
 * How long to wait after the program has failed. `acquire` is called with every change of a session, and shouldn't
 * start it each time.
 */
const retryAfterMs = 60_000
const keptOutputLength = 500

export function createSleepInhibitor({ command, onStatus, logger }: SleepInhibitorOptions): SleepInhibitor {
  let status: SleepBlockingStatus = { state: command ? 'idle' : 'unsupported' }
  let holder: ChildProcess | undefined
  let failedAt = -Infinity
  let isDisposed = false

  function setStatus(next: SleepBlockingStatus) {
    if (next.state === status.state && next.detail === status.detail) return
    status = next
    if (!isDisposed) onStatus(status)
  }

  function start({ command: program, args, holdsStdin, deniedPattern }: SleepInhibitorCommand) {
    const child = spawn(program, args, { stdio: [holdsStdin ? 'pipe' : 'ignore', 'pipe', 'pipe'], windowsHide: true })
    holder = child
    let output = ''
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => (output = (output + text).slice(-keptOutputLength)))
    }
    const fail = (state: SleepBlockingStatus['state'], detail: string) => {
      if (holder !== child) return
      holder = undefined
      failedAt = performance.now()
      logger.info('the machine is not kept awake', { state, detail })
      setStatus({ state, ...(detail && { detail }) })
    }
    child.on('spawn', () => holder === child && setStatus({ state: 'blocking' }))
    child.on('error', (err: NodeJS.ErrnoException) =>
      fail(err.code === 'ENOENT' ? 'unsupported' : 'failed', err.message),
    )
    child.on('close', () => fail(deniedPattern?.test(output) ? 'denied' : 'failed', output.trim()))
  }

  /**
   * Lets the machine sleep again. A failure stays in the status, so that the person can read why the machine has slept.
   */
  function release() {
    const child = holder
    if (!child) return
    holder = undefined
    child.stdin?.destroy()
    child.kill()
    setStatus({ state: 'idle' })
  }

  return {
    acquire() {
      if (!command || holder || isDisposed || status.state === 'unsupported') return
      if (performance.now() - failedAt >= retryAfterMs) start(command)
    },
    release,
    getStatus: () => status,
    dispose() {
      isDisposed = true
      release()
    },
  }
}
