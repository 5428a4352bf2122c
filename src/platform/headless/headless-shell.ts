/*
 * Builds a shell for machines without a screen. App data, secrets and the opener are real; the
 * rest is a stub that does nothing, answers that there is nothing, or refuses.
 */
import { createApp } from '../app.ts'
import { createOpener } from '../desktop/opener.ts'
import { createSecrets } from '../secrets.ts'
import { NotSupportedError, type Shell } from '../shell.ts'

export interface HeadlessShellOptions {
  version: string
  argv?: string[]
}

const nothing = () => {}
/**
 * Takes the place of methods that register a listener: it drops the listener and still answers a
 * function, so callers can stop listening as usual.
 */
const neverHappens = () => nothing

/** The shell of a server: everything but a screen. What pages could ask of it is never asked. */
export function createHeadlessShell(options: HeadlessShellOptions): Shell {
  const app = createApp(options)
  // Typed as never, so it fits wherever a window or display is expected.
  const refuse = (): never => {
    throw new NotSupportedError('Orvane runs without a screen here and has no windows.')
  }
  // Null marks a feature as absent, so callers can check before use; a call to a refusing member
  // throws instead.
  return {
    app: { ...app, runtimeVersion: '', appendSwitch: nothing, setBadge: () => false, setLauncherCount: () => false },
    secrets: createSecrets({ folder: app.path('userData') }),
    open: createOpener(),
    start: async () => {},
    stop: async () => {},
    createWindow: refuse,
    windows: () => [],
    onWindowCreated: neverHappens,
    onAllWindowsClosed: neverHappens,
    onCrashed: neverHappens,
    ipc: { handle: nothing, handleSync: nothing, on: neverHappens, remove: nothing },
    session: { onPermissionCheck: nothing, serve: neverHappens },
    displays: () => [],
    primaryDisplay: refuse,
    onDisplaysChanged: neverHappens,
    theme: { dark: () => false, onUpdated: neverHappens },
    dialog: { message: async () => refuse(), open: null, save: null },
    clipboard: null,
    notify: null,
    gpu: null,
    guests: null,
    joinDesktop: async () => {},
    tray: null,
    hotkeys: null,
    claimScheme: null,
    updater: null,
  }
}
