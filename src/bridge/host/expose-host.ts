/*
 * Builds the objects through which a page reaches the main process and makes them globals of the
 * document. The names in the `channels` preset decide which methods exist: `call` turns an
 * answered channel into a promise-returning method, `hear` turns an event into a subscription, and
 * both give undefined for a channel that isn't listed. State that arrives before the page asks,
 * such as the pending reconnect or the context of a menu, is caught by listeners set up first.
 * Then `dropMissing` strips the gaps and the result is exposed, with two more globals on the local
 * origin.
 */
import {
  windowEvents,
  windowPresets,
  type HostBridge,
  type InstanceFlags,
  type HostHotkeys,
  type PendingReconnect,
  type ThemeBoot,
} from '#contract/desktop-channels/host-bridge.ts'
import type { LauncherBridge } from '#contract/desktop-channels/launcher.ts'
import { localOrigin } from '#platform/shell.ts'
import type { BridgeSide } from '../page-channels.ts'
import { contextMenuHandOff } from './context-menu-hand-off.ts'
import { createHostRemote } from './host-remote.ts'
import { parsePendingReconnect } from './pending-reconnect.ts'
import { answerWindowRequests, createHostPrompts } from './window-requests.ts'
import { followWindow } from './window-state.ts'

/**
 * Gives a document its globals: `__native` and `__hotkeys`, and the road to the back end where that is ours. What the main
 * process does not answer is missing.
 */
export function exposeHost(bridge: BridgeSide): void {
  // Read once, so a channel that turns up later adds no method to this document. Without the
  // preset the set is empty: each member made by `call` is then missing, while listeners that name
  // no channel and the plain `send` methods remain.
  const channels = new Set(bridge.preset(windowPresets.channels) as readonly string[] | undefined)
  /** A method whose arguments and answer are those of the channel. */
  const call = <Args extends unknown[], Answer>(channel: string) =>
    channels.has(channel) ? (...args: Args) => bridge.invoke(channel, ...args) as Promise<Answer> : undefined
  /** A listener hears a channel that the main process sends on as long as it answers the other one. */
  const hear = <Args extends unknown[]>(event: string, channel?: string) =>
    channel && !channels.has(channel)
      ? undefined
      : (listener: (...args: Args) => void) => bridge.on(event, (...args) => listener(...(args as Args)))

  // The preset covers what was known before the document began, and the event below covers each
  // change after that. Both go through the parser, so a malformed value counts as no pending
  // reconnect.
  let pendingReconnect = parsePendingReconnect(bridge.preset(windowPresets.pendingReconnect))
  // Subscribed before the page can add its own listener. Listeners run in the order they were
  // added, so `peekPendingReconnect` already gives the new value inside an
  // `onPendingReconnectChanged` callback.
  bridge.on(windowEvents.pendingReconnect, (value) => (pendingReconnect = parsePendingReconnect(value)))

  // One hand-off is shared by three parties: the DOM event says that a menu was opened, the main
  // process says what lies under it, and `takeMenuContext` lets the page collect that. The first
  // two may come in either order.
  const menus = contextMenuHandOff()
  // Capturing on the window puts this ahead of handlers on the elements below. A page handler that
  // stops the event can't hide it from here, and one that calls `takeMenuContext` finds the menu
  // already noted.
  addEventListener('contextmenu', menus.observeTrustedContextMenu, { capture: true })
  bridge.on(windowEvents.menuContext, menus.notifyContext)

  // May be undefined, in which case the spreads below add nothing.
  const flags = bridge.preset(windowPresets.instanceFlags) as InstanceFlags | undefined
  // The flags are spread first, so a part named below wins over a flag of the same name; `system`
  // is copied with the browser version added. Where a whole part hangs on one channel, as `shell`
  // does on `native:shell:capabilities`, that channel speaks for the group: the `!` only quiets
  // the type checker, and a sibling that isn't answered is still undefined until `dropMissing`
  // removes it.
  const native: HostBridge = {
    ...flags,
    ...(flags?.system && { system: { ...flags.system, browser: findBrowserVersion() } }),
    bindingKind: bridge.preset(windowPresets.bindingKind) === 'remote' ? 'remote' : 'local',
    window: {
      // Reads the preset anew at each call, so a page that asks after the setup has changed gets
      // the newer value.
      getThemeBoot: () => bridge.preset(windowPresets.themeBoot) as ThemeBoot | undefined,
      ...followWindow(bridge),
      ...answerWindowRequests(bridge),
      onSwipe: hear(windowEvents.swipe),
      openLocalWindow: location.origin === localOrigin ? call('native:window:open-local') : undefined,
      listWindows: call('native:window:list'),
      onWindowsChanged: hear(windowEvents.windowsChanged, 'native:window:list'),
      focusWindow: call('native:window:focus'),
      onFocused: hear(windowEvents.focused),
      close: call('native:window:close'),
      popupAppMenu: call('native:window:popup-app-menu'),
      chooseAppMenuItem: call('native:window:choose-app-menu-item'),
      // This and the four reports below are one-way messages. They exist whether or not `channels`
      // names them, and the page gets neither an answer nor a rejection.
      reportAvailableCommands: (commands) => bridge.send(windowEvents.availableCommands, commands),
      reportContext: (context) => bridge.send(windowEvents.context, context),
      setUnsavedWork: (hasUnsavedWork) => bridge.send(windowEvents.unsavedWork, hasUnsavedWork),
      reportNeedsYou: (report) => bridge.send(windowEvents.needsYou, report),
      reportSessionBuckets: (buckets) => bridge.send(windowEvents.sessionBuckets, buckets),
      takeMenuContext: channels.has(windowEvents.menuContext) ? menus.takeContext : undefined,
      // Answers at once from the value kept above, with no round trip to the main process.
      peekPendingReconnect: () => pendingReconnect,
      // The listener gets the parsed value, and undefined when the new one lacks a required field.
      // The function returned ends the subscription.
      onPendingReconnectChanged: (listener: (pending: PendingReconnect | undefined) => void) =>
        bridge.on(windowEvents.pendingReconnect, (value) => listener(parsePendingReconnect(value))),
    },
    remote: channels.has('native:remote:get-state') ? createHostRemote(bridge, call, hear) : undefined,
    prompt: createHostPrompts(bridge),
    protocol: {
      openLink: call('protocol:open-link'),
      openOnThisComputer: call('protocol:open-on-this-computer'),
      openInWindowShowingTask: call('protocol:open-in-window-showing-task'),
      declareDeepLinks: call('protocol:declare-deep-links'),
      onOpenLink: hear(windowEvents.openLink, 'protocol:declare-deep-links'),
    },
    appCommands: { offersQuitAndEndSessions: call('native:app-commands:offers-quit-and-end-sessions') },
    dialog: {
      showOpenDirectory: call('native:dialog:open-directory'),
      showOpenFile: call('native:dialog:open-file'),
      // The bridge answers null for a file without a path, such as one the page made itself; pages
      // get undefined instead.
      pathForFile: async (file) => (await bridge.pathForFile(file)) ?? undefined,
    },
    clipboard: {
      readFileSelection: call('native:clipboard:read-file-selection'),
      readFiles: call('native:clipboard:read-files'),
      readFilePaths: call('native:clipboard:read-file-paths'),
    },
    local: { readFile: call('native:local:read-file') },
    files: {
      saveFile: call('native:files:save-file'),
      beginSave: call('native:files:save-begin'),
      writeSaveChunk: call('native:files:save-chunk'),
      endSave: call('native:files:save-end'),
    },
    notifications: {
      show: call('native:notifications:show'),
      withdraw: call('native:notifications:withdraw'),
      onActioned: hear(windowEvents.notificationActioned, 'native:notifications:show'),
    },
    preferences: channels.has('native:preferences:set')
      ? {
          getAll: call('native:preferences:get-all')!,
          set: call('native:preferences:set')!,
          clear: call('native:preferences:clear'),
          onChanged: hear(windowEvents.preferencesChanged, 'native:preferences:set'),
        }
      : undefined,
    onboarding: {
      getSettings: call('native:onboarding:get-settings'),
      setSetting: call('native:onboarding:set-setting'),
    },
    shell: channels.has('native:shell:capabilities')
      ? {
          capabilities: call('native:shell:capabilities')!,
          getInstalledEditors: call('native:shell:installed-editors')!,
          openInEditor: call('native:shell:open-in-editor')!,
          openInTerminal: call('native:shell:open-in-terminal')!,
          reveal: call('native:shell:reveal')!,
        }
      : undefined,
    logs: { showLocal: call('native:logs:show-local'), saveBundle: call('native:logs:save-bundle') },
    themes: {
      list: call('native:themes:list'),
      rescan: call('native:themes:rescan'),
      openFolder: call('native:themes:open-folder'),
      trash: call('native:themes:trash'),
      capabilities: call('native:themes:capabilities'),
      gallery: call('native:themes:gallery'),
      installGallery: call('native:themes:install-gallery'),
      installFromHost: call('native:themes:install-from-host'),
      read: call('native:themes:read'),
      hostOwned: call('native:themes:host-owned'),
      adoptForHost: call('native:themes:adopt-for-host'),
      onChanged: hear(windowEvents.themesChanged, 'native:themes:list'),
    },
    profiles: channels.has('orvane:profiles:state')
      ? {
          state: call('orvane:profiles:state')!,
          onChanged: hear(windowEvents.profilesChanged, 'orvane:profiles:state'),
          open: call('orvane:profiles:open'),
          create: call('orvane:profiles:create'),
          update: call('orvane:profiles:update'),
          reorder: call('orvane:profiles:reorder'),
          delete: call('orvane:profiles:delete'),
          openHostProfile: call('orvane:profiles:open-host-profile'),
          localAccounts: call('orvane:profiles:local-accounts'),
          hostChoice: call('orvane:profiles:host-choice'),
          useHostProfile: call('orvane:profiles:use-host-profile'),
          retryServerCleanup: call('orvane:profiles:retry-server-cleanup'),
          forgetServerCleanup: call('orvane:profiles:forget-server-cleanup'),
          removeFromHost: call('orvane:profiles:remove-from-host'),
        }
      : undefined,
    updater: {
      getStatus: call('native:updater:status'),
      check: call('native:updater:check'),
      install: call('native:updater:install'),
      onStatusChanged: hear(windowEvents.updateStatusChanged, 'native:updater:status'),
      onUpdateAvailable: hear(windowEvents.updateAvailable, 'native:updater:status'),
      onUpdateDownloaded: hear(windowEvents.updateDownloaded, 'native:updater:status'),
      onUpdateNotAvailable: hear(windowEvents.updateNotAvailable, 'native:updater:status'),
      onDownloadProgress: hear(windowEvents.updateProgress, 'native:updater:status'),
      onError: hear(windowEvents.updaterError, 'native:updater:status'),
    },
    voiceRuntime: {
      resolveHostCachedWorkerUrl: channels.has('native:voice-runtime:get-active-model')
        ? markHostCachedWorker
        : undefined,
      ensureVad: call('native:voice-runtime:ensure-vad'),
      getActiveModel: call('native:voice-runtime:get-active-model'),
      setActiveModel: call('native:voice-runtime:set-active-model'),
      clearActiveModel: call('native:voice-runtime:clear-active-model'),
      deleteModel: call('native:voice-runtime:delete-model'),
      getGpuProfile: call('native:voice-runtime:get-gpu-profile'),
      setGpuProfile: call('native:voice-runtime:set-gpu-profile'),
      onActiveModelChanged: hear(windowEvents.voiceModelChanged, 'native:voice-runtime:get-active-model'),
      onGpuProfileChanged: hear(windowEvents.voiceGpuProfileChanged, 'native:voice-runtime:get-gpu-profile'),
    },
    microphone: {
      getStatus: call('native:microphone:status'),
      openSettings: call('native:microphone:open-settings'),
    },
    agentBrowser:
      location.origin === localOrigin && channels.has('native:agent-browser:open-page')
        ? {
            openPage: call('native:agent-browser:open-page')!,
            attach: call('native:agent-browser:attach')!,
            detach: call('native:agent-browser:detach')!,
            run: call('native:agent-browser:run')!,
            go: call('native:agent-browser:go')!,
            show: call('native:agent-browser:show')!,
            takeFrame: call('native:agent-browser:take-frame')!,
            input: call('native:agent-browser:input')!,
            answer: call('native:agent-browser:answer')!,
            pick: call('native:agent-browser:pick')!,
            stopPicking: call('native:agent-browser:stop-picking')!,
            readSelection: call('native:agent-browser:read-selection')!,
            onPageChanged: hear(windowEvents.agentPageChanged)!,
            onPageClosed: hear(windowEvents.agentPageClosed)!,
            onPageOpened: hear(windowEvents.agentPageOpened)!,
            onFrame: hear(windowEvents.agentPageFrame)!,
          }
        : undefined,
  }
  // None of these listeners names a channel, so `hear` makes all three and nothing has to be
  // dropped before exposing.
  const hotkeys: HostHotkeys = {
    setCapturing: (on) => bridge.send(windowEvents.hotkeyCapturing, on),
    onExecute: hear(windowEvents.hotkeyExecute),
    onRan: hear(windowEvents.hotkeyRan),
    onCaptured: hear(windowEvents.hotkeyCaptured),
  }

  // `expose` defines a property that can't be redefined, so a name can be given only once per
  // document. The object has to be complete by now.
  bridge.expose('__native', dropMissing(native))
  bridge.expose('__hotkeys', hotkeys)
  // The page of another machine talks to that machine's back end.
  if (location.origin === localOrigin) {
    // The same global has two shapes. With `?mode=launcher` in the address the page can open a
    // task or close itself; any other local page gets the receiving end, which collects what is
    // pending and hears where to navigate.
    const isLauncher = new URLSearchParams(location.search).get('mode') === 'launcher'
    const launcher: LauncherBridge = isLauncher
      ? { openTaskAndClose: call('native:launcher:open-task'), close: call('native:launcher:close') }
      : { consumePending: call('native:launcher:consume-pending'), onNavigate: hear(windowEvents.launcherNavigate) }
    bridge.expose('launcher', launcher)
    // These three are closures that don't use `this`, so they keep working once taken off the
    // bridge. Calls made through them skip the `channels` check, unlike the methods above.
    const { invoke, send, on } = bridge
    bridge.expose('__ipc', { invoke, send, on })
  }
}

/**
 * Marks a worker address with a query parameter, without asking the main process. For a page under
 * `/app/`, `worker.js?v=2` becomes an absolute address that ends in
 * `/app/worker.js?v=2&host-model-cache=1`. Using `set` rather than `append` keeps a second pass
 * from adding the parameter twice. An address that can't be parsed throws.
 */
function markHostCachedWorker(url: string): string {
  const address = new URL(url, location.href)
  address.searchParams.set('host-model-cache', '1')
  return address.href
}

/** Pages ask whether a member is there, and take an empty part for a whole one. */
function dropMissing(host: HostBridge): HostBridge {
  // Looks one level deep: members of a part are checked, but not what lies inside them. No part
  // may be null, because `typeof null` is `'object'` and `Object.entries` throws on it.
  const parts = Object.entries(host).map(([name, part]) => {
    // Strings such as `bindingKind` pass unchanged. So does a part that is undefined already,
    // which the last filter takes out.
    if (typeof part !== 'object') return [name, part]
    const members = Object.entries(part as object).filter(([, member]) => member !== undefined)
    // With neither log channel answered, `logs` holds two undefined members; both are filtered
    // out, 0 remain, and the part itself becomes undefined. With one answered, `logs` stays with
    // that single method.
    return [name, members.length > 0 ? Object.fromEntries(members) : undefined]
  })
  return Object.fromEntries(parts.filter(([, part]) => part !== undefined)) as HostBridge
}

const findBrowserVersion = () => /Chrome\/([\d.]+)/.exec(navigator.userAgent)?.[1] ?? ''
