import type { ShellDialogs } from './dialogs.ts'
import type { GuestBrowser } from './guest-browser.ts'
import type { Picture } from './picture.ts'
import type { App, Clipboard, Gpu, Microphone, Opener, Secrets } from './services.ts'
import type { Display, ShellWindow, WindowOptions } from './window.ts'
import type { Page } from './page.ts'
import type { Updater } from './updater/updater.ts'

/**
 * The desktop as the main process sees it. Its windows are application windows of the machine's browser (`chromium/`).
 *
 * A member that is `null` is not supported on this machine: callers hide what needs it.
 */
export interface Shell {
  app: App
  secrets: Secrets
  open: Opener
  /**
   * Starts what windows need and opens an empty one, which the first `createWindow` takes over. From then on displays
   * and theme are known, and switches can no longer be added. In the background no window opens, and displays and theme
   * are guesses until the first one does.
   */
  start(options?: { background?: boolean }): Promise<void>
  /** Ends what `start` started, windows and all. `app.quit` and `app.exit` do so by themselves. */
  stop(): Promise<void>
  /** The window exists at once; what is asked of it waits until the screen shows it. Throws without a screen. */
  createWindow(options?: WindowOptions): ShellWindow
  windows: () => ShellWindow[]
  onWindowCreated: (listener: (window: ShellWindow) => void) => () => void
  /** The last window has closed; a desktop program without a tray usually quits now. */
  onAllWindowsClosed(listener: () => void): () => void
  /** The person asks the desktop for a window while none is open, as by the icon in a Mac's Dock. */
  onWindowWanted(listener: () => void): () => void
  /** The browser died that showed the windows, and they are gone with it. A window created now starts it again. */
  onCrashed(listener: (reason: string) => void): () => void
  ipc: Ipc
  session: Session
  displays: () => Display[]
  primaryDisplay(): Display
  onDisplaysChanged(listener: () => void): () => void
  theme: { dark(): boolean; onUpdated(listener: () => void): () => void }
  dialog: ShellDialogs
  clipboard: Clipboard | null
  /** Null where the system keeps the microphone from no program. */
  microphone: Microphone | null
  /** Answers null for one that could not be shown. */
  notify: ((notification: NotificationOptions) => Promise<ShownNotification | null>) | null
  gpu: Gpu | null
  guests: GuestBrowser | null
  /**
   * Connects to the services that the desktop offers beside windows. Until this has settled, `tray` and `hotkeys` are null.
   * It loads and starts what no window needs, so it can wait for the first one.
   */
  joinDesktop(): Promise<void>
  /** Shows an icon beside the clock, the same picture in several sizes. There can be one. */
  readonly tray: ((images: readonly Picture[]) => Promise<Tray>) | null
  /** Shortcuts that work while another program has the keyboard. */
  readonly hotkeys: Hotkeys | null
  /** Makes this program the one with which the desktop opens addresses of a scheme. */
  claimScheme: ((scheme: string, program: ProgramStart) => Promise<void>) | null
  /** Null in a checkout, and where no maker announces versions. */
  updater: Updater | null
}

/** Answers pages. The sender is the page whose connection brought the message, whatever the message says. */
export interface Ipc {
  /** A rejection reaches the page as an error with the same message. */
  handle(channel: string, handler: (sender: Page, ...args: unknown[]) => unknown): void
  /** The page stands still until the answer is there: keep the handler short. */
  handleSync(channel: string, handler: (sender: Page, ...args: unknown[]) => unknown): void
  on(channel: string, listener: (sender: Page, ...args: unknown[]) => void): () => void
  /** Takes away the handler of a channel. */
  remove(channel: string): void
  /** Prepares an answer that a handler will give soon. It must not change any more. */
  writeAhead(answer: object): void
}

/** What holds for all pages together. */
export interface Session {
  /**
   * Says whether pages of an origin may use something. The verdicts are asked for when a page of that origin opens,
   * not when it first needs them. Without a handler everything is denied.
   */
  onPermissionCheck(handler: (permission: PagePermission, origin: string) => boolean): void
  /**
   * Answers requests to `servedOrigin(name)`, which no other machine can reach. Programs on this machine can: what is
   * not public needs an unguessable address.
   */
  serve(name: string, handler: (request: Request) => Response | Promise<Response>): () => void
}

export type PagePermission =
  | 'microphone'
  | 'camera'
  | 'speaker-selection'
  | 'notifications'
  | 'clipboard-read'
  | 'clipboard-write'
  | 'geolocation'
  | 'local-fonts'

export interface NotificationOptions {
  title: string
  subtitle?: string
  body?: string
  silent?: boolean
  /** Leads where the click does. Windows opens it, and tells nobody of the click. */
  link?: string | undefined
  /** The texts of buttons. A desktop without them shows none. */
  actions?: readonly string[]
  /** What the click does: desktops that hear none, such as Xfce, show a button for it. */
  clickLabel?: string
  onClick?: () => void
  /** Hears the button by its place in `actions`. */
  onAction?: (index: number) => void
  onClose?: () => void
}

export interface ShownNotification {
  close(): void
}

/** An item of the menu that a tray's icon opens. */
export interface MenuItem {
  label?: string
  type?: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio'
  enabled?: boolean
  checked?: boolean
  icon?: Picture
  submenu?: MenuItem[]
  click?: (window: ShellWindow | null) => void
}

export interface Tray {
  setImage(images: readonly Picture[]): void
  setToolTip(text: string): void
  setMenu(items: readonly MenuItem[]): void
  onClick(listener: () => void): () => void
  /** False while no panel of the desktop shows the icon, unless that is for a locked screen alone. */
  isShown: () => boolean
  onShownChanged: (listener: (isShown: boolean) => void) => () => void
}

export interface Hotkeys {
  /** Accelerators are written as in the hotkey catalogue. False when the key is taken, or there is none. */
  register(accelerator: string, run: () => void): Promise<boolean>
  unregister(accelerator: string): Promise<void>
}

/** How the desktop starts this program; an address to open comes behind the arguments. */
export interface ProgramStart {
  path: string
  args: readonly string[]
  /** The file of its icon. */
  icon: string
}

/** Local pages have this origin and no other page ever does: it is what makes a page trusted. */
export const localOrigin = 'http://orvane.localhost'

export { servedOrigin } from '#contract/desktop-channels/host-bridge.ts'
