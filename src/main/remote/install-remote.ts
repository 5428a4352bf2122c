import { homedir } from 'node:os'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import { connectionKinds } from '#common/remote/connection-kinds.ts'
import { nativeBridgeVersion } from '#common/server/http.ts'
import { defaultServerDirName } from '#common/remote/server-files.ts'
import { remoteDirNameOf } from '#backend/remote/remote-dir-name.ts'
import { createOutsideApps } from '#platform/outside-apps/outside-apps.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { createCodexImportChannel } from '../native/codex-import.ts'
import { createHostRecords } from '../profiles/hosts/host-records.ts'
import type { HostServers } from '../profiles/hosts/host-servers.ts'
import { remoteDirNameForServer } from '../profiles/hosts/server-folders.ts'
import { serverOf } from '../profiles/state/snapshot.ts'
import type { RemoteBinding } from '../windows/first-load.ts'
import type { PageHealth } from '../windows/health/page-redials.ts'
import type { LaunchConnections, LaunchPlan } from '../windows/launch-plan.ts'
import { createConnectProgress } from '../windows/remote/connect-progress.ts'
import type { RemoteRecovery } from '../windows/remote/failed-loads.ts'
import type { WindowRecord } from '../windows/window-record.ts'
import { readDevRemote } from './dev-remote.ts'
import { createLocalShellChannels } from './hosts/files/local-shell.ts'
import { createForwardChannels } from './hosts/forwards/forward-channels.ts'
import { createPortForwards } from './hosts/forwards/port-forwards.ts'
import { createHostServers } from './hosts/host-servers.ts'
import { createHostChannels } from './hosts/host-channels.ts'
import { createSavedHosts } from './hosts/saved-hosts.ts'
import { createConnectionManager } from './manager/connection-manager.ts'
import { readServerVersion } from './manager/remote-requests.ts'
import { createServerActions } from './manager/server-actions.ts'
import type { OpenedWays, ProgramFacts } from './open-ways.ts'
import { createAccountQuestions } from './prompts/account-questions.ts'
import { createSshPrompts } from './prompts/ssh-prompts.ts'
import type { WindowPromptPorts } from './prompts/window-prompts.ts'
import { daemonOf } from './windows/connection-record.ts'
import { askServer } from './sync/call-server.ts'
import { createServerAccountDecider } from './sync/account-decider.ts'
import { followPreferences } from './sync/device-preferences.ts'
import { createServerSignIn } from './sync/server-sign-in.ts'
import { createWelcomeSync } from './sync/welcome-state.ts'
import { createConnectSavedGate } from './windows/connect-saved-gate.ts'
import { createFollowCoordinator, type BeginSignIn } from './windows/follow-coordinator.ts'
import { createHealthProbe } from './windows/health-probe.ts'
import { createRemoteChannels } from './windows/remote-channels.ts'
import { createRemoteWindows } from './windows/remote-windows.ts'
import { createRestoredWindows } from './windows/restored-windows.ts'
import { createWindowPages } from './windows/window-pages.ts'

export interface RemotePorts {
  program: ProgramFacts
  /** Whether the window's page still reaches its back end. */
  checkHealth(window: ShellWindow): Promise<PageHealth>
  presenceMayHaveChanged: () => void
}

export interface DesktopRemote extends RemoteRecovery {
  /** What profiles keep on other machines. */
  hostServers: HostServers
  launch: LaunchConnections
  /** The windows of a launch that show other machines. */
  restore(plan: Pick<LaunchPlan, 'remotesToRestore' | 'restoreSplash'>): void
  /** Windows of any machine that went all at once. */
  reopen(records: readonly WindowRecord[]): void
}

/** Lets windows show the back ends of other machines, and pages ask for them. */
export function installRemote(desktop: DesktopContext, ports: RemotePorts): DesktopRemote {
  const { shell, root, state, tracker, windows, profiles, offer } = desktop
  const { db, events, accounts } = root
  const log = desktop.logger.child('remote')
  const home = homedir()
  const dataDir = shell.app.path('userData')
  const profile = profiles.current
  const devRemote = ports.program.release ? null : readDevRemote(process.env)
  const remoteDirName = remoteDirNameOf({
    remoteRoot: devRemote?.remoteRoot,
    remoteDirName: profile === null ? defaultServerDirName : findServerFolder(profile),
  })

  function findServerFolder(id: string) {
    const entry = profiles.snapshot().entries.find((each) => each.id === id)
    return remoteDirNameForServer(entry ? serverOf(entry) : id)
  }
  const tellPages = (event: string, ...args: unknown[]) =>
    shell.windows().forEach(({ destroyed, page }) => !destroyed && page.send(event, ...args))

  let opened: Promise<OpenedWays> | undefined
  // Windows of the last run connect before the person's shell has told which SSH agent holds their keys.
  const ways = () =>
    (opened ??= Promise.all([import('./open-ways.ts'), root.launching.programs.soon()]).then(([{ openWays }]) =>
      openWays({
        db,
        logger: desktop.logger,
        dataDir,
        program: ports.program,
        desktopId: hosts.desktopId,
        remoteDirName,
        profile,
        canPrompt: prompts.canPrompt,
        onSocketLost: () =>
          manager.getAllRemoteBindings().forEach(({ config }) => manager.records.hurryHealth(config.id)),
        describeWindow(windowId) {
          const binding = manager.getBinding(windowId)
          if (!binding || manager.records.isDegraded(binding.config.id)) return undefined
          const { config, token, daemonStarted, roundTripMs = 0, baseUrl } = binding
          return {
            binding: { config, token, roundTripMs, ...(daemonStarted !== undefined && { daemonStarted }) },
            localPort: Number(new URL(baseUrl).port),
            isConnecting: manager.hasInFlightConnect(windowId),
          }
        },
      }),
    ))

  const hosts = createSavedHosts({
    db,
    dataDir,
    home,
    remoteDirName,
    onChanged() {
      tellPages(windowEvents.savedConnectionsChanged)
      manager.boundWindows().forEach(manager.notify)
    },
    sessionPasswordOf: (id) => manager.getSessionPassword(id),
    joinHost: async (config) => (await opened)?.joinLive(config, manager.credentialsFor(config.id)),
    async leaveHost(id) {
      await remoteWindows.leaveHost(id)
      manager.forgetSession(id)
      state.windowState?.scrubConnection(id)
    },
  })

  const { holders, account, apiUrl } = accounts
  const signIn = createServerSignIn({
    auth: { isConfigured: apiUrl !== '', exportTokenSnapshot: () => holders.exportTokenSnapshot() },
    events,
    logger: desktop.logger,
    holderId: hosts.desktopId,
    decide: createServerAccountDecider({
      db,
      readLocalIdentity: async () => (await account.whoami())?.user ?? null,
      remoteDirName,
      log,
    }),
  })
  const welcome = createWelcomeSync(root, desktop.logger)

  const pages = createWindowPages(desktop)
  const progress = createConnectProgress<StageProgress>(shell.windows)
  const promptPorts: WindowPromptPorts = {
    windows,
    // A window without a page yet belongs to this computer.
    shownConnection: (window) =>
      pages.showsLocalPage(window) || window.page.url === ''
        ? undefined
        : (manager.getBinding(window.id)?.config.id ?? ''),
  }
  const prompts = createSshPrompts(promptPorts)
  const accountQuestions = createAccountQuestions(promptPorts)
  const beginSignIn: BeginSignIn = (binding, windowId, signal) =>
    signIn.beginServerSignInSync(binding, accountQuestions.askerFor(binding.config, windowId, signal))
  const manager = createConnectionManager({
    getSaved: () => hosts.saved.getSaved(),
    ways,
    prompterFor: prompts.prompterFor,
    onStateChanged: (windowId, next) => remoteWindows.onStateChanged(windowId, next),
    isExiting: () => isExiting,
    follow: (...args) => coordinator.followWindow(...args),
    followRetry: (_windowId, _configId, failures, error, signal) => coordinator.followRetry(failures, error, signal),
    landSafely: (...args) => remoteWindows.landWindowSafely(...args),
    createHealthProbe,
    onDegraded: (configId) => void coordinator.runReconnect(configId),
    log,
  })
  const restored = createRestoredWindows({
    ...desktop,
    pages,
    records: manager.records,
    getSaved: () => hosts.saved.getSaved(),
    showRecovery: (window, recovery) => remoteWindows.showRecovery(window, recovery),
  })
  /** Shows the progress of a connection also to windows that wait for their turn. */
  function showProgress(windowId: number, { id: configId, name }: ConnectionConfig, step: StageProgress | null) {
    const waiting = manager.records.allWindows(configId).filter((id) => manager.records.waitingOn(id) === configId)
    for (const id of new Set([windowId, ...waiting])) {
      if (step) progress.emit(id, { configId, name, ownWindow: true }, step)
      else progress.clear(id, configId)
    }
  }

  const remoteWindows = createRemoteWindows({
    ...desktop,
    manager: () => manager,
    pages,
    progress,
    splashes: restored.splashes,
    presenceMayHaveChanged: ports.presenceMayHaveChanged,
    checkServerVersion,
    beginSignIn,
    async releaseSignIn(binding) {
      if (!isExiting) await signIn.releaseServerSignIn(binding)
    },
    syncHost,
    closeForwards: (windowId) => forwards.closeAll(windowId),
    async reopenForwards(window, wanted) {
      const link = linkOf(window)
      if (!link || link === 'away') return
      const opened = await Promise.allSettled(wanted.map((forward) => forwards.open(window.id, link, forward)))
      for (const each of opened)
        if (each.status === 'rejected') log.warn('a port was not forwarded again', { err: each.reason as unknown })
    },
    returnToPage: (window, binding, previous) =>
      coordinator.landAfterFollow(window, binding, { surface: 'remote', previous }),
  })
  const coordinator = createFollowCoordinator({
    manager,
    pages,
    findWindow: remoteWindows.find,
    bind: remoteWindows.bindRemoteWindow,
    beginSignIn,
    syncHost,
    async judgePage(window, previous, binding) {
      if (daemonOf(previous) !== daemonOf(binding)) return 'server-restarted'
      if (previous.baseUrl !== binding.baseUrl) return 'address-changed'
      return (await ports.checkHealth(window)) === 'unhealthy' ? 'page-unhealthy' : null
    },
    untilReplaceable: desktop.unsavedPages.untilReplaceable,
    onProgress: showProgress,
    log,
  })
  const actions = createServerActions({
    manager: () => manager,
    ways,
    attach: coordinator.attach,
    onProgress: (window, config, step) => showProgress(window.id, config, step),
    log,
  })

  const forwards = createPortForwards({
    onChanged(windowId, list) {
      remoteWindows.find(windowId)?.page.send(windowEvents.portForwardsChanged, { forwards: list })
    },
  })
  function linkOf({ id }: ShellWindow) {
    const config = manager.getBinding(id)?.config
    if (!config || connectionKinds[config.type].hostAccess !== 'ssh') return undefined
    if (manager.records.isDegraded(config.id)) return 'away'
    return { config, controlPath: manager.getControlPath(id), password: manager.getSessionPassword(config.id) }
  }

  const exchangeRecords = createHostRecords({
    profiles,
    defaultName: () => desktop.translate()('profiles.defaultName'),
    async runScript(config, script) {
      const run = await hosts.cleanup.runScript(config, script, manager.getSessionPassword(config.id))
      if (run?.status === 'failed') throw new Error(run.warning ?? 'The host could not run a script')
      return run?.stdout ?? ''
    },
  })

  async function syncHost(binding: RemoteBinding): Promise<void> {
    await Promise.all([
      welcome.syncConnectionWelcomeState(binding),
      welcome.reportLinkHost(binding),
      exchangeRecords(binding.config),
    ])
  }

  async function checkServerVersion(windowId: number, binding: RemoteBinding): Promise<void> {
    try {
      const { buildId, nativeBridgeVersion: server } = await readServerVersion(binding)
      if (manager.getBinding(windowId) !== binding) return
      if (server !== undefined && server !== nativeBridgeVersion) {
        log.warn(`[remote] native-bridge version mismatch: shell=${nativeBridgeVersion}, server=${server}`)
        manager.setVersionMismatch(windowId, nativeBridgeVersion, server)
      }
      if (buildId == null || connectionKinds[binding.config.type].hostAccess === 'none') return
      const available = (await ways()).availableBuildId()
      log.info('buildIds handshake', { daemon: buildId, available, updateAvailable: buildId !== available })
      manager.setBuildIds(windowId, buildId, available)
    } catch (err) {
      log.warn('[remote] native-bridge version handshake failed (non-fatal):', { err })
    }
  }

  followPreferences(desktop)
  let isExiting = false
  const stopSyncs = [
    // In the window that the person used last, which is where they signed in.
    signIn.fanOutSignIn(manager.getAllRemoteBindings, ({ config }, signal) =>
      accountQuestions.askerFor(config, undefined, signal),
    ),
    welcome.syncSettingsToRemotes(events, manager.getAllRemoteBindings),
  ]
  shell.app.onExit(async () => {
    isExiting = true
    stopSyncs.forEach((stop) => stop())
    await manager.close()
    await (await opened)?.dispose()
  })

  offer(createHostChannels(hosts, { home, dataDir, sessionPasswordOf: (id) => manager.getSessionPassword(id) }))
  offer(prompts.channels)
  offer(accountQuestions.channels)
  offer(createForwardChannels({ forwards, linkOf }))
  const apps = createOutsideApps(shell.open)
  offer(
    createLocalShellChannels({ apps, home, dataDir, configOf: ({ window }) => manager.getBinding(window.id)?.config }),
  )
  offer(
    createCodexImportChannel({
      translate: desktop.translate,
      dialog: shell.dialog,
      targetOf({ id }) {
        const binding = manager.getBinding(id)
        return binding && { name: binding.config.name, request: (method, args) => askServer(binding, method, args) }
      },
    }),
  )
  const connectSavedGate = createConnectSavedGate({ manager, pages, log })
  offer(
    createRemoteChannels({
      manager,
      remoteWindows,
      restored,
      actions,
      progress,
      hosts,
      connectSavedGate,
      pages,
      unsavedPages: desktop.unsavedPages,
      log,
    }),
  )
  async function reconnectIfDegraded(configId: string, reason: string) {
    await coordinator.probeAfterResume(configId, reason)
    if (manager.records.isDegraded(configId)) await coordinator.runReconnect(configId)
  }
  state.connectionManager = manager
  state.remoteReconnector = { reconnectIfDegraded }
  state.openWindowOnCallersRemote = remoteWindows.openWindowLike
  const reopenOnRemote = (configId: string, route?: string) =>
    restored.openRecord(remoteWindows.newRecord(configId, route))
  state.reopenOnRemote = reopenOnRemote
  state.savedConnectionsForDeepLinks = () => hosts.saved.getSaved()
  state.openHostWindowForDeepLink = async (config, holder) => {
    const asking = holder?.window ?? windows.main()
    try {
      if (holder) await connectSavedGate(holder, config.id)
      if (!asking) return reopenOnRemote(config.id) ?? null
      windows.bringToFront(asking)
      return await remoteWindows.openWindow(config, {
        progressWindow: asking,
        progressReason: 'deep-link',
        recoverInNewWindow: true,
      })
    } catch (err) {
      log.warn('deep link host window failed to open', { configId: config.id, err })
      return null
    }
  }
  tracker.onClosed(({ windowId }) => coordinator.forgetWindow(windowId))

  return {
    hostServers: createHostServers(hosts, (id) => manager.getSessionPassword(id)),
    getBinding: manager.getBinding,
    isRecovering: remoteWindows.isRecovering,
    isReconnecting: (windowId) => manager.getState(windowId).phase === 'reconnecting',
    isUpdating: (windowId) => manager.getState(windowId).serverAction !== undefined,
    reconnectIfDegraded,
    onBlockedDisconnectedNavigation(windowId) {
      const binding = manager.getBinding(windowId)
      if (binding) manager.records.hurryHealth(binding.config.id)
    },
    launch: {
      savedConnections: () => hosts.saved.getSaved(),
      // Only connections of the account service would need one.
      splitByLocalSignIn: (records) => ({ connectable: records, waiting: [] }),
      beginHostRestore() {},
      setReopeningSplash() {},
      resolveDevRemote: devRemote && (() => devRemote.find(hosts.saved.getSaved())),
    },
    restore: restored.restore,
    reopen(records) {
      const isLocal = ({ connection }: WindowRecord) => connection.kind === 'local'
      windows.openAll(records.filter(isLocal).map((restoreFrom) => ({ restoreFrom })))
      for (const record of records) if (!isLocal(record)) restored.openRecord(record)
    },
  }
}
