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
  let pinged = 0
  let answered = 0

  const send = (request: WatcherHostRequest) => {
    // A message that can't be sent goes to a host that has ended, which `exit` tells.
    if (child.connected) child.send(request, () => {})
  }
  const stop = () => {
    stopped = true
    clearInterval(pings)
    child.kill('SIGKILL')
  }
  const lose = (reason: string) => {
    if (stopped) return
    stop()
    onLost(reason)
  }
  const pings = setInterval(() => {
    if (pinged - answered >= maxUnansweredPings) lose('it does not answer')
    else send({ type: 'ping', n: ++pinged })
  }, pingIntervalMs).unref()

  child.on('message', (value) => {
    const message = stopped ? undefined : parseWatcherHostMessage(value)
    if (!message) return
    // A host that is busy walking trees says so by every message.
    answered = pinged
    onMessage(message)
  })
  child.on('error', (err) => lose(err.message))
  child.on('exit', (code, signal) => lose(`it ended with ${signal ?? code}`))
  child.unref()
  child.channel?.unref()
  return { pid: child.pid, send, stop }
}
