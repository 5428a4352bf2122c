import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { UnsupportedConnectionError } from '#backend/remote/connect/connect-errors.ts'
import { remoteFailureCode, type RemoteFailureCode } from '#backend/remote/connect/failure-code.ts'
import { probeRemoteHealthOnce } from '#backend/remote/server-health.ts'
import { serverPaths } from '#common/server/http.ts'
import { isAuthRefused, isSignInEnded, saysHostKeyRefused } from '#backend/remote/ssh/ssh-errors.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import { PageLoadSupersededError } from '../../windows/load-window-page.ts'
import type { ConnectionManager, OpenedConnection } from '../manager/connection-manager.ts'
import { daemonOf, type WaitEntry } from './connection-record.ts'
import { requestLimitMs } from './health-probe.ts'
import type { WindowPages } from './window-pages.ts'

/** What lends a server the person's sign-in while a window is being bound to it. */
export interface SignInCommit {
  /** Runs the callback once the server has the present sign-in. */
  commit(bind: () => void): Promise<void>
  dispose(): void
}

/** May ask the person whose account the server is to use, in this window if it can, until `signal` fires. */
export type BeginSignIn = (
  binding: RemoteBinding,
  windowId: number | undefined,
  signal: AbortSignal,
) => Promise<SignInCommit>

export interface FollowPorts {
  manager: ConnectionManager
  pages: WindowPages
  findWindow: (windowId: number) => ShellWindow | undefined
  bind: (window: ShellWindow, connection: OpenedConnection) => void
  beginSignIn: BeginSignIn
  /** Brings what a server knows of its person in line. */
  syncHost(binding: RemoteBinding): Promise<void>
  /** Why the page that the window shows is to be loaded anew; null while it can stay. */
  judgePage(window: ShellWindow, previous: RemoteBinding, binding: RemoteBinding): Promise<string | null>
  /** Settles when the page has no unsaved work any more. Nothing for one that has none. */
  untilReplaceable: (window: ShellWindow) => Promise<void> | undefined
  onProgress(windowId: number, config: ConnectionConfig, progress: StageProgress | null): void
  log: ScopedLogger
}

/** How often a server is dialled anew that answers, and then doesn't when its page is to be loaded. */
const maxSilences = 3
const supersededPauseMs = 1_000
const followDelaysMs = [1_000, 4_000]
/** A network may be away for hours. */
const reconnectDelaysMs = [250, 1_000, 2_000, 5_000, 10_000, 20_000, 30_000]

/** Failures that time alone doesn't mend. */
const finalFailures: ReadonlySet<RemoteFailureCode> = new Set([
  'ssh-binary-missing',
  'missing-auth-token',
  'server-stopped',
  'auth-needed',
  'prompt-timeout',
  'otp-unsupported',
  'password-change',
  'forwarding-refused',
  'tarball-unavailable',
])
const isFinalFailure = (err: unknown): boolean =>
  finalFailures.has(remoteFailureCode(err)) ||
  err instanceof UnsupportedConnectionError ||
  isAuthRefused(err) ||
  isSignInEnded(err) ||
  saysHostKeyRefused(errorMessage(err))

/** Takes windows along when the server behind their connection has changed or come back. */
export function createFollowCoordinator(ports: FollowPorts) {
  const { manager, pages, findWindow, log } = ports
  const { records } = manager
  /** How often in a row each connection's server was silent. */
  const silences = new Map<string, number>()
  /** Pages that were shown before an attempt that ended halfway, and what they belonged to. */
  const heldPages = new Map<number, RemoteBinding>()

  async function followWindow(
    windowId: number,
    configId: string,
    entry: WaitEntry,
    signal: AbortSignal,
  ): Promise<'attached' | 'superseded' | 'cancelled'> {
    const window = findWindow(windowId)
    if (!window || manager.hasInFlightConnect(windowId)) return 'superseded'
    const previous = entry.surface === 'remote' ? entry.previous.config : undefined
    const config = manager.findSaved(configId) ?? records.currentConfig(configId) ?? previous
    if (!config) throw new Error(`No live connection to '${configId}' to follow`)

    const connection = await manager
      .openConnection(config, undefined, windowId, {
        trigger: entry.surface === 'splash' ? 'restore' : 'reconnect',
        respectDeliberateStop: true,
        signal,
        onProgress: (progress) => ports.onProgress(windowId, config, progress),
      })
      .catch((err: unknown) => {
        if (!isCancellation(err)) throw err
        if (manager.hasInFlightConnect(windowId)) return 'superseded' as const
        if (signal.aborted) throw err
        return 'cancelled' as const
      })
      .finally(() => ports.onProgress(windowId, config, null))
    if (typeof connection === 'string') return connection
    try {
      await attach(window, connection, entry, signal, () => {
        if (signal.aborted || window.destroyed || records.waitingOn(windowId) !== configId)
          throw new Error('Window stopped waiting during its follow')
      })
    } catch (err) {
      // The person didn't say which account the server is to use.
      if (isCancellation(err) && !signal.aborted) return 'cancelled'
      throw err
    }
    return 'attached'
  }

  /** Gives the window the connection, under the present sign-in, and the page that belongs to it. */
  async function attach(
    window: ShellWindow,
    connection: OpenedConnection,
    entry: WaitEntry,
    signal: AbortSignal,
    check = () => {},
  ) {
    let signIn: SignInCommit | undefined
    try {
      signIn = await ports.beginSignIn(connection.binding, window.id, signal)
      await signIn.commit(() => {
        check()
        ports.bind(window, connection)
      })
    } catch (err) {
      signIn?.dispose()
      await connection.cleanup().catch(() => {})
      throw err
    }
    await landAfterFollow(window, connection.binding, entry)
  }

  async function landAfterFollow(window: ShellWindow, binding: RemoteBinding, entry: WaitEntry): Promise<void> {
    const configId = binding.config.id
    const held = heldPages.get(window.id)
    heldPages.delete(window.id)
    const fields = { windowId: window.id, configId }
    // The page needn't wait for it.
    ports.syncHost(binding).catch((err: unknown) => log.warn('reconnect host sync failed', { ...fields, err }))

    if (entry.surface !== 'remote') {
      const route = entry.surface === 'splash' ? entry.route : entry.postConnectRoute
      await pages
        .showRemote(window, binding, route, () => isBoundTo(window, binding))
        .catch((err: unknown) => log.warn('follow loadURL failed', { ...fields, err }))
      return log.info('window followed its connection', { ...fields, pageKept: false })
    }

    const shown = held ?? entry.previous
    const reason = await ports.judgePage(window, shown, binding).catch((err: unknown) => {
      log.warn('page keep check failed', { ...fields, err })
      return 'check-failed'
    })
    if (reason === null) silences.delete(configId)
    else if (!(await reload(window, binding, shown, reason))) return
    log.info('reconnect succeeded', { ...fields, pageKept: reason === null })
  }

  const isBoundTo = (window: ShellWindow, binding: RemoteBinding) =>
    !window.destroyed && manager.getBinding(window.id) === binding

  /** Answers whether the window has the server's page now. */
  async function reload(window: ShellWindow, binding: RemoteBinding, shown: RemoteBinding, reason: string) {
    const configId = binding.config.id
    const fields = { windowId: window.id, configId }
    const count = silences.get(configId) ?? 0
    // The old page tells more than the browser's error page would.
    const answers = count >= maxSilences || (await probe(binding))
    if (!isBoundTo(window, binding)) {
      log.info('reconnect superseded while the page was checked', fields)
      return false
    }
    if (!answers) {
      silences.set(configId, count + 1)
      heldPages.set(window.id, shown)
      log.warn('server stopped answering before the page reload; reconnecting', fields)
      records.degrade(configId)
      return false
    }
    silences.delete(configId)
    async function show(): Promise<boolean> {
      log.info('reloading the page after reconnect', { ...fields, reason })
      try {
        await pages.showRemote(window, binding, pages.routeOf(window), () => isBoundTo(window, binding))
        return true
      } catch (err) {
        if (!(err instanceof PageLoadSupersededError)) log.warn('reconnect loadURL failed', { ...fields, err })
        return false
      }
    }
    const replaceable = ports.untilReplaceable(window)
    if (!replaceable) return show()
    // Other windows of the host wait for this one to be done. A later connect judges the page anew.
    log.info('the page stays until its unsaved work is dealt with', fields)
    void replaceable.then(() => isBoundTo(window, binding) && show())
    return false
  }

  const probe = async ({ baseUrl, roundTripMs }: RemoteBinding) =>
    (await probeRemoteHealthOnce(baseUrl + serverPaths.health, requestLimitMs(roundTripMs))) !== undefined

  /** Dials until the server answers, the person has enough, or it is plain that no further try will help. */
  async function runReconnect(configId: string): Promise<void> {
    for (;;) {
      const [acting] = records.currentWindows(configId)
      if (acting === undefined) return records.followWithoutReconnect(configId)
      const decision = records.request(configId, 'reconnect', acting)
      if (decision.kind !== 'start') {
        await decision.done
        if (!records.isDegraded(configId)) return
        continue
      }
      const abort = new AbortController()
      decision.setCancel(() => {
        abort.abort()
        return true
      })
      try {
        await reconnect(configId, acting, abort.signal)
      } catch (err) {
        log.error('reconnect loop threw', { configId, err })
        return
      } finally {
        decision.end()
      }
      if (!records.isDegraded(configId)) return
      // The next window has its turn.
      await sleep(supersededPauseMs)
    }
  }

  /** Connects anew for the acting window; when it gives up or closes, the next one has its turn. */
  async function reconnect(configId: string, windowId: number, signal: AbortSignal): Promise<void> {
    for (let attempt = 0; ; attempt++) {
      const previous = manager.getBinding(windowId)
      if (previous?.config.id !== configId || !records.isDegraded(configId)) return
      const entry: WaitEntry = { surface: 'remote', previous }
      records.wait(windowId, configId, entry)
      try {
        const outcome = await followWindow(windowId, configId, entry, signal)
        // Another try would only ask the same again.
        if (outcome === 'cancelled') return records.giveUp(configId, [windowId], {})
        if (outcome !== 'attached') {
          records.leave(windowId)
          // The window is connecting on its own account, so its connection may soon be another one.
          return sleep(supersededPauseMs, { signal })
        }
        if (!records.isDegraded(configId)) return
      } catch (err) {
        if (!signal.aborted) {
          log.info('reconnect attempt failed', { configId, attempt, err: errorMessage(err) })
          if (isFinalFailure(err)) {
            const isStopped = remoteFailureCode(err) === 'server-stopped'
            const reason = isStopped ? ({ cause: 'stopped' } as const) : { error: errorMessage(err) }
            return records.giveUp(configId, records.allWindows(configId), reason)
          }
        }
      }
      await sleep(reconnectDelaysMs[Math.min(attempt, reconnectDelaysMs.length - 1)]!, { signal })
      if (signal.aborted) return records.giveUp(configId, [windowId], {})
    }
  }

  return {
    attach,
    landAfterFollow,
    followWindow,
    runReconnect,
    /** Two more tries for whatever may mend itself. */
    followRetry(failures: number, error: unknown, signal: AbortSignal): Promise<void> | undefined {
      const delayMs = followDelaysMs[failures - 1]
      return delayMs === undefined || isFinalFailure(error) ? undefined : sleep(delayMs, { signal })
    },
    /** Whether the server is still there, after a sleep of this machine for example. */
    async probeAfterResume(configId: string, reason = 'power-resume probe failed'): Promise<void> {
      const isQuiet = () => !records.operation(configId) && !records.isDegraded(configId)
      const [windowId] = records.currentWindows(configId)
      const binding = windowId === undefined ? undefined : manager.getBinding(windowId)
      if (!binding || !isQuiet() || (await probe(binding))) return
      const current = manager.getBinding(windowId!)
      if (!current || daemonOf(current) !== daemonOf(binding) || records.isStale(windowId!) || !isQuiet()) return
      log.warn(`${reason}; reconnecting`, { configId })
      records.degrade(configId)
    },
    forgetWindow: (windowId: number) => void heldPages.delete(windowId),
  }
}
