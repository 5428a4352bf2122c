/*
 * Answers what pages ask about connections: how their window stands, where else it can go, and the
 * opening, cancelling, leaving, reloading and server work that follows. Handlers start from the
 * asking page's window and look up its binding in the connection manager; what the page sends is
 * untyped and gets parsed or checked before use. Opening another target here, disconnecting and
 * stopping the server first ask whether the window's page may be replaced. The connecting and
 * leaving itself is handed to `remoteWindows`, the server work to `actions`.
 */
import { CancellationError } from '#common/async/cancellation.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { parseConnectionConfig, type ConnectionConfig } from '#common/remote/connection-config.ts'
import { connectionKinds } from '#common/remote/connection-kinds.ts'
import type { SwitchTarget } from '#common/remote/remote-bridge.ts'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Page } from '#platform/page.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { NativeChannels } from '../../native/channels.ts'
import type { UnsavedPages } from '../../quit/unsaved-pages.ts'
import type { ConnectProgress } from '../../windows/remote/connect-progress.ts'
import { routeOf } from '../../windows/shown-target.ts'
import { isRoute } from '../../windows/window-record.ts'
import { applyDisplayPatch } from '../hosts/display-patch.ts'
import type { SavedHosts } from '../hosts/saved-hosts.ts'
import type { ConnectionManager } from '../manager/connection-manager.ts'
import { readLiveStatus, readRestartCost } from '../manager/remote-requests.ts'
import { ServerBusyError, type ServerActions } from '../manager/server-actions.ts'
import type { ConnectSavedGate } from './connect-saved-gate.ts'
import type { RemoteWindows } from './remote-windows.ts'
import type { RestoredWindows } from './restored-windows.ts'
import type { WindowPages } from './window-pages.ts'

export interface RemoteChannelPorts {
  manager: ConnectionManager
  remoteWindows: RemoteWindows
  restored: RestoredWindows
  actions: ServerActions
  progress: ConnectProgress<StageProgress>
  hosts: SavedHosts
  connectSavedGate: ConnectSavedGate
  pages: WindowPages
  unsavedPages: Pick<UnsavedPages, 'mayReplace'>
  log: ScopedLogger
}

/**
 * The keys are the codes that `applyDisplayPatch` refuses with, so a new code there needs a text
 * here. `unbound` also serves requests that need a bound window.
 */
const displayRefusals = {
  unbound: 'This window shows no saved host.',
  'unknown-host': 'This host is not saved here.',
  'invalid-patch': 'A host can only get another colour, and be muted.',
}

/** What pages ask of the connection of their window, and of connections to come. */
export function createRemoteChannels(ports: RemoteChannelPorts): NativeChannels {
  const { manager, remoteWindows, restored, actions, progress, hosts, connectSavedGate, pages, log } = ports
  const { records } = manager
  // Goes by what the window shows at this moment, not by its binding. A page that isn't local
  // counts as a host's page even while its window has no binding.
  const isHostPage = ({ window }: Page) => !pages.showsLocalPage(window)

  /** A host's page can only mean the host itself, whatever it sends. */
  function readConfig(page: Page, value: unknown): ConnectionConfig {
    // Only a local page may name a host of its choice. For a host's page `value` is dropped
    // unread, and without a binding the request fails.
    if (!isHostPage(page)) return parseConnectionConfig(value)
    const own = manager.getBinding(page.window.id)?.config
    if (!own) throw new Error(displayRefusals.unbound)
    return own
  }

  // A missing or empty password is left out altogether. Asking is allowed unless the page sends
  // exactly `false`: with no `prompts` at all, `mayAsk` is true.
  const connectOptions = (credentials: unknown, prompts: unknown) => {
    const password = textOf(recordOf(credentials)?.password)
    return { ...(password && { password }), mayAsk: recordOf(prompts)?.mayAsk !== false }
  }
  // Yields an empty object when no window has this host or the first one can't be found, so that
  // spreading it adds no `sibling` key.
  const siblingOf = (config: ConnectionConfig) => {
    const [windowId] = records.currentWindows(config.id)
    const sibling = windowId === undefined ? undefined : remoteWindows.find(windowId)
    return sibling ? { sibling } : {}
  }
  const openWindow = async (asking: ShellWindow, config: ConnectionConfig, options: object) => {
    await remoteWindows.openWindow(config, { ...options, ...siblingOf(config), progressWindow: asking })
  }

  // A window that kept its page from this same host isn't asked about unsaved work, since it may
  // go on in that page. Otherwise a refusal throws, so the asking page doesn't take the request
  // for a finished connect.
  const openHere = async (window: ShellWindow, config: ConnectionConfig, options: object = {}) => {
    const keepsPage = remoteWindows.keptPageOf(window, config.id) !== undefined
    if (!keepsPage && !(await ports.unsavedPages.mayReplace(window))) throw new CancellationError()
    await remoteWindows.openHere(window, config, options)
  }

  // The window's own host is left out. Asked from window 3 on host a, with host b in window 5 and
  // host c in none, it lists b with `focusWindowId` 5 and c with null.
  function listSwitchTargets(page: Page): SwitchTarget[] {
    const own = manager.getBinding(page.window.id)?.config.id
    return manager.getSaved().flatMap(({ id, name, type, accent }) => {
      const focusWindowId = records.currentWindows(id).find((windowId) => windowId !== page.window.id) ?? null
      return id === own ? [] : [{ id, name, type, ...(accent && { accent }), focusWindowId }]
    })
  }

  /** Cancels the first thing that the window waits for. */
  function cancelConnect({ window }: Page): boolean {
    // The order matters: each step is tried only when the one before had nothing to cancel, so one
    // request doesn't end several things.
    if (manager.cancelConnect(window.id) || records.cancel(window.id)) return true
    const { phase, config } = manager.getState(window.id)
    if (phase === 'reconnecting' && config) {
      // Another window of the host dials for this one, too, and goes on.
      records.giveUp(config.id, [window.id], {})
      return true
    }
    // A splash window narrows the cancelling to its own host, and is itself cancelled only if that
    // host had no restore attempts. Other windows name no host.
    const configId = restored.splashes.configOf(window.id)
    if (configId === undefined) return progress.cancelRestoreAttempts()
    return progress.cancelRestoreAttempts(configId) || restored.splashes.cancel(window.id)
  }

  // What makes a stop impossible is checked before the question about unsaved work, so nobody is
  // asked in vain. A refusal ends the request without an error and leaves the server running.
  async function stopOwnServer({ window }: Page): Promise<void> {
    const binding = manager.getBinding(window.id)
    if (!binding) throw new Error(`Cannot stop this window's server: ${displayRefusals.unbound}`)
    const { config } = binding
    if (connectionKinds[config.type].hostAccess === 'none')
      throw new Error("Cannot stop this window's server: Orvane has no way to its machine.")
    const running = records.operation(config.id)
    if (running) throw new ServerBusyError(config, running.kind)
    if (!(await ports.unsavedPages.mayReplace(window))) return
    const fields = { windowId: window.id, configId: config.id }
    log.info('stopOwnServer: start', fields)
    await remoteWindows.leave(window, () => actions.stopRemoteServer(config, true, window.id))
    log.info('stopOwnServer: server stopped', fields)
  }

  // Failure is told by `false`, also when loading the page fails. The binding is compared by
  // identity, so a load begun for one binding doesn't count as current once the window has been
  // given another.
  async function reloadOwnDocument({ window }: Page): Promise<boolean> {
    const binding = manager.getBinding(window.id)
    if (window.destroyed || !binding || manager.getState(window.id).phase !== 'connected') return false
    return pages
      .showRemote(window, binding, pages.routeOf(window), () => manager.getBinding(window.id) === binding)
      .then(
        () => true,
        () => false,
      )
  }

  // A route that `isRoute` rejects is left out rather than refused, and the window opens without
  // one. For saved hosts the gate is awaited first: if it throws, no window is opened and no
  // unsaved work is asked about.
  return {
    'native:remote:get-state': ({ window }) => remoteWindows.pageView(manager.getState(window.id), window),
    'native:remote:get-connect-progress'({ window }) {
      const known = progress.get(window.id)
      return known ? { windowId: window.id, ...known } : null
    },
    'native:remote:list-switch-targets': listSwitchTargets,
    'native:remote:open-target-window': ({ window }, config, credentials, prompts, route) =>
      openWindow(window, parseConnectionConfig(config), {
        ...connectOptions(credentials, prompts),
        ...(isRoute(route) && { initialRoute: route }),
      }),
    'native:remote:open-target-here': ({ window }, config, credentials, route, prompts) =>
      openHere(window, parseConnectionConfig(config), {
        ...connectOptions(credentials, prompts),
        ...(isRoute(route) && { initialRoute: route }),
      }),
    'native:remote:connect-saved-window': async (page, id) =>
      openWindow(page.window, await connectSavedGate(page, id), {}),
    'native:remote:connect-saved-here': async (page, id) => openHere(page.window, await connectSavedGate(page, id)),
    // A refusal counts as a quiet end here, unlike in `openHere`, where it throws.
    async 'native:remote:disconnect'({ window }) {
      if (await ports.unsavedPages.mayReplace(window)) await remoteWindows.leave(window)
    },
    'native:remote:cancel-connect': cancelConnect,

    'native:remote:host-live-status'(page, id) {
      const own = manager.getBinding(page.window.id)?.config.id
      // A host's page learns only about its own host; for another id it gets undefined, not an
      // error.
      if (typeof id !== 'string' || (isHostPage(page) && id !== own)) return undefined
      return readLiveStatus(manager, id)
    },
    'native:remote:set-own-display'({ window }, display) {
      // The host to change comes from the binding, never from the page. On a refusal nothing is
      // saved.
      const answer = applyDisplayPatch(manager.getBinding(window.id)?.config.id, manager.getSaved(), display)
      if ('refuse' in answer) throw new Error(displayRefusals[answer.refuse])
      hosts.saved.save(answer.config)
    },
    /** A task of the host that this window shows. */
    async 'native:remote:open-task-window'({ window }, target) {
      const config = manager.getBinding(window.id)?.config
      const [taskId, sessionId] = [textOf(recordOf(target)?.taskId), textOf(recordOf(target)?.sessionId)]
      if (!config || !taskId) throw new Error('Invalid window target')
      const initialRoute = routeOf({ taskId, ...(sessionId && { sessionId }) })
      await openWindow(window, config, { initialRoute, recoverInNewWindow: true })
    },

    'native:remote:update-server': (page, config, options) =>
      actions.updateServer(page.window, readConfig(page, config), {
        force: recordOf(options)?.replaceWithThisBuild === true,
      }),
    'native:remote:restart-server': (page, config) => actions.restartServer(page.window, readConfig(page, config)),
    'native:remote:stop-own-server': stopOwnServer,
    'native:remote:get-restart-cost'(page, config) {
      // The window's own binding wins, and then `config` isn't even read. Otherwise a local page
      // may name a host, whose live binding is used; without one the answer is null.
      const live =
        manager.getBinding(page.window.id) ?? manager.getLiveStatusForConfig(readConfig(page, config).id)?.binding
      return live ? readRestartCost(live) : null
    },
    'native:remote:reload-own-document': reloadOwnDocument,
  }
}
