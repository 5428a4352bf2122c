import { setTimeout as wait } from 'node:timers/promises'
import { CodedError } from '#common/server/coded-error.ts'
import type { EditorPosition, InstalledEditor, SystemNotification } from '#contract/requests/host.ts'

/** The notifications of the desktop that the back end runs on. */
export interface SystemNotifier {
  isSupported(): boolean
  /** Shows a notification. Answers whether that worked. */
  show(notification: SystemNotification): boolean | Promise<boolean>
}

/**
 * Opens things in other programs of that desktop. Paths are absolute. Each promise settles once the program has
 * started.
 */
export interface HostOperations {
  getInstalledEditors(): Promise<InstalledEditor[]>
  openInEditor(editorId: string, path: string, position?: EditorPosition): Promise<void>
  openInFileManager(folder: string): Promise<void>
  openInTerminal(folder: string): Promise<void>
  revealInFileManager(path: string): Promise<void>
  openFileWithDefaultApp(path: string): Promise<void>
}

export interface DesktopPorts {
  systemNotifier: SystemNotifier
  hostOperations: HostOperations
  /** Settles when the person sees the first page. Heavy work for which nobody waits begins only then. */
  afterStart: () => Promise<void>
}

async function refuseToOpen(): Promise<never> {
  throw new CodedError('not_supported', 'Opening other programs is not supported here.', { kind: 'unavailable' })
}

const startMs = 3_000

/** The ports of a server, which has no desktop. */
export const withoutDesktop: DesktopPorts = {
  systemNotifier: { isSupported: () => false, show: () => false },
  hostOperations: {
    getInstalledEditors: async () => [],
    openInEditor: refuseToOpen,
    openInFileManager: refuseToOpen,
    openInTerminal: refuseToOpen,
    revealInFileManager: refuseToOpen,
    openFileWithDefaultApp: refuseToOpen,
  },
  afterStart: () => wait(startMs, undefined, { ref: false }),
}
