/*
 * Builds the one context object that all desktop features share, then wires each feature to it.
 * The context is made first, with its windows, profiles, links and quitting. Installers then add
 * channels through `offer` and start values through `preset`, and both collect in closures that
 * the windows read when they ask for their presets. Default session setup is awaited midway, so
 * the menus, tray, themes and updates are installed only once it has settled. The same object,
 * extended with the remote part and the command runner, is returned at the end.
 */
import { release } from 'node:os'
import { registerContractChannels } from '#contract/desktop-channels/contract-channels.ts'
import { windowPresets } from '#contract/desktop-channels/host-bridge.ts'
import { connectDesktopPages } from '#backend/server/desktop-pages.ts'
import type { ShellWindow } from '#platform/window.ts'
import { pagesFolder } from '#server/built-files.ts'
import { installBrowserPane } from './browser-pane/install-browser-pane.ts'
import { installClipboard } from './clipboard/install-clipboard.ts'
import type { DesktopContext } from './desktop-context.ts'
import { installGlobalKey } from './global-key/install-global-key.ts'
import { installLauncher } from './launcher/launcher.ts'
import { createLinkRouter } from './links/link-router.ts'
import { installApplicationMenu } from './menu/install-menu.ts'
import type { NativeChannels } from './native/channels.ts'
import { createFileChoices } from './native/chosen-files.ts'
import { createFileSaves } from './native/file-saves.ts'
import { followLanguage } from './native/followed-language.ts'
import { followSettings } from './native/followed-settings.ts'
import { createLogChannels } from './native/logs.ts'
import { createMicrophoneChannels } from './native/microphone.ts'
import { createStoredTextChannels } from './native/stored-texts.ts'
import { installThemes } from './native/themes.ts'
import { installNotifications } from './notifications/install-notifications.ts'
import { installProfiles } from './profiles/install-profiles.ts'
import { createProfiles } from './profiles/profiles.ts'
import type { CommandRunner } from './profiles/run-command.ts'
import { createDesktopQuitting } from './quit/desktop-quitting.ts'
import { serveArtifactPreviews } from './resources/artifact-previews.ts'
import { installScheme } from './scheme/install-scheme.ts'
import { installRemote, type DesktopRemote } from './remote/install-remote.ts'
import type { ProgramFacts } from './remote/open-ways.ts'
import { initDefaultSession } from './start/default-session.ts'
import { readFirstAnswers } from './start/first-answers.ts'
import { readInstanceFlags } from './start/instance-flags.ts'
import { countPageTraffic } from './start/page-diagnostics.ts'
import type { StartMarks } from './start/start-marks.ts'
import { installTray } from './tray/install-tray.ts'
import { createDesktopUpdates, installUpdates } from './updates/desktop-updates.ts'
import { createVoiceRuntime, serveVoiceModels } from './voice/voice-runtime.ts'
import { createDesktopWindows } from './windows/desktop-windows.ts'
import { installPageGuards } from './windows/health/page-guards.ts'
import { openBrowserUrl } from './windows/open-browser.ts'
import { showsRemotePage } from './windows/outside-addresses.ts'
import { createWindowChannels } from './windows/window-channels.ts'

export interface DesktopOptions
  extends Pick<DesktopContext, 'shell' | 'root' | 'state' | 'logger' | 'afterStart'>, Pick<StartMarks, 'mark'> {
  /** Gives every document of a window its bridge to the main process. */
  bridgeScript: string
  program: ProgramFacts
}

/**
 * The two extra members exist only once `createDesktop` is nearly done, so installers take the
 * plain context and cannot reach them through it. What needs the remote part earlier gets it as an
 * argument, as `installPageGuards` does.
 */
export interface Desktop extends DesktopContext {
  remote: DesktopRemote
  runCommand: CommandRunner
}

/**
 * Joins the windows of this computer to their back end, and offers them what the desktop can do. To offer more, write an
 * `install…` function, and name its channels in the channel table and in the host bridge.
 */
export async function createDesktop(options: DesktopOptions): Promise<Desktop> {
  // `offer` and `preset` work on closures and use no `this`, so they can be taken off the object
  // and called on their own.
  const desktop = createContext(options)
  const { shell, root, state, logger, tracker, quitting, offer, preset } = desktop

  const remote = installRemote(desktop, {
    program: options.program,
    // The remote part and the guards need each other. These arrows look up `guards` only when
    // called; passing its methods directly would read the constant before it is initialised and
    // throw.
    checkHealth: (window) => guards.checkHealth(window),
    presenceMayHaveChanged: () => guards.presenceMayHaveChanged(),
  })
  const guards = installPageGuards(desktop, remote)
  connectDesktopPages({
    root: { ...root, handlers: readFirstAnswers({ ...desktop, ipc: shell.ipc }) },
    channels: shell.ipc,
    // The list is built anew at each call, so windows opened or closed later are accounted for.
    pages: () => shell.windows().map(({ page }) => page),
    isRemote: showsRemotePage,
    hasRemoteSenders: guards.hasRemoteSenders,
    isShuttingDown: quitting.isTearingDown,
    traffic: countPageTraffic(tracker, logger),
  })
  offer(createWindowChannels(desktop))
  offer(desktop.links.channels)
  const fileChoices = createFileChoices(shell)
  offer(fileChoices.channels)
  installClipboard(desktop, fileChoices.allow)
  installBrowserPane(desktop)
  offer(createFileSaves(shell))
  offer(createStoredTextChannels(root))
  // Gives undefined for a window that has no remote binding, and looks the binding up at each call
  // because it can differ by then.
  const machineNameOf = ({ id }: ShellWindow) => remote.getBinding(id)?.config.name
  offer(createLogChannels({ shell, logger, program: options.program, machineNameOf }))
  offer(createMicrophoneChannels(shell))
  // A rejection here rejects `createDesktop` as a whole, and nothing below gets installed.
  await initDefaultSession(
    {
      defaultSession: shell.session,
      // Only origins are compared, so a path in a window's base URL does not matter. One matching
      // window is enough, and with no windows the answer is false.
      isConnected: (origin) =>
        shell.windows().some(({ id }) => URL.parse(remote.getBinding(id)?.baseUrl ?? '')?.origin === origin),
      logger,
      mark: options.mark,
      offer,
      tellPages: (event) => shell.windows().forEach(({ page }) => page.send(event)),
      // Handed over as a function, so no voice runtime is created by this call itself.
      createVoiceRuntime: () =>
        createVoiceRuntime({
          dataDir: shell.app.path('userData'),
          uiDir: pagesFolder,
          logger: logger.child('voice-runtime'),
        }),
      mirrorVoiceRuntime: (runtime) => serveVoiceModels(shell.session, runtime),
      serveArtifacts: (artifacts) => serveArtifactPreviews(shell.session, artifacts),
    },
    root,
  )

  const { node, v8 } = process.versions
  // The page knows its browser itself.
  const system = { platform: process.platform, osVersion: release(), arch: process.arch, node, v8, browser: '' }
  // `system` is spread in last and therefore wins over a flag of the same name. The flags are read
  // once, and every later read of the preset gets this same object.
  const instanceFlags = { ...(await readInstanceFlags(process.env)), system }
  preset(windowPresets.instanceFlags, () => instanceFlags)
  installThemes(desktop)
  installNotifications(desktop)
  installTray(desktop)
  installGlobalKey(desktop)
  installScheme(desktop)
  installLauncher(desktop)
  installApplicationMenu(desktop)
  installUpdates(desktop)
  // The preset below asks for the current value at each read, so a window opened later starts with
  // the settings of that moment.
  const themeBoot = followSettings({ shell, root, state, logger })
  preset(windowPresets.themeBoot, () => themeBoot.current())

  // `Object.assign` changes the context in place, so the installers that kept a reference hold the
  // very object that is returned.
  return Object.assign(desktop, { remote, runCommand: installProfiles(desktop, remote.hostServers) })
}

function createContext({ shell, root, state, logger, afterStart, bridgeScript }: DesktopOptions): DesktopContext {
  // Names of the channels offered so far. The preset below returns this array itself, so names
  // pushed after its creation are seen by the next reader.
  const offered: string[] = []
  const presets = new Map<string, () => unknown>([[windowPresets.channels, () => offered]])
  state.backend = root

  // `translate` is a function so that a translation put into the state later is picked up.
  const base = { shell, root, state, logger, afterStart, translate: () => state.appMenuTranslation }
  const windowServices = createDesktopWindows(base, {
    bridgeScript,
    // Runs every registered reader on each call. Values therefore are as fresh as their readers
    // make them, and a preset registered after the windows service was created is still included.
    presets: () => Object.fromEntries(presets.entries().map(([name, read]) => [name, read()])),
  })
  const profiles = createProfiles({ dataDir: shell.app.path('userData'), logger: logger.child('profiles') })
  const links = createLinkRouter({ ...base, ...windowServices, profiles })
  const { quitting, unsavedPages } = createDesktopQuitting({ ...base, ...windowServices, profiles })
  state.profilesTracker = profiles
  return {
    ...base,
    ...windowServices,
    links,
    openLink: (address) => links.open(address),
    onLanguageChanged: followLanguage(base),
    showLauncher: () => void windowServices.windows.openLauncher(),
    quitting,
    unsavedPages,
    profiles,
    updates: createDesktopUpdates({ ...base, quitting, unsavedPages, profiles }),
    // Registers the channels with the remote page check, then notes their names for the pages. A
    // name whose value is falsy is not announced: of `{ a: handler, b: undefined }` only `a` is
    // added to the list.
    offer(channels: NativeChannels) {
      registerContractChannels(shell.ipc, [channels], showsRemotePage)
      offered.push(...Object.keys(channels).filter((channel) => channels[channel]))
    },
    // Setting a name again replaces its earlier reader, since the map holds one per name.
    preset: (name, read) => void presets.set(name, read),
    openBrowserUrl: (address) => openBrowserUrl(address, { openExternal: (url) => shell.open.external(url), logger }),
  }
}
