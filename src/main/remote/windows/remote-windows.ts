import { randomUUID } from 'node:crypto'
import { SshSignInEndedError } from '#backend/remote/ssh/ssh-errors.ts'
import type { PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { PortForward } from '#common/remote/remote-bridge.ts'
import { isActivePhase, type WindowConnectionState } from '#common/remote/window-connection-state.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../../desktop-context.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import { defaultWindowRecord } from '../../windows/placement.ts'
import type { ConnectProgress } from '../../windows/remote/connect-progress.ts'
import type { SplashWindows } from '../../windows/remote/splash-windows.ts'
import { localConnection, rootRoute } from '../../windows/window-record.ts'
import type { ConnectionManager, OpenedConnection } from '../manager/connection-manager.ts'
import { daemonOf } from './connection-record.ts'
import type { BeginSignIn } from './follow-coordinator.ts'
import { createRecoveryLandings } from './recovery-landings.ts'
import type { WindowPages } from './window-pages.ts'

export interface RemoteWindowPorts extends Pick<
  DesktopContext,
  'shell' | 'windows' | 'tracker' | 'state' | 'unsavedPages' | 'logger'
> {
  manager: () => ConnectionManager
  pages: WindowPages
  progress: ConnectProgress<StageProgress>
  splashes: SplashWindows
  presenceMayHaveChanged: () => void
  beginSignIn: BeginSignIn
  /** Takes back what the server was lent. */
  releaseSignIn(binding: RemoteBinding): Promise<void>
  syncHost(binding: RemoteBinding): Promise<void>
  /** Ports of the host that the window has opened on this computer. */
  closeForwards(windowId: number): Promise<PortForward[]>
  /** Opens them again over the window's present connection. */
  reopenForwards(window: ShellWindow, forwards: readonly PortForward[]): Promise<void>
  /** The page that the window has kept gets its server back. */
  returnToPage(window: ShellWindow, binding: RemoteBinding, previous: RemoteBinding): Promise<void>
  checkServerVersion(windowId: number, binding: RemoteBinding): Promise<void>
}

export interface OpenRemoteWindow {
  password?: string
  mayAsk?: boolean
  /** Shows how far the connect is, and asks the person. */
  progressWindow?: ShellWindow
  progressReason?: 'deep-link'
  /** A window whose live connection may be joined. */
  sibling?: ShellWindow
  initialRoute?: string
  /** A failure is shown in a window of its own. */
  recoverInNewWindow?: boolean
}

type CommitBinding = (bind: () => void) => Promise<void>

/** Binds windows to other machines, and shows what becomes of their connections. */
export function createRemoteWindows(ports: RemoteWindowPorts) {
  const { shell, windows, tracker, pages, progress, splashes } = ports
  const log = ports.logger.child('remote-windows')
  /** Windows whose connection ends because the person, or something done to the server, wants it so. */
  const leaving = tracker.windowIds()
  const watched = tracker.windowIds()
  const find = (windowId: number) => shell.windows().find(({ id, destroyed }) => id === windowId && !destroyed)
  const landings = createRecoveryLandings({ ...ports, find, log })

  /** A state as the window's own page may see it. */
  function pageView(state: WindowConnectionState, window: ShellWindow): WindowConnectionState {
    if (!state.config || pages.showsLocalPage(window)) return state
    // A host's page has no business with files of this computer.
    const { sshIdentityFile: _identity, knownHostsPath: _hosts, ...config } = state.config
    return { ...state, config }
  }

  /** What a window that has lost its connection shows. */
  function classifyDisconnect(window: ShellWindow) {
    if (landings.has(window.id) || pages.showsLocalPage(window)) return 'untouched'
    return leaving.has(window.id) ? 'local' : 'recovery'
  }

  function onStateChanged(windowId: number, state: WindowConnectionState): void {
    ports.presenceMayHaveChanged()
    const window = find(windowId)
    const { phase, config } = state
    if (!window) return
    const outcome = phase === 'disconnected' ? classifyDisconnect(window) : undefined
    window.page.send(windowEvents.connectionState, { state: pageView(state, window) })
    if (config && (phase === 'connected' || isActivePhase(phase)))
      windows.setConnection(window, { kind: 'remote', configId: config.id })
    // A connect that was given up has left the window where it was.
    if (outcome === 'untouched' && !landings.has(windowId)) windows.setConnection(window, localConnection)
    else if (outcome === 'recovery' && config)
      void landings.land(window, { configId: config.id, route: pages.routeOf(window), error: undefined })
    else if (outcome === 'local')
      pages.showLocal(window).catch((err: unknown) => log.warn('the local page did not load', { windowId, err }))
  }

  function bindRemoteWindow(window: ShellWindow, connection: OpenedConnection): void {
    const { id } = window
    const { binding, cleanup, controlPath } = connection
    const manager = ports.manager()
    landings.end(id)
    leaving.delete(id)
    splashes.converted(id)
    const release = async () => {
      const forwards = await ports.closeForwards(id).catch((err: unknown) => {
        log.warn('forwards did not close', { windowId: id, err })
        return []
      })
      // Who disconnects has taken the sign-in back already, and a server that was replaced has forgotten it.
      const next = manager.getBinding(id)
      if (next && next.config.id !== binding.config.id) await takeBackSignIn(binding)
      await cleanup()
      // The host is back over another connection, and its programs may still be open in a browser here.
      const current = manager.getBinding(id)
      if (current !== binding && current?.config.id === binding.config.id) await ports.reopenForwards(window, forwards)
    }
    manager.bindWindow(id, binding, release, controlPath)
    ports.presenceMayHaveChanged()
    void ports.checkServerVersion(id, binding)
    landings.follow(binding.config.id)
    if (watched.has(id)) return
    watched.add(id)
    window.on('closed', () => {
      disconnectWindow(window).catch((err: unknown) =>
        console.error('[connection-manager] window-close cleanup failed:', errorMessage(err)),
      )
    })
  }

  /**
   * Takes the person's sign-in back from a server that no other window works with, be it over a connection of its own.
   */
  async function takeBackSignIn(binding: RemoteBinding): Promise<void> {
    const isShared = ports
      .manager()
      .getAllRemoteBindings()
      .some(
        (other) => other !== binding && (other.baseUrl === binding.baseUrl || daemonOf(other) === daemonOf(binding)),
      )
    if (!isShared) await ports.releaseSignIn(binding)
  }

  async function disconnectWindow(window: ShellWindow): Promise<void> {
    const manager = ports.manager()
    const binding = manager.getBinding(window.id)
    log.debug('disconnect: start', { windowId: window.id })
    if (binding) await takeBackSignIn(binding)
    await manager.disconnect(window.id)
    log.debug('disconnect: connection torn down', { windowId: window.id })
  }

  /** Connects for a window that is there, or is to be opened. */
  async function connect<T>(
    config: ConnectionConfig,
    asking: ShellWindow | undefined,
    isHere: boolean,
    {
      password,
      mayAsk = true,
      sibling,
      progressReason: reason,
    }: Pick<OpenRemoteWindow, 'password' | 'mayAsk' | 'sibling' | 'progressReason'>,
    use: (connection: OpenedConnection, commitBinding: CommitBinding) => Promise<T>,
  ): Promise<T> {
    const manager = ports.manager()
    const info = { configId: config.id, name: config.name, ownWindow: isHere, ...(reason && { reason }) }
    const run = async ({
      signal,
      onProgress,
    }: Pick<Parameters<typeof manager.openConnection>[3], 'signal' | 'onProgress'>) => {
      const connection = await manager.openConnection(config, password, asking?.id, {
        trigger: isHere ? 'switch' : 'new-window',
        ...(sibling && { siblingId: sibling.id }),
        mayAsk,
        signal,
        onProgress(step) {
          onProgress(step)
          if (asking) progress.emit(asking.id, info, step)
        },
      })
      try {
        signal.throwIfAborted()
        return await use(connection, (bind) => commitBinding(connection.binding, asking?.id, signal, bind))
      } catch (err) {
        // Whoever was bound has it, and ends it.
        if (!manager.getAllRemoteBindings().includes(connection.binding)) await connection.cleanup().catch(() => {})
        throw err
      }
    }
    if (!asking) return run({ signal: new AbortController().signal, onProgress() {} })
    try {
      return await manager.connectFor(asking.id, config, isHere, run)
    } finally {
      progress.clear(asking.id, config.id)
    }
  }

  /** `bind` runs while the server has the present sign-in. */
  async function commitBinding(
    binding: RemoteBinding,
    askingId: number | undefined,
    signal: AbortSignal,
    bind: () => void,
  ) {
    const signIn = await ports.beginSignIn(binding, askingId, signal)
    try {
      await signIn.commit(bind)
    } catch (err) {
      signIn.dispose()
      throw err
    }
  }

  const newRecord = (configId: string, route = rootRoute) => ({
    ...defaultWindowRecord(
      randomUUID(),
      { kind: 'remote', configId },
      ports.state.windowState?.latestWindowState(),
      shell.primaryDisplay(),
    ),
    route,
  })

  async function openWindow(config: ConnectionConfig, options: OpenRemoteWindow): Promise<ShellWindow> {
    const { progressWindow: asking, initialRoute = rootRoute, recoverInNewWindow = false } = options
    try {
      return await connect(config, asking, false, options, async (connection, commit) => {
        const { binding } = connection
        let window: ShellWindow | undefined
        await commit(() => {
          window = windows.open({
            initialRoute,
            connection: { kind: 'remote', configId: config.id },
            targetBinding: binding,
          })
          bindRemoteWindow(window, connection)
        })
        ports.syncHost(binding).catch((err: unknown) => log.warn('host sync failed', { configId: config.id, err }))
        return window!
      })
    } catch (err) {
      const isGivenUp = isCancellation(err) || err instanceof SshSignInEndedError
      if (!recoverInNewWindow || isGivenUp) throw err
      const landing = { configId: config.id, route: initialRoute, error: errorMessage(err) }
      return landings.begin(landing, 'new-window', (pendingReconnect) =>
        windows.open({ restoreFrom: newRecord(config.id, initialRoute), pendingReconnect }),
      )
    }
  }

  /** Answers false for a window of this computer. */
  function openWindowLike(window: ShellWindow, route?: string): boolean {
    const config = ports.manager().getBinding(window.id)?.config
    if (!config) {
      log.debug('openWindowLike: caller has no remote binding', { windowId: window.id })
      return false
    }
    const options = { progressWindow: window, sibling: window, recoverInNewWindow: true }
    openWindow(config, { ...options, ...(route && { initialRoute: route }) }).catch((err: unknown) =>
      log.warn('openWindowLike: failed', { configId: config.id, windowId: window.id, hasRoute: !!route, err }),
    )
    return true
  }

  /** Takes a window back to this computer. */
  async function leave(window: ShellWindow, job: () => Promise<void> = async () => {}): Promise<void> {
    leaving.add(window.id)
    try {
      await job()
    } finally {
      const wasBound = ports.manager().getBinding(window.id) !== undefined
      await disconnectWindow(window)
      landings.end(window.id)
      leaving.delete(window.id)
      if (!wasBound && !window.destroyed) {
        if (pages.showsLocalPage(window)) pages.endRecovery(window)
        else await pages.showLocal(window)
      }
    }
  }

  /** Every window that shows the host leaves it, or none does. */
  async function leaveHost(configId: string): Promise<void> {
    const shown = ports
      .manager()
      .records.allWindows(configId)
      .flatMap((id) => find(id) ?? [])
    for (const window of shown.filter(ports.unsavedPages.isAtRisk)) {
      // Out of sight, nobody would find the question.
      window.show()
      window.focus()
      if (await ports.unsavedPages.mayReplace(window)) continue
      throw new Error('A window that shows this host has changes that are not saved.')
    }
    await Promise.all(shown.map((window) => leave(window)))
  }

  return {
    find,
    keptPageOf: landings.keptPageOf,
    leave,
    leaveHost,
    newRecord,
    openWindow,
    openWindowLike,
    onStateChanged,
    landWindowSafely: landings.landWindowSafely,
    bindRemoteWindow,
    disconnectWindow,
    pageView,
    showRecovery: (window: ShellWindow, pending: PendingReconnect) => void landings.showRecovery(window, pending),
    isRecovering: landings.has,

    /** The window itself leaves what it shows for the host. */
    async openHere(
      window: ShellWindow,
      config: ConnectionConfig,
      options: Pick<OpenRemoteWindow, 'password' | 'mayAsk' | 'initialRoute'>,
    ): Promise<void> {
      const { initialRoute = landings.routeOf(window.id) ?? rootRoute } = options
      const keptPage = landings.keptPageOf(window, config.id)
      await connect(config, window, true, options, async (connection, commit) => {
        const { binding } = connection
        await commit(() => {
          if (window.destroyed) throw new Error('The window closed before it was connected')
          bindRemoteWindow(window, connection)
        })
        if (keptPage) return ports.returnToPage(window, binding, keptPage)
        ports.syncHost(binding).catch((err: unknown) => log.warn('host sync failed', { configId: config.id, err }))
        const isWanted = () => ports.manager().getBinding(window.id) === binding
        await pages.showRemote(window, binding, initialRoute, isWanted)
      })
    },
  }
}

export type RemoteWindows = ReturnType<typeof createRemoteWindows>
