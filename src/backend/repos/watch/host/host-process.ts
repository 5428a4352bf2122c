import { spawn } from 'node:child_process'
import { tmpdir } from 'node:os'
import {
  parseWatcherHostMessage,
  type WatcherHostMessage,
  type WatcherHostRequest,
} from '#common/git/watch-host-messages.ts'
import { entryFile } from '#backend/foundation/entries.ts'

export interface HostProcess {
  readonly pid: number | undefined
  send(request: WatcherHostRequest): void
  /** Once it has told what it had seen before the call. Also when it is lost. */
  whenTold(): Promise<void>
  /** Calls nobody. */
  stop(): void
}

interface HostListener {
  /** Only valid ones. */
  onMessage: (message: WatcherHostMessage) => void
  /** Once: the host ended, did not start, or stopped answering. */
  onLost: (reason: string) => void
}

const pingIntervalMs = 5000
/** Counted rather than timed, so that a laptop's sleep kills no host. It also bounds the wait for `ready`. */
const maxUnansweredPings = 6

/** One life of the watcher host. It never keeps the back end alive. */
export function startHostProcess({ onMessage, onLost }: HostListener): HostProcess {
  const child = spawn(process.execPath, [entryFile('watch-host')], {
    // On Windows a process's folder can't be deleted.
    cwd: tmpdir(),
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    windowsHide: true,
  })
  let stopped = false
  let lastPing = 0
  let unanswered = 0
  /** What waits for each ping's answer, by its number. */
  const awaited = new Map<number, () => void>()

  const send = (request: WatcherHostRequest) => {
    // A message that can't be sent goes to a host that has ended, which `exit` tells.
    if (child.connected) child.send(request, () => {})
  }
  const stop = () => {
    stopped = true
    clearInterval(pings)
    child.kill('SIGKILL')
    for (const resolve of awaited.values()) resolve()
  }
  const lose = (reason: string) => {
    if (stopped) return
    stop()
    onLost(reason)
  }
  const pings = setInterval(() => {
    if (unanswered++ >= maxUnansweredPings) lose('it does not answer')
    else send({ type: 'ping', n: ++lastPing })
  }, pingIntervalMs).unref()

  child.on('message', (value) => {
    const message = stopped ? undefined : parseWatcherHostMessage(value)
    if (!message) return
    // A host that is busy walking trees says so by every message.
    unanswered = 0
    if (message.type !== 'pong') return onMessage(message)
    awaited.get(message.n)?.()
    awaited.delete(message.n)
  })
  child.on('error', (err) => lose(err.message))
  child.on('exit', (code, signal) => lose(`it ended with ${signal ?? code}`))
  child.unref()
  child.channel?.unref()

  function whenTold(): Promise<void> {
    const n = ++lastPing
    send({ type: 'ping', n })
    const { promise, resolve } = Promise.withResolvers<void>()
    if (stopped) resolve()
    else awaited.set(n, resolve)
    return promise
  }
  return { pid: child.pid, send, whenTold, stop }
}
