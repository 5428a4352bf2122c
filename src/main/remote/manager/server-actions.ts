/*
 * Runs updates, restarts and stops of a host's server under one gate, the manager's records, which
 * decide per host whether a request starts, joins one already running or is turned down. Updates
 * and restarts share one path: take the update lock, prepare the build if updating, drain the live
 * server, open a connection that replaces it, then attach the asking window or close the
 * connection. Stopping goes through the same gate but needs no lock or new connection. One abort
 * signal per action runs through the steps, and cleanup happens whichever way they end.
 */
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import type { ServerActionKind } from '#common/remote/window-connection-state.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { UnsupportedConnectionError } from '#backend/remote/connect/connect-errors.ts'
import type { PreparedUpdate } from '#backend/remote/connection-resolver.ts'
import type { ShellWindow } from '#platform/window.ts'
import { drainBeforeRestart } from '../../windows/remote/recovery-log.ts'
import type { OperationKind, WaitEntry } from '../windows/connection-record.ts'
import type { ConnectionManager, OpenedConnection, Ways } from './connection-manager.ts'
import { requestServerDrain } from './remote-requests.ts'

export interface ServerActionPorts {
  manager: () => ConnectionManager
  ways: () => Promise<Ways>
  attach: (window: ShellWindow, connection: OpenedConnection, entry: WaitEntry, signal: AbortSignal) => Promise<void>
  onProgress: (window: ShellWindow, config: ConnectionConfig, progress: StageProgress | null) => void
  log: ScopedLogger
}

const runningNames: Record<OperationKind, string> = {
  reconnect: 'is being connected again',
  update: 'is being updated',
  restart: 'is being restarted',
  stop: 'is being stopped',
}

export class ServerBusyError extends Error {
  override readonly name = 'ServerBusyError'

  constructor(config: ConnectionConfig, running: OperationKind) {
    // A connection with an empty name is called by its id. For the name "Attic" and a running
    // update this reads: The server on Attic is being updated. Try again when that is done.
    super(`The server on ${config.name || config.id} ${runningNames[running]}. Try again when that is done.`)
  }
}

/** Updates, restarts and stops the servers of other machines; one thing at a time for each. */
export function createServerActions({ manager: getManager, ways, attach, onProgress, log }: ServerActionPorts) {
  /** Answers false when somebody else did the same meanwhile. */
  async function runAction(
    config: ConnectionConfig,
    kind: ServerActionKind,
    windowId: number | undefined,
    run: (signal: AbortSignal) => Promise<void>,
  ): Promise<boolean> {
    // The records decide before any work begins: another kind of action in progress throws, the
    // same kind is awaited without calling `run`, and otherwise this call owns the action and has
    // to end it.
    const decision = getManager().records.request(config.id, kind, windowId)
    if (decision.kind === 'busy') throw new ServerBusyError(config, decision.running)
    if (decision.kind === 'join') {
      await decision.done
      return false
    }
    const abort = new AbortController()
    // Tells the caller whether this call did the cancelling: the first one aborts and returns
    // true, a second finds the signal aborted and returns false.
    decision.setCancel(() => {
      if (abort.signal.aborted) return false
      abort.abort()
      return true
    })
    try {
      await run(abort.signal)
      return true
    } finally {
      // Reached when `run` succeeds, throws or is aborted, so a failed action is reported as over
      // as well.
      decision.end()
    }
  }

  /** Replaces the server by this desktop's build. `force` also where the host has that, or a newer one. */
  async function replace(
    window: ShellWindow,
    config: ConnectionConfig,
    kind: 'update' | 'restart',
    { force }: { force: boolean },
  ): Promise<void> {
    const manager = getManager()
    await runAction(config, kind, window.id, async (signal) => {
      const { resolverFor, attempts } = await ways()
      const resolver = resolverFor(config)
      if (!resolver) throw new UnsupportedConnectionError(config.type)
      const report = (progress: StageProgress) => onProgress(window, config, progress)
      const credentials = manager.credentialsFor(config.id)
      const lease = await attempts.acquireUpdateLock(config, credentials, report, signal)
      // Without a lease this stays falsy, and spreading it below adds no `updateLockOwner` at all.
      const owner = lease && { updateLockOwner: lease.owner }
      let prepared: PreparedUpdate | undefined
      // True only from just before the replacing connection is opened until that has succeeded. A
      // failure while locking, preparing or draining therefore queues no recovery.
      let mayBeDown = false
      try {
        // Preparation comes before the drain, so the running server is still left alone if it
        // fails or is cancelled. A restart skips it, and `prepared` stays undefined.
        if (kind === 'update')
          prepared = await resolver.prepareUpdate(config, credentials, signal, report, { ...owner, force })
        const live = manager.getLiveStatusForConfig(config.id)
        if (live) await drainBeforeRestart(live.binding, signal, log, requestServerDrain)
        // The last point at which cancelling costs nothing: after this line an abort counts as
        // having possibly taken the server down.
        signal.throwIfAborted()
        mayBeDown = true
        const connection = await manager.openConnection(config, undefined, window.id, {
          ...owner,
          ...(prepared && { prepared }),
          trigger: 'server-action',
          replaceRunning: true,
          signal,
          onProgress: report,
        })
        mayBeDown = false
        // The host's other windows wait for it, and a page may take long to load.
        await lease?.release()
        const previous = manager.getBinding(window.id)
        // The binding is read only now, since the window may have moved elsewhere during the long
        // steps above. A window still bound to this host gets the new connection; for any other
        // the connection has done its work by starting the server.
        if (previous?.config.id === config.id) await attach(window, connection, { surface: 'remote', previous }, signal)
        // Asked for from a window of this computer: those of the host follow by themselves.
        else await connection.cleanup()
      } finally {
        // Null takes the progress display away, on failure too. The lease is released again below
        // because an error may have skipped the earlier release, so releasing has to bear a second
        // call.
        onProgress(window, config, null)
        await prepared?.discard()
        await lease?.release()
        // Given up between the old server's end and the new one's start. Agents and other devices need it.
        if (mayBeDown) void attempts.queueRecovery(resolver, config, credentials)
      }
    })
  }

  return {
    updateServer: (window: ShellWindow, config: ConnectionConfig, { force }: { force: boolean }) =>
      replace(window, config, 'update', { force }),
    // `force` has no effect on a restart, as only an update reaches `prepareUpdate`.
    restartServer: (window: ShellWindow, config: ConnectionConfig) =>
      replace(window, config, 'restart', { force: false }),
    /** Stops a host's server, and tells its windows so. */
    async stopRemoteServer(config: ConnectionConfig, endSessions: boolean, windowId?: number): Promise<void> {
      const manager = getManager()
      await runAction(config, 'stop', windowId, async (signal) => {
        manager.records.stopFollowing(config.id)
        const resolver = (await ways()).resolverFor(config)
        if (!resolver) throw new UnsupportedConnectionError(config.type)
        await resolver.stopServer(config, manager.credentialsFor(config.id), signal, { endSessions })
        // The asking window is left out of those told. With windows 1, 2 and 3 on the host and a
        // request from 2, windows 1 and 3 are given up; without a `windowId`, all three are. This
        // comes after `stopServer`, so a failed stop tells nobody.
        const others = manager.records.allWindows(config.id).filter((id) => id !== windowId)
        manager.records.giveUp(config.id, others, { cause: 'stopped' })
      })
    },
  }
}

export type ServerActions = ReturnType<typeof createServerActions>
