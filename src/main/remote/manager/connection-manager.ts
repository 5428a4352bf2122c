/*
 * Keeps, per window, the bound remote connection and the connect attempt still running, and
 * derives from both the state the window is told. A connect usually passes through connectFor,
 * which owns the abort signal and progress, into openConnection, which joins a sibling's live
 * connection or starts a new one; bindWindow then stores the result. State is computed afresh by
 * getState and sent through emit, which drops repeats. The records object reads the same maps
 * through callbacks and adds what is known of each host's health. Ending goes through disconnect
 * for one window and close for all.
 */
import { once } from '#common/collections/once.ts'
import type { ConnectStage, StageProgress } from '#common/remote/connect-progress.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { HostLiveStatus } from '#common/remote/remote-bridge.ts'
import type { ConnectionPhase, WindowConnectionState } from '#common/remote/window-connection-state.ts'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { UnsupportedConnectionError } from '#backend/remote/connect/connect-errors.ts'
import { remoteFailureCode } from '#backend/remote/connect/failure-code.ts'
import { createStageTimer } from '#backend/remote/connect/stage-timer.ts'
import type { ConnectOptions, RemoteConnectResult, UiMode } from '#backend/remote/connection-resolver.ts'
import type { SshPrompter } from '#backend/remote/ssh/askpass/credentials.ts'
import type { ConnectAttempts, SharingResolver } from '../attempts/connect-attempts.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import { ConnectionRecords, type RecordPorts } from '../windows/connection-records.ts'
import { createConnectionSessions } from './connection-sessions.ts'

export type ConnectTrigger = 'restore' | 'reconnect' | 'new-window' | 'switch' | 'server-action'

export interface OpenConnectionOptions extends Omit<ConnectOptions, 'force'> {
  trigger: ConnectTrigger
  /** The window whose live connection this one may join. */
  siblingId?: number
  /** False: the person isn't to be asked for a password. */
  mayAsk?: boolean
  signal: AbortSignal
  onProgress: (progress: StageProgress) => void
}

export interface OpenedConnection {
  binding: RemoteBinding
  cleanup: () => Promise<void>
  controlPath: string | undefined
  uiMode: UiMode
}

/** The ways to other machines. They are opened with the first connection, and not with the program. */
export interface Ways {
  resolverFor: (config: ConnectionConfig) => SharingResolver | undefined
  attempts: ConnectAttempts
  availableBuildId(): string
}

/**
 * The three omitted ports are supplied by the manager itself, since they read or report on its own
 * maps.
 */
export interface ManagerPorts extends Omit<RecordPorts, 'getBinding' | 'boundWindows' | 'notify'> {
  getSaved: () => readonly ConnectionConfig[]
  ways: () => Promise<Ways>
  /** Shows questions of SSH to the person, in this window if it can. */
  prompterFor: (config: ConnectionConfig, windowId: number | undefined) => SshPrompter
  onStateChanged: (windowId: number, state: WindowConnectionState) => void
}

/**
 * One running connect attempt of a window. Its object identity matters: connectFor compares it to
 * learn whether a later attempt has taken its place.
 */
interface OwnConnect {
  config: ConnectionConfig
  abort: AbortController
  /** The window itself is to show the host. */
  isHere: boolean
  stage: ConnectStage | undefined
}

interface BoundWindow {
  binding: RemoteBinding
  cleanup: () => Promise<void>
  controlPath: string | undefined
}

/**
 * Stages missing here fall back to 'connecting' in getState, so a new stage needs an entry only if
 * it should show as something else.
 */
const phases: Partial<Record<ConnectStage, ConnectionPhase>> = {
  downloading: 'installing',
  uploading: 'installing',
  extracting: 'installing',
  updating: 'installing',
  starting: 'starting',
}

const disconnected: WindowConnectionState = { phase: 'disconnected', rtt: null }

export type ConnectionManager = ReturnType<typeof createConnectionManager>

/** Knows which window shows which machine, and makes and ends the connections for that. */
export function createConnectionManager(ports: ManagerPorts) {
  const { log } = ports
  const sessions = createConnectionSessions()
  const windows = new Map<number, BoundWindow>()
  const connects = new Map<number, OwnConnect>()
  // Holds the JSON text of the state last sent to each window. A window without an entry counts as
  // plainly disconnected, so that state is never stored.
  const lastStates = new Map<number, string>()

  const getBinding = (windowId: number) => windows.get(windowId)?.binding
  const findSaved = (configId: string) => ports.getSaved().find(({ id }) => id === configId)

  const records = new ConnectionRecords({
    ...ports,
    getBinding,
    // Called anew each time, because a Map's key iterator can be walked only once.
    boundWindows: () => windows.keys(),
    notify,
  })

  // Works out a window's state by precedence: its own connect that is to show here, then its
  // binding, then a connection it waits for, and otherwise disconnected. Nothing is cached, so a
  // change to any of these shows only after a notify.
  function getState(windowId: number): WindowConnectionState {
    const own = connects.get(windowId)
    // Before the first progress the stage counts as 'detecting', which has no entry in phases and
    // so gives 'connecting'; 'uploading' gives 'installing'. A connect with isHere false is passed
    // over, and the window keeps showing what it is bound to.
    if (own?.isHere) return { phase: phases[own.stage ?? 'detecting'] ?? 'connecting', config: own.config, rtt: null }
    const waitsFor = records.waitingOn(windowId)
    const binding = getBinding(windowId)
    if (binding) {
      const { config } = binding
      // A bound window counts as away when its host is degraded, its own binding is stale, or it
      // waits for a connection. Any one of these is enough.
      const isAway = records.isDegraded(config.id) || records.isStale(windowId) || waitsFor !== undefined
      // The person may have given it another name or colour meanwhile.
      const state = {
        phase: isAway ? 'reconnecting' : 'connected',
        config: findSaved(config.id) ?? config,
        rtt: null,
      } as const
      return records.compose(windowId, state)
    }
    // If the awaited connection is no longer among the saved ones, there is no config to show and
    // the window reads as disconnected.
    const config = waitsFor === undefined ? undefined : findSaved(waitsFor)
    return config ? { phase: 'connecting', config, rtt: null } : disconnected
  }

  function emit(windowId: number, state: WindowConnectionState) {
    const text = JSON.stringify(state)
    // The comparison is by JSON text, so key order and extra fields count. A disconnected state
    // that carries a config differs from the plain one and still goes out, while a plain one after
    // it is dropped.
    if ((lastStates.get(windowId) ?? JSON.stringify(disconnected)) === text) return
    if (state.phase === 'disconnected') lastStates.delete(windowId)
    else lastStates.set(windowId, text)
    ports.onStateChanged(windowId, state)
  }

  function notify(windowId: number) {
    emit(windowId, getState(windowId))
  }

  // Makes a connection without binding it to a window: the caller gets the binding and its
  // cleanup, and has to hand them to bindWindow or end them. Failures are rethrown after logging.
  async function openConnection(
    config: ConnectionConfig,
    password: string | undefined,
    windowId: number | undefined,
    { trigger, siblingId, mayAsk = true, signal, onProgress, ...options }: OpenConnectionOptions,
  ): Promise<OpenedConnection> {
    const { resolverFor, attempts } = await ports.ways()
    const resolver = resolverFor(config)
    if (!resolver) throw new UnsupportedConnectionError(config.type)
    // Without a password given, the one remembered for this configuration is used. The prompter is
    // left out altogether when mayAsk is false.
    const credentials = {
      ...sessions.credentials(config.id, password),
      ...(mayAsk && { prompter: ports.prompterFor(config, windowId) }),
    }
    const timer = createStageTimer()
    // Each stage is timed before the caller hears of it, and the same report serves the update
    // lock and the start.
    const report = (progress: StageProgress) => {
      timer.enter(progress.stage)
      onProgress(progress)
    }
    const fields = { configId: config.id, type: config.type, trigger }
    try {
      const sibling = attempts.liveSiblingFor(resolver, config, siblingId, { ...options, trigger })
      // Joining can come back without a result, and then the resolver starts a connection of its
      // own further down.
      const joined = sibling && (await attempts.attachToLive(resolver, config, credentials, sibling, signal))
      const takeUpdateLock = () => attempts.acquireUpdateLock(config, credentials, report, signal)
      const abandonedLockOwner = attempts.abandonedLockOwner(config.id)
      const known = { ...options, abandonedLockOwner, isHostSilent: records.isDegraded(config.id) }
      // A caller that already names an update lock owner gets no takeUpdateLock, so the lock isn't
      // sought a second time on its behalf.
      const locked = options.updateLockOwner === undefined ? { ...known, takeUpdateLock } : known
      const connected = joined ?? (await resolver.start(config, credentials, signal, report, locked))
      // Reached only after success, so a password that failed to connect is not remembered here.
      sessions.remember(config, password)
      log.info('connected', { ...fields, joined: joined !== undefined, stages: timer.finish().summary })
      return describeConnection(config, connected)
    } catch (err) {
      // A cancelled connect is an expected end and is not logged as a failure.
      if (!signal.aborted)
        log.warn('connect failed', { ...fields, code: remoteFailureCode(err), stages: timer.finish().summary, err })
      throw err
    }
  }

  return {
    records,
    getSaved: () => ports.getSaved(),
    findSaved,
    getBinding,
    getState,
    notify,
    openConnection,
    getControlPath: (windowId: number) => windows.get(windowId)?.controlPath,
    getAllRemoteBindings: (): RemoteBinding[] => [...windows.values()].map(({ binding }) => binding),
    boundWindows: (): number[] => [...windows.keys()],
    getSessionPassword: sessions.password,
    getSessionConfig: sessions.config,
    credentialsFor: (configId: string) => sessions.credentials(configId),
    forgetSession: sessions.forget,

    // Replaces whatever the window was bound to. The new binding is stored and announced before
    // the old cleanup starts, and that cleanup isn't awaited, so a failure there is only logged.
    bindWindow(
      windowId: number,
      binding: RemoteBinding,
      cleanup: () => Promise<void>,
      controlPath: string | undefined,
    ): void {
      const previous = windows.get(windowId)
      // Replacement, disconnect and close can each call this cleanup, hence the wrapper in once.
      windows.set(windowId, { binding, cleanup: once(cleanup), controlPath })
      records.bound(windowId, binding)
      notify(windowId)
      // Only now: what both share stays open.
      previous?.cleanup().catch((err: unknown) => log.warn('a connection did not end well', { windowId, err }))
    },

    /** Whatever the window has to do with another machine is over. */
    async disconnect(windowId: number): Promise<void> {
      connects.get(windowId)?.abort.abort()
      const bound = windows.get(windowId)
      // The binding is removed before records is told and before the slow cleanup is awaited, so
      // meanwhile getBinding already answers undefined.
      windows.delete(windowId)
      records.leave(windowId)
      records.bound(windowId, undefined)
      // Other windows may wait for what this one dials; they get their turn at once.
      const operation = records.operationFor(windowId)
      if (operation?.kind === 'reconnect') operation.cancel()
      // Sent directly instead of through notify: the aborted connect stays in connects until its
      // run settles, and getState would still report it as connecting. The former config goes
      // along so that the window can tell what it was connected to.
      emit(windowId, bound ? { ...disconnected, config: bound.binding.config } : disconnected)
      await bound?.cleanup()
    },

    /** Runs a connect that this window asked for. A further one takes its place. */
    async connectFor<T>(
      windowId: number,
      config: ConnectionConfig,
      isHere: boolean,
      run: (options: Pick<OpenConnectionOptions, 'signal' | 'onProgress'>) => Promise<T>,
    ): Promise<T> {
      // The earlier attempt is only signalled, not awaited, so both may overlap for a while.
      connects.get(windowId)?.abort.abort()
      const own: OwnConnect = { config, abort: new AbortController(), isHere, stage: undefined }
      connects.set(windowId, own)
      notify(windowId)
      const onProgress = ({ stage }: StageProgress) => {
        // Progress within one stage changes nothing the window is shown.
        if (own.stage === stage) return
        own.stage = stage
        notify(windowId)
      }
      try {
        // The await is needed here; without it a rejection would bypass the catch, and the finally
        // would run while the connect is still going.
        return await run({ signal: own.abort.signal, onProgress })
      } catch (err) {
        // Whatever broke on the way, pages are told that it was given up.
        throwIfCancelled(own.abort.signal)
        throw err
      } finally {
        // If attempt A was replaced by B, A's end finds B in the map and leaves it there. Deleting
        // without this check would hide B from getState and cancelConnect.
        if (connects.get(windowId) === own) {
          connects.delete(windowId)
          notify(windowId)
        }
      }
    },
    hasInFlightConnect: (windowId: number): boolean => connects.has(windowId),
    // Returns true only for the call that actually cancels. The entry stays until the run settles,
    // so hasInFlightConnect remains true for that time.
    cancelConnect(windowId: number): boolean {
      const own = connects.get(windowId)
      if (!own || own.abort.signal.aborted) return false
      own.abort.abort()
      return true
    },

    // Windows on the same configuration share these facts, so the first current one stands for
    // all. A degraded host counts as not live.
    getLiveStatusForConfig(
      configId: string,
    ): (Omit<HostLiveStatus, 'sessions'> & { binding: RemoteBinding }) | undefined {
      const [windowId] = records.currentWindows(configId)
      const binding = windowId === undefined ? undefined : getBinding(windowId)
      if (!binding || records.isDegraded(configId)) return undefined
      const { rtt = null, buildIds, versionMismatch } = records.facts(configId) ?? {}
      return { binding, rtt, ...(buildIds && { buildIds }), ...(versionMismatch && { versionMismatch }) }
    },
    setVersionMismatch(windowId: number, shell: string, server: string): void {
      const binding = getBinding(windowId)
      // Stored under the configuration's id, not the window's, so it applies to each window on
      // that host. An unbound window is ignored.
      if (binding) records.setVersionMismatch(binding.config.id, { shell, server })
    },
    setBuildIds(windowId: number, daemon: string | undefined, available: string): void {
      const binding = getBinding(windowId)
      if (binding) records.setBuildIds(binding.config.id, { available, ...(daemon !== undefined && { daemon }) })
    },

    /** Lets go of all connections at the end of the program: servers run on, and windows are remembered as they are. */
    async close(): Promise<void> {
      // Probing ends first, so it doesn't go on against connections that are being closed.
      records.stopHealthProbing()
      for (const { abort } of connects.values()) abort.abort()
      // Waits for all cleanups even when one rejects. The windows map and records' bindings are
      // left untouched, unlike in disconnect.
      const ends = await Promise.allSettled([...windows.values()].map(({ cleanup }) => cleanup()))
      for (const end of ends)
        if (end.status === 'rejected') log.warn('a connection did not end well', { err: errorMessage(end.reason) })
    },
  }
}

function describeConnection(config: ConnectionConfig, connected: RemoteConnectResult): OpenedConnection {
  const { localPort, token, daemonStarted, roundTripMs, controlPath, uiMode } = connected
  const baseUrl = `http://127.0.0.1:${localPort}`
  return {
    binding: {
      kind: 'remote',
      baseUrl,
      token,
      config,
      roundTripMs,
      ...(daemonStarted !== undefined && { daemonStarted }),
    },
    // Called on the result object itself, so that a cleanup relying on this keeps working.
    cleanup: () => connected.cleanup(),
    controlPath,
    uiMode,
  }
}
