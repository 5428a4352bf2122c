/*
 * Takes the update lock of a host for a connect, lets a new window join the live connection of
 * another, and starts servers again in the background. Before a lock is taken, those that earlier
 * runs left on the host are given back; each lease is then tracked until its release, so that
 * `quit` can end it. Recoveries take their lock the same way and pass its owner on to the
 * resolver. Joining needs two steps in order: `liveSiblingFor` picks a window from what is known
 * here, and `attachToLive` checks that its connection still reaches the same server.
 */
import { isDeepStrictEqual } from 'node:util'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import type { ConnectionResolver, ConnectOptions, RemoteConnectResult } from '#backend/remote/connection-resolver.ts'
import type { OnProgress } from '#backend/remote/install/staged-command.ts'
import type { UpdateLockClient } from '#backend/remote/install/update-lock.ts'
import type { ConnectCredentials } from '#backend/remote/ssh/askpass/credentials.ts'
import type { HeldUpdateLocks } from './held-update-locks.ts'
import { standardLockTimers, takeUpdateLock, type LockContext, type UpdateLockLease } from './update-lock-lease.ts'

/** The connection that another window has open, as far as a new one may join it. */
export interface SiblingBinding {
  config: ConnectionConfig
  token: string
  /**
   * Without it a restarted server could not be told from the old one, so such a connection is not
   * joined.
   */
  daemonStarted?: number
  roundTripMs: number
}

export interface LiveSibling {
  windowId: number
  binding: SiblingBinding
  localPort: number
  daemonStarted: number
}

/** A resolver whose connections several windows can share. */
export interface SharingResolver extends ConnectionResolver {
  attachLive?(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    live: { localPort: number; token: string; roundTripMs: number },
    signal: AbortSignal,
  ): Promise<RemoteConnectResult | undefined>
}

export interface JoinOptions extends ConnectOptions {
  /** Why the window connects. */
  trigger: string
  rebindWindow?: boolean
  replaceStaleDaemon?: 'always' | 'never' | 'idle'
}

export interface ConnectAttemptsOptions {
  heldLocks: HeldUpdateLocks
  /** The way to a host's update lock; undefined for a type of connection without one. */
  lockClientFor: (config: ConnectionConfig) => UpdateLockClient | undefined
  /** Undefined for a window that is bound to this computer, or closed. */
  describeWindow: (
    windowId: number,
  ) => { binding: SiblingBinding; localPort: number | undefined; isConnecting: boolean } | undefined
}

interface Recovery {
  abort: AbortController
  /** Where a window waits for this host's server, the connect may bring it up. */
  reach: { bringsUp: true }
  /**
   * Failures of the restart are logged and not passed on, so `quit` can wait for it without a
   * catch.
   */
  done: Promise<void>
}

/** What surrounds each connect of this desktop: the lock on the host, windows that share, and servers that come back. */
export class ConnectAttempts {
  readonly #options: ConnectAttemptsOptions
  /**
   * One for each `acquireUpdateLock` under way, so that `quit` can break off the wait. Recoveries
   * bring an abort of their own.
   */
  readonly #lockAcquires = new Set<AbortController>()
  readonly #tracked = new Set<UpdateLockLease>()
  readonly #recoveries = new Map<string, Recovery[]>()
  #isQuitting = false

  constructor(options: ConnectAttemptsOptions) {
    this.#options = options
  }

  /** Ends what is under way. Locks that are held go with their heartbeat. */
  async quit(): Promise<void> {
    // Set before anything is aborted, so that no new lock or recovery begins while the old ones
    // end.
    this.#isQuitting = true
    const reason = new Error('Orvane is quitting')
    this.#lockAcquires.forEach((abort) => abort.abort(reason))
    // `flat` makes a new array, which matters because each recovery takes itself out of its list
    // as it ends.
    const recoveries = [...this.#recoveries.values()].flat()
    recoveries.forEach(({ abort }) => abort.abort(reason))
    // A recovery may release its lease at the same time. Both calls then get the same promise, and
    // the host is asked once.
    await Promise.all([...recoveries.map(({ done }) => done), ...[...this.#tracked].map((lease) => lease.release())])
  }

  async acquireUpdateLock(
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    onProgress?: OnProgress,
    signal?: AbortSignal,
  ): Promise<UpdateLockLease | undefined> {
    const lockClient = this.#options.lockClientFor(config)
    if (!lockClient) return undefined
    if (this.#isQuitting) throw new Error(`Not taking the update lock for '${config.id}': the app is quitting`)
    const abort = new AbortController()
    this.#lockAcquires.add(abort)
    try {
      const either = signal ? AbortSignal.any([abort.signal, signal]) : abort.signal
      // The `await` keeps the abort registered until the take has ended. Returning the bare
      // promise would run `finally` at once, and `quit` could no longer reach it.
      return await this.#acquireTrackedLease({ lockClient, config, credentials }, either, onProgress)
    } finally {
      this.#lockAcquires.delete(abort)
    }
  }

  async #acquireTrackedLease(
    context: LockContext,
    signal: AbortSignal,
    onProgress?: OnProgress,
  ): Promise<UpdateLockLease | undefined> {
    const { id } = context.config
    const { heldLocks } = this.#options
    if (heldLocks.orphans(id).length > 0) {
      await this.reclaimOrphanedLocks(context, signal)
      // The reclaim returns quietly when aborted, so the abort has to be turned into an error
      // here. If it merely failed, the take goes ahead.
      if (signal.aborted) throw abortError(signal)
    }
    const ledger = heldLocks.ledgerFor(id)
    const lease = await takeUpdateLock(context, {
      signal,
      ledger,
      timers: standardLockTimers,
      ...(onProgress && { onProgress }),
    })
    if (!lease) return undefined
    // The copy shares its state with the original, as both use the same closures. Callers have to
    // release this one, or it stays in the tracked set.
    const tracked: UpdateLockLease = {
      ...lease,
      release: () => {
        this.#tracked.delete(tracked)
        return lease.release()
      },
    }
    this.#tracked.add(tracked)
    // A take can still succeed after `quit` has gone through the tracked leases. Its heartbeat
    // ends here, and unless the caller releases it, its note stays for the next run.
    if (this.#isQuitting) tracked.stopHeartbeat()
    return tracked
  }

  /**
   * The owner of a lock that was left on the host. A later connect gives it back, before it takes a lock of its own.
   */
  abandonedLockOwner(configId: string): string | undefined {
    // Owners keep the order in which they were noted, so this is the latest.
    return this.#options.heldLocks.orphans(configId).at(-1)
  }

  /** Gives back what a run that crashed has left on the host. */
  async reclaimOrphanedLocks({ lockClient, config, credentials }: LockContext, signal?: AbortSignal): Promise<void> {
    const { heldLocks } = this.#options
    // `orphans` returns a copy, so forgetting an owner within the loop does not disturb it.
    for (const owner of heldLocks.orphans(config.id)) {
      if (signal?.aborted) return
      try {
        await lockClient.release(config, credentials, owner, signal)
      } catch (err) {
        if (!signal?.aborted)
          console.error(
            `[update-lock] could not clear the update lock a previous run left on '${config.id}': ${errorMessage(err)}`,
          )
        // One failure ends the round. If the second of three owners fails, the first is forgotten
        // and the other two stay noted for a later connect.
        return
      }
      // Only after the host has answered, so that a crash in between leads to one more release and
      // not to a lost note.
      heldLocks.forget(owner)
      console.error(`[update-lock] released any update lock a previous run left on '${config.id}'`)
    }
  }

  /** The window whose connection a new one may join, instead of making its own. */
  liveSiblingFor(
    resolver: SharingResolver,
    config: ConnectionConfig,
    windowId: number | undefined,
    options: JoinOptions,
  ): LiveSibling | undefined {
    const { trigger, rebindWindow, replaceRunning, prepared, replaceStaleDaemon, updateLockOwner } = options
    if (!resolver.attachLive || windowId === undefined || this.#isQuitting || trigger !== 'new-window') return undefined
    // Each of these asks for more than the running server as it is, or brings a lock or
    // preparation of its own. A `replaceStaleDaemon` of 'idle' or 'never' does not stand in the
    // way.
    if (rebindWindow || replaceRunning || prepared || replaceStaleDaemon === 'always' || updateLockOwner)
      return undefined
    const sibling = this.#options.describeWindow(windowId)
    if (!sibling || sibling.isConnecting || !leadsToSame(sibling.binding.config, config)) return undefined
    const { binding, localPort } = sibling
    const { daemonStarted } = binding
    if (localPort === undefined || daemonStarted === undefined) return undefined
    return { windowId, binding, localPort, daemonStarted }
  }

  async attachToLive(
    resolver: SharingResolver,
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    { windowId, binding, localPort, daemonStarted }: LiveSibling,
    signal: AbortSignal,
  ): Promise<(RemoteConnectResult & { staleBusy: false; joinedWindowId: number }) | undefined> {
    const { token, roundTripMs } = binding
    const startedAt = performance.now()
    // Turns any failed join into undefined, so that the caller can connect in full. After an abort
    // it does so without a line in the log.
    const refuse = (reason: string) => {
      if (!signal.aborted)
        console.error(
          `[connection-manager] '${config.id}' could not join window ${windowId}'s live connection (${reason}); connecting in full`,
        )
      return undefined
    }
    let attached: RemoteConnectResult | undefined
    try {
      attached = await resolver.attachLive?.(config, credentials, { localPort, token, roundTripMs }, signal)
    } catch (err) {
      return refuse(errorMessage(err))
    }
    if (!attached) return refuse('its transport or health check was not live')
    // The port may be the same while the server behind it is not: a start of 6 where the sibling
    // had 5 is a refusal.
    const isSame =
      attached.localPort === localPort && attached.token === token && attached.daemonStarted === daemonStarted
    if (!isSame) {
      // The attached connection is already held here, so it has to be given up before the refusal.
      // A failing cleanup changes nothing about the answer.
      await attached.cleanup().catch(() => {})
      return refuse('it now reaches a different server')
    }
    const ms = Math.round(performance.now() - startedAt)
    console.error(`[connection-manager] '${config.id}' joined window ${windowId}'s live connection in ${ms}ms`)
    // The sibling's round trip replaces the newly attached one: with 3 there and 9 here, the
    // result says 3.
    return { ...attached, roundTripMs, staleBusy: false, joinedWindowId: windowId }
  }

  /** Starts a server again that went away, unless somebody stopped it on purpose. Nobody waits for it here. */
  queueRecovery(
    resolver: ConnectionResolver,
    config: ConnectionConfig,
    credentials: ConnectCredentials,
  ): Promise<void> {
    const { id } = config
    if (this.#isQuitting) {
      console.error(`[connection-manager] quitting; leaving the server for '${id}' for the next connect to start`)
      return Promise.resolve()
    }
    const abort = new AbortController()
    const recovery: Recovery = {
      abort,
      reach: { bringsUp: true },
      done: this.#restart(resolver, config, credentials, abort.signal).then(
        () => console.error(`[connection-manager] restarted the server for '${id}'`),
        (err: unknown) =>
          console.error(`[connection-manager] could not restart the server for '${id}': ${errorMessage(err)}`),
      ),
    }
    const list = this.#recoveries.get(id) ?? []
    this.#recoveries.set(id, list)
    list.push(recovery)
    // Replaces `done`, so that whoever waits for it also finds the recovery gone from its list.
    recovery.done = recovery.done.finally(() => {
      list.splice(list.indexOf(recovery), 1)
      // The list is removed only if it is still the one under this id, so a newer one is never
      // dropped.
      if (list.length === 0 && this.#recoveries.get(id) === list) this.#recoveries.delete(id)
    })
    return recovery.done
  }

  async #restart(
    resolver: ConnectionResolver,
    config: ConnectionConfig,
    credentials: ConnectCredentials,
    signal: AbortSignal,
  ): Promise<void> {
    const lockClient = this.#options.lockClientFor(config)
    // Goes past `acquireUpdateLock`, since the recovery's own signal already lets `quit` abort it.
    // Without a lease the restart goes on unlocked.
    const lease = lockClient && (await this.#acquireTrackedLease({ lockClient, config, credentials }, signal))
    const options: ConnectOptions = { respectDeliberateStop: true, ...(lease && { updateLockOwner: lease.owner }) }
    const onProgress = () => {}
    try {
      await resolver.install(config, credentials, signal, onProgress, options)
      // An install may finish in spite of an abort, and no server should be started after that.
      if (signal.aborted) throw abortError(signal)
      const connection = await resolver.start(config, credentials, signal, onProgress, options)
      // Nobody uses this connection; it was opened to bring the server up.
      await connection.cleanup()
    } finally {
      await lease?.release()
    }
  }
}

/** Whether two connections lead to the same server. How a host is called or marked makes no difference. */
function leadsToSame(one: ConnectionConfig, other: ConnectionConfig): boolean {
  // All fields but these three count, the id included. 'Box' and 'Other name' with the same id and
  // `sshHost` match, while another `sshHost` does not. A field that is absent differs from one set
  // to undefined.
  const addressOf = ({ name: _name, accent: _accent, notificationsMuted: _muted, ...address }: ConnectionConfig) =>
    address
  return isDeepStrictEqual(addressOf(one), addressOf(other))
}
