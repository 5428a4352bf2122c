/*
 * Turns requests to watch a path into subscriptions in one shared child process, and that
 * process's messages back into callbacks. `watchers` holds a watcher from its creation to its
 * disposal, `subscribed` only the ids that the current host knows. So the loss of a host empties
 * the second and leaves the first, from which the next host is subscribed anew once it says
 * `ready`. Meanwhile the callers are told `unwatchable`, and `reliable` again when their
 * subscription is confirmed.
 */
import type { WatcherHostMessage } from '#common/git/watch-host-messages.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { FileEvent, Reliability, WatcherOptions, WatchingProvider } from '../watching-provider.ts'
import { startHostProcess, type HostProcess } from './host-process.ts'

export interface HostWatchingProvider extends WatchingProvider {
  /** While a host runs. */
  readonly hostPid: number | undefined
  dispose(): void
}

interface HostedWatcher extends WatcherOptions {
  path: string
  pattern: string
  onEvent(event: FileEvent): void
  reliability: Reliability
  /**
   * Keeps `onDidStart` to one call, though each new host confirms the subscription again.
   */
  started: boolean
  /** The id of the watch's subscription in the running host. */
  id?: number
  retry?: NodeJS.Timeout
}

interface Options {
  logger: ScopedLogger
  /** The wait before a host that was lost is started again; it doubles while hosts keep dying young. */
  restartDelayMs?: number
}

const maxRestartDelayMs = 5 * 60_000
const healthyAfterMs = 60_000
const idleStopMs = 60_000
const vanishedFolderRetryMs = 5000

/** Watches through the watcher host, which runs only while something is watched. Without it, all is `unwatchable`. */
export function createHostWatchingProvider({ logger, restartDelayMs = 2000 }: Options): HostWatchingProvider {
  const watchers = new Set<HostedWatcher>()
  const subscribed = new Map<number, HostedWatcher>()
  let host: (HostProcess & { ready?: boolean; startedAt: number }) | undefined
  let restart: NodeJS.Timeout | undefined
  let idle: NodeJS.Timeout | undefined
  /** Nothing will ever be watched again. */
  let givenUp = false
  let losses = 0
  let lastId = 0

  function setReliability(watcher: HostedWatcher, reliability: Reliability) {
    if (watcher.reliability === reliability || !watchers.has(watcher)) return
    watcher.reliability = reliability
    watcher.onDidChangeReliability(reliability)
  }

  function subscribe(watcher: HostedWatcher) {
    // Before `ready` nothing is sent, since `ready` subscribes whatever is in `watchers`. The id
    // check prevents a second subscription in the same host.
    if (!host?.ready || watcher.id !== undefined) return
    const { path, pattern, excludes, namesOnly = false } = watcher
    // Ids are not reused across hosts, so a late message for a dropped subscription finds no
    // watcher.
    watcher.id = ++lastId
    subscribed.set(watcher.id, watcher)
    host.send({ type: 'subscribe', id: watcher.id, path, pattern, excludes, namesOnly })
  }

  function unsubscribe(watcher: HostedWatcher) {
    clearInterval(watcher.retry)
    if (watcher.id === undefined) return
    host?.send({ type: 'unsubscribe', id: watcher.id })
    subscribed.delete(watcher.id)
    delete watcher.id
  }

  function startHost() {
    restart = undefined
    // All watchers may have been disposed during the delay. With `restart` cleared, the next
    // `createWatcher` starts a host itself.
    if (watchers.size > 0) host = { ...startHostProcess({ onMessage, onLost }), startedAt: performance.now() }
  }

  function stopHost() {
    host?.stop()
    host = undefined
    // The ids died with the host; a watcher that kept one would be skipped by `subscribe` in the
    // next host.
    for (const watcher of watchers) unsubscribe(watcher)
  }

  function onLost(reason: string) {
    logger.warn('watcher host lost', { reason, watchers: watchers.size })
    // Has to be read before `stopHost`, which clears `host`.
    if (host && performance.now() - host.startedAt > healthyAfterMs) losses = 0
    stopHost()
    // With the default delay the waits are 2 s, 4 s, 8 s and so on; the ninth loss in a row would
    // give 512 s and is cut to 300 s.
    if (!givenUp) restart = setTimeout(startHost, Math.min(restartDelayMs * 2 ** losses++, maxRestartDelayMs)).unref()
    for (const watcher of watchers) setReliability(watcher, 'unwatchable')
  }

  function onMessage(message: WatcherHostMessage) {
    if ('id' in message) {
      const watcher = subscribed.get(message.id)
      if (watcher) onWatcherMessage(watcher, message)
    } else if (message.type === 'ready' && host) {
      host.ready = true
      for (const watcher of watchers) subscribe(watcher)
    } else if (message.type === 'log') {
      logger[message.level](message.message, message.fields)
    } else if (message.type === 'fatal') {
      // Set before `onLost`, which otherwise would schedule another start.
      givenUp ||= message.reason === 'no-native-module'
      onLost(`${message.reason}: ${message.message}`)
    }
  }

  function onWatcherMessage(watcher: HostedWatcher, message: Extract<WatcherHostMessage, { id: number }>) {
    const { path } = watcher
    switch (message.type) {
      case 'subscribed':
        setReliability(watcher, 'reliable')
        // The callback just above may have disposed the watcher.
        if (watcher.started || !watchers.has(watcher)) return
        watcher.started = true
        return watcher.onDidStart()
      case 'events':
        for (const event of message.events) {
          // Checked for each event, because a callback can dispose the watcher in the middle of a
          // batch. Event paths are relative: `src/a.ts` under `/repo` becomes `/repo/src/a.ts`.
          if (watchers.has(watcher)) watcher.onEvent({ path: `${path}/${event.path}`, reason: event.reason })
        }
        return
      case 'overflow':
        return watcher.onEvent({ path, reason: 'overflow' })
      case 'subscribe-failed':
      case 'removed':
        // Comes before the new interval is set, as it clears `retry`, and it frees the id so that
        // a retry can subscribe.
        unsubscribe(watcher)
        if (message.type === 'subscribe-failed')
          logger.warn('folder cannot be watched', { path, reason: message.message })
        // A lack of watches is not tried again: each try would take the last ones from the person's other programs.
        if (message.type === 'removed' || !isFolder(path)) {
          watcher.retry = setInterval(() => isFolder(path) && retry(watcher), vanishedFolderRetryMs).unref()
        }
        return setReliability(watcher, 'unwatchable')
    }
  }

  function retry(watcher: HostedWatcher) {
    clearInterval(watcher.retry)
    subscribe(watcher)
  }

  return {
    callsOnDidStart: true,
    get hostPid() {
      return host?.pid
    },

    createWatcher(path, pattern, onEvent, options) {
      const watcher: HostedWatcher = { ...options, path, pattern, onEvent, reliability: 'reliable', started: false }
      watchers.add(watcher)
      clearTimeout(idle)
      // A pending restart is waited for, not overtaken, so the growing delay also holds for new
      // watchers.
      if (givenUp || restart) setReliability(watcher, 'unwatchable')
      else if (host) subscribe(watcher)
      else startHost()
      return {
        dispose() {
          unsubscribe(watcher)
          // `delete` is false on a second call, so disposing twice does not set the idle timer
          // twice.
          if (watchers.delete(watcher) && watchers.size === 0) idle = setTimeout(stopHost, idleStopMs).unref()
        },
      }
    },

    whenTold: async () => host?.whenTold(),

    dispose() {
      givenUp = true
      clearTimeout(restart)
      clearTimeout(idle)
      stopHost()
      // A watcher disposed after this finds nothing to delete and sets no idle timer.
      watchers.clear()
    },
  }
}
