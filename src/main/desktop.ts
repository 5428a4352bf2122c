import { registerContractChannels } from '#contract/desktop-channels/contract-channels.ts'
import { windowPresets } from '#contract/desktop-channels/host-bridge.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { connectDesktopPages } from '#backend/server/desktop-pages.ts'
import { noArtifactOrigin, noVoiceRuntime } from '#backend/server/stand-ins.ts'
import type { Shell } from '#platform/shell.ts'
import type { NativeChannels } from './native/channels.ts'
import { createFileChoices } from './native/chosen-files.ts'
import { createFileSaves } from './native/file-saves.ts'
import { followSettings } from './native/followed-settings.ts'
import { createLogChannels } from './native/logs.ts'
import { createStoredTextChannels } from './native/stored-texts.ts'
import { initDefaultSession } from './start/default-session.ts'
import { readInstanceFlags } from './start/instance-flags.ts'
import type { StartMarks } from './start/start-marks.ts'
import { createAppWindows, type AppWindows } from './windows/app-windows.ts'
import { showsRemotePage } from './windows/outside-addresses.ts'
import type { DesktopShellState } from './windows/shell-state.ts'
import { guardUnsavedWork } from './windows/unsaved-work.ts'
import { createWindowRegistry } from './windows/window-registry.ts'
import { createWindowTracker } from './windows/window-tracker.ts'

export interface DesktopOptions extends Pick<StartMarks, 'mark'> {
  shell: Shell
  root: BackendRoot
  state: DesktopShellState
  logger: ScopedLogger
  /** Gives every document of a window its bridge to the main process. */
  bridgeScript: string
}

/**
 * Joins the windows of this computer to their back end, and offers them what the desktop can do. To offer more, write its
 * channels beside the others in `native/` and name them in the channel table and in the host bridge.
 */
export async function createDesktop(options: DesktopOptions): Promise<AppWindows> {
  const { shell, root, state, logger, bridgeScript, mark } = options
  const { db, settingsWriter } = root
  const tracker = createWindowTracker()
  const registry = createWindowRegistry({ db, displays: shell.displays })
  state.backend = root
  state.windowState = registry

  connectDesktopPages({
    root,
    channels: shell.ipc,
    pages: () => shell.windows().map(({ page }) => page),
    isRemote: showsRemotePage,
  })
  const offered: string[] = []
  const offer = (channels: NativeChannels) => {
    registerContractChannels(shell.ipc, [channels], showsRemotePage)
    offered.push(...Object.keys(channels).filter((channel) => channels[channel]))
  }
  offer({ 'native:window:close': ({ window }) => window.close() })
  offer(createFileChoices(shell).channels)
  offer(createFileSaves(shell))
  offer(createStoredTextChannels({ db, settingsWriter }))
  offer(createLogChannels({ shell, logger }))
  await initDefaultSession(
    {
      defaultSession: shell.session,
      logger,
      mark,
      offer,
      tellPages: (event) => shell.windows().forEach(({ page }) => page.send(event)),
      ...noVoiceRuntime,
      serveArtifacts: noArtifactOrigin,
    },
    root,
  )

  const instanceFlags = await readInstanceFlags(process.env)
  const themeBoot = followSettings({ shell, root, state, logger })
  shell.onWindowCreated(guardUnsavedWork({ shell, tracker, translate: () => state.appMenuTranslation }))
  return createAppWindows({
    shell,
    tracker,
    registry,
    logger: logger.child('windows'),
    bridgeScript,
    presets: () => ({
      [windowPresets.channels]: offered,
      [windowPresets.instanceFlags]: instanceFlags,
      [windowPresets.themeBoot]: themeBoot.current(),
    }),
    onLoadFailed: (window) => state.landFailedPageLoad?.(window),
  })
}
