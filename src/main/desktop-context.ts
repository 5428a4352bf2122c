import type { Translator } from '#contract/messages/translator.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { Shell } from '#platform/shell.ts'
import type { LinkRouter } from './links/link-router.ts'
import type { NativeChannels } from './native/channels.ts'
import type { Profiles } from './profiles/profiles.ts'
import type { Quitting } from './quit/quitting.ts'
import type { UnsavedPages } from './quit/unsaved-pages.ts'
import type { Updates } from './updates/updates.ts'
import type { AppWindows } from './windows/app-windows.ts'
import type { DesktopShellState } from './windows/shell-state.ts'
import type { SystemDarkTracker } from './windows/system-dark.ts'
import type { WindowTracker } from './windows/window-tracker.ts'
import type { ZoomController } from './windows/zoom.ts'

/**
 * What an `install…` function of `desktop.ts` gets; each picks what it uses. They run before the first window, and the
 * person waits for them: whatever reads, connects or starts something belongs behind `afterStart`.
 */
export interface DesktopContext {
  shell: Shell
  root: BackendRoot
  state: DesktopShellState
  logger: ScopedLogger
  tracker: WindowTracker
  windows: AppWindows
  /** Brings the launcher window to the front, or opens it. */
  showLauncher: () => void
  links: LinkRouter
  /** Follows an `orvane:` address that another program, or another start of this one, handed over. */
  openLink: (address: string) => void
  quitting: Quitting
  unsavedPages: UnsavedPages
  profiles: Profiles
  /** Null where this program isn't updated by itself, as in a checkout. */
  updates: Updates | null
  zoom: ZoomController
  systemDark: SystemDarkTracker
  /** Translates into the language that is set now. */
  translate: () => Translator
  /** Hears a change of the language: what was translated already has to be so anew. */
  onLanguageChanged: (listener: () => void) => () => void
  /** A window's bridge has the channels that were offered before it opened. */
  offer: (channels: NativeChannels) => void
  /** A value that the documents of each new window find in their bridge. */
  preset: (name: string, read: () => unknown) => void
  /** Answers whether the person's browser was opened. */
  openBrowserUrl: (address: string) => Promise<boolean>
  /** Settles when the first page shows what it was opened for, and where no window opens. */
  afterStart: Promise<void>
}
