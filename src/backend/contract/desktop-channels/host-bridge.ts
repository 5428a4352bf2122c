import type { NeedsYouReport } from '#common/attention/needs-you.ts'
import type { SessionBuckets } from '#common/attention/session-buckets.ts'
import type { EditorPosition, InstalledEditor, SystemNotification } from '../requests/host.ts'
import type { HostAgentBrowser } from './agent-browser.ts'
import type { AppMenuItem } from './app-menu.ts'
import type { HostClipboard } from './clipboard.ts'
import type { HostPrompts, HostRemote, TaskWindowTarget, FileWindowTarget } from './page-prompts.ts'
import type { WindowContext } from './window-context.ts'
import type { HostUpdater } from './updates.ts'
import type { HostProfilesBridge } from './profiles.ts'

/**
 * What a desktop window offers its page beside the back end, as the global `__native`. Each part may be missing: a
 * machine lacks what it needs, or the page is newer than the application that shows it.
 */
export interface HostBridge extends InstanceFlags {
  /** `remote` when the window shows another machine's page. */
  bindingKind?: 'local' | 'remote'
  window?: HostWindow
  remote?: HostRemote
  prompt?: HostPrompts
  protocol?: HostProtocol
  profiles?: HostProfilesBridge
  appCommands?: {
    /** @uncalled */
    offersQuitAndEndSessions?(): Promise<boolean>
  }
  dialog?: HostDialogs
  clipboard?: HostClipboard
  /** Reads files that the person chose, dropped or pasted in this page, and no others. */
  local?: { readFile?(path: string): Promise<LocalFile> }
  files?: HostFiles
  notifications?: HostNotifications
  themes?: HostThemes
  /**
   * The preferences that belong to this device, whichever machine's back end the window shows. Values are JSON text.
   */
  preferences?: {
    getAll(): Promise<readonly StoredText[]>
    set(key: string, value: string): Promise<void>
    /** Brings the default back. */
    clear?(key: string): Promise<void>
    /**
     * Called when a preference was changed in any window. Only pages of other machines are told: the settings of this
     * machine's own pages are those of the device.
     */
    onChanged?: Subscribe
  }
  /** What this computer has already shown to newcomers. Values are JSON text. */
  onboarding?: {
    getSettings?(): Promise<readonly StoredText[]>
    setSetting?(key: string, value: string): Promise<void>
  }
  /** Opens the files of the machine that the window shows in programs of this computer. */
  shell?: HostLocalShell
  logs?: {
    showLocal?(): Promise<void>
    saveBundle?(remoteLogs?: unknown): Promise<SaveOutcome>
  }
  updater?: HostUpdater
  voiceRuntime?: HostVoiceRuntime
  microphone?: HostMicrophone
  /** Either all of it is there, or the member is missing. The page of another machine never has it. */
  agentBrowser?: HostAgentBrowser
}

/** What a window can do on the person's own desktop. */
export interface ShellCapabilities {
  editor: boolean
  fileManager: boolean
  terminal: boolean
  /** Whether it can show a file in its folder. */
  reveal: boolean
}

export interface HostLocalShell {
  capabilities(): Promise<ShellCapabilities>
  /** The editors that can open the machine's files. */
  getInstalledEditors(): Promise<readonly InstalledEditor[]>
  openInEditor(editorId: string, path: string, position?: EditorPosition): Promise<void>
  openInTerminal(path: string): Promise<void>
  reveal(path: string): Promise<void>
}

/** The `orvane:` links of this computer. */
export interface HostProtocol {
  /** Hands a link to the desktop, which picks the window. */
  openLink?(url: string): Promise<unknown>
  /** Hands over a link from a window that shows another machine, to be followed in a window of this computer. */
  openOnThisComputer?: (url: string) => Promise<unknown>
  /**
   * Hands a route of a task's page to a window that already shows that task. `link` names the task, or a session of it.
   * Answers whether there was such a window.
   */
  openInWindowShowingTask?(link: string, route: string): Promise<boolean>
  /** Answers the links that came before this page listened. From then on, the page hears of new ones. */
  declareDeepLinks?(): Promise<readonly string[]>
  onOpenLink?: Subscribe<[url: string]>
}

export interface StoredText {
  key: string
  value: string
}

export type SaveOutcome = 'saved' | 'canceled'

/** Adds a listener, and answers a function that removes it. */
type Subscribe<Args extends unknown[] = []> = (listener: (...args: Args) => void) => () => void

export interface HostWindow {
  getThemeBoot?(): ThemeBoot | undefined
  getSystemDark?(): boolean
  onSystemDarkChanged?: Subscribe<[isDark: boolean]>
  /** Answers the same object until something in it changes. */
  getState?(): WindowState
  onStateChanged?: Subscribe
  onFocused?: Subscribe
  /**
   * Called when the window shall show something. A target that came shortly before the first listener is still
   * delivered.
   */
  onShowTarget?: Subscribe<[target: ShownTarget]>
  /**
   * Called when the person wants to close a window with unsaved work. While nobody listens, the desktop asks by itself.
   */
  onCloseRequest?: Subscribe<[request: { requestId: number }]>
  answerCloseRequest?(requestId: number, close: boolean): void
  onHealthRequest?: Subscribe<[request: HealthRequest]>
  answerHealthRequest?(answer: { nonce: string; healthy: boolean }): void
  /** Closes the window as the person would: whoever holds the window is asked. */
  close?(): void
  /** Reports which of the page's commands in the application's menu can run now. */
  reportAvailableCommands?(commands: readonly string[]): void
  /** Reports what the page shows now. The window is named after it. */
  reportContext?(context: WindowContext | null): void
  /**
   * Main windows report what waits on the machine that they show, for the tray and the badge. The report is forgotten
   * with the window.
   */
  reportNeedsYou?(report: NeedsYouReport): void
  /** Reports the sessions of another machine. The main process knows those of its own. */
  reportSessionBuckets?(buckets: SessionBuckets): void
  /** While this is on, the window closes only when the person agrees to lose what it holds. */
  setUnsavedWork?(hasUnsavedWork: boolean): void
  /** Answers what the main process knows about the place where the person has just opened a menu. @uncalled */
  takeMenuContext?(): Promise<unknown>
  /** Answers the application's menus, which the page draws at that point. */
  popupAppMenu?(point: { x: number; y: number }): Promise<readonly AppMenuItem[]>
  /** Reports the choice in the menu that was last shown; null when it was closed without one. */
  chooseAppMenuItem?(id: string | null): Promise<void>
  onSwipe?: Subscribe<[direction: 'back' | 'forward']>
  /** Shows a task or a file in a new window. */
  openLocalWindow?(target: TaskWindowTarget | FileWindowTarget): Promise<unknown>
  /** Lists the main windows of this profile. */
  listWindows?: () => Promise<readonly ListedWindow[]>
  /** Called when a main window was opened or closed, or when what waits in one has changed. */
  onWindowsChanged?: Subscribe
  /** Brings a window to the front. */
  focusWindow?(id: number): Promise<void>
  peekPendingReconnect?(): PendingReconnect | undefined
  onPendingReconnectChanged?: Subscribe<[pending: PendingReconnect | undefined]>
}

export interface ListedWindow {
  id: number
  /** The window's title. */
  label: string
  /** Whether this is the window that asks. */
  isCurrent: boolean
  /** The saved connection to the machine that the window shows; null for this computer. */
  machine: string | null
  /** How many tasks wait for the person there. */
  waiting: number
}

export interface WindowState {
  zoom: number
  fullScreen: boolean
  maximized: boolean
}

/** A task or a session that a window shall show, and what waits there. */
export interface ShownTarget {
  taskId?: string
  sessionId?: string
  requestId?: string
  approvalId?: string
  terminalId?: string
  /** The draft of a new session that the task's page shall open, as the page's address names it. */
  draft?: string
}

/** Asks whether the page reaches its back end. The page has `budgetMs` to find out. */
export interface HealthRequest {
  nonce: string
  budgetMs: number
}

/**
 * The theme of the first frame, as the settings have it. `themeBlobs` is the JSON text of a map from theme id to blob.
 */
export interface ThemeBoot {
  themeMode?: string
  themeDark?: string
  themeLight?: string
  themeBlobs?: string
}

/** Says that the window waits for the connection to another machine, and then shows that route of it. */
export interface PendingReconnect {
  configId: string
  postConnectRoute: string
  /** Why the window connects again; absent when the connection was lost. */
  cause?: ReconnectCause
  detail?: string
  /** The person's name for the connection. */
  name?: string
}

export const reconnectCauses = ['update', 'restart', 'stopped', 'new-window', 'page-load', 'launch'] as const
export type ReconnectCause = (typeof reconnectCauses)[number]

export interface HostDialogs {
  /**
   * Both answer the chosen path, or nothing when the person cancelled. They are missing where there are no desktop
   * dialogs.
   */
  showOpenDirectory?(defaultPath?: string): Promise<string | undefined>
  showOpenFile?(defaultPath?: string): Promise<string | undefined>
  /** Answers where a dropped or chosen file is stored, or nothing for a file that the page made itself. */
  pathForFile?(file: File): Promise<string | undefined>
}

export interface LocalFile {
  bytes: Uint8Array
  name: string
  mimeType: string
}

/** Saves files where the person says. A save that does not succeed leaves nothing behind. */
export interface HostFiles {
  saveFile?(name: string, bytes: Uint8Array): Promise<SaveOutcome>
  /**
   * Begins a save of something too large to be held at once. Answers the save's id, or nothing when the person
   * cancelled.
   */
  beginSave?(name: string): Promise<string | undefined>
  /** `offset` counts the bytes before this chunk. */
  writeSaveChunk?(saveId: string, offset: number, bytes: Uint8Array): Promise<void>
  /** Ends the save. With `complete` false, it is given up. */
  endSave?(saveId: string, complete: boolean, totalBytes: number): Promise<SaveOutcome>
}

/** Notifications of the desktop. The member is missing where the desktop shows none. */
export interface HostNotifications {
  /** Shows a notification. It is left out while the person looks at a main window, unless `force` is on. */
  show?(notification: HostNotification): Promise<{ shown: boolean }>
  /** Removes the notification that was last shown under that key. */
  withdraw?(groupKey: string): Promise<void>
  /**
   * Called when the person used a notification. A click on one that has a `target` shows the target by itself, and is
   * not reported here.
   */
  onActioned?: Subscribe<[actioned: NotificationActioned]>
}

export interface HostNotification extends SystemNotification {
  /** The texts of up to four buttons. Not every desktop shows them. */
  actions?: readonly string[]
  target?: ShownTarget
}

/** What the person did with a notification of this page; without `action` they clicked on it. */
export interface NotificationActioned {
  id: string
  action?: number
}

/** The themes folder of this computer. Pages use it only when every member is there. */
export interface HostThemes {
  list?(): Promise<unknown>
  rescan?(): Promise<unknown>
  openFolder?(): Promise<void>
  trash?(file: string): Promise<void>
  capabilities?(): Promise<unknown>
  gallery?(query?: unknown): Promise<unknown>
  installGallery?(file: string, options?: unknown): Promise<unknown>
  installFromHost?(text: string, file: string, options?: unknown): Promise<unknown>
  read?(file: string): Promise<string>
  hostOwned?(): Promise<unknown>
  adoptForHost?(theme: unknown): Promise<unknown>
  onChanged?: Subscribe
}

/**
 * Access to the microphone, as the operating system grants it. The member is missing where the system keeps the
 * microphone from no program.
 */
export interface HostMicrophone {
  /** Answers `not-determined`, `denied`, `restricted` or `granted`. Missing where only the browser can tell. */
  getStatus?: () => Promise<unknown>
  /** Shows the system's settings for the microphone. */
  openSettings?: () => Promise<unknown>
}

/** Speech models that run on this computer. */
export interface HostVoiceRuntime {
  /** Answers an address for the worker that tells it to take its model from the application. */
  resolveHostCachedWorkerUrl?(url: string): string
  ensureVad?(): Promise<unknown>
  getActiveModel?(): Promise<unknown>
  setActiveModel?(model: unknown): Promise<unknown>
  clearActiveModel?(): Promise<unknown>
  deleteModel?(descriptor: unknown): Promise<unknown>
  getGpuProfile?(): Promise<unknown>
  setGpuProfile?(profile: unknown): Promise<unknown>
  onActiveModelChanged?: Subscribe
  onGpuProfileChanged?: Subscribe
}

/** The application's shortcuts and menu, as the global `__hotkeys`. `via` says what the person used. */
export interface HostHotkeys {
  /**
   * While this is on, the page hears every key press of its window, and no shortcut runs. It ends when the window loses
   * the focus.
   */
  setCapturing?(on: boolean): void
  /** Called when the page shall run a command. */
  onExecute?: Subscribe<[command: string, via: string]>
  /** Called when the main process has run a command itself. */
  onRan?: Subscribe<[command: string, via: string]>
  onCaptured?: Subscribe<[key: unknown]>
}

/** Tells development builds and automated runs from the application that a person has installed. */
export interface InstanceFlags {
  /** Present only in a development instance. `commit` is a full hash. */
  devInstance?: { label: string; branch?: string; worktree?: string; commit?: string }
  /** Whether the application runs from a checkout of its sources. */
  fromCheckout?: boolean
  /** Whether this is an automated run. */
  e2e?: boolean
  system?: HostSystem
}

/** The computer that draws the window, and how it draws it. */
export interface HostSystem {
  /** The platform's name in Node.js. */
  platform: string
  osVersion: string
  arch: string
  node: string
  browser: string
  v8: string
}

/** The names of the facts that a window's documents find in their bridge before their own code runs. */
export const windowPresets = {
  /** Which of the desktop's own channels are answered. */
  channels: 'channels',
  bindingKind: 'bindingKind',
  instanceFlags: 'instanceFlags',
  themeBoot: 'themeBoot',
  zoom: 'zoom',
  pendingReconnect: 'pendingReconnect',
  /** The saved connection to which the page belongs. */
  connection: 'connection',
} as const

/** A start argument of a window, which is followed by `1` or `0`. */
export const systemDarkArgument = '--orvane-system-dark='

/** The origin for files that a page shows but must not trust, so that they get a browser process of their own. */
export const servedOrigin = (name: string) => `http://${name}-orvane.localhost`

/** Names the origin from which a desktop window loads what agents made. */
export const artifactPreviewHost = 'preview'

/**
 * How long a page may take to load before it is too late to show what the person chose, since they are busy with
 * something else by then. A slow machine needs half a minute for a new window.
 */
export const targetHoldMs = 60_000

/** The names of the events between the main process and its pages. */
export const windowEvents = {
  focused: 'window:focused',
  swipe: 'window:swipe',
  fullScreen: 'window:fullscreen',
  maximized: 'window:maximized',
  systemDark: 'window:system-dark',
  zoom: 'zoom:authoritative',
  showTarget: 'window:show-target',
  openLink: 'protocol:link',
  launcherNavigate: 'launcher:navigate',
  closeRequest: 'window:close-request',
  closeAnswer: 'window:close-answer',
  healthRequest: 'window:health-request',
  healthAnswer: 'window:health-answer',
  connectProgress: 'remote:connect-progress',
  connectionState: 'remote:state',
  connection: 'remote:connection',
  savedConnectionsChanged: 'remote:saved-changed',
  preferencesChanged: 'preferences:changed',
  portForwardsChanged: 'remote:port-forwards-changed',
  sshPrompt: 'remote:ssh-prompt',
  sshPromptDismiss: 'remote:ssh-prompt-dismiss',
  accountChoice: 'remote:account-choice',
  accountChoiceDismiss: 'remote:account-choice-dismiss',
  promptRequest: 'prompt:request',
  promptAck: 'prompt:ack',
  promptAnswer: 'prompt:answer',
  promptDismiss: 'prompt:dismiss',
  menuContext: 'window:menu-context',
  unsavedWork: 'window:unsaved-work',
  needsYou: 'window:needs-you',
  windowsChanged: 'window:windows-changed',
  sessionBuckets: 'window:session-buckets',
  notificationActioned: 'notifications:actioned',
  pendingReconnect: 'window:pending-reconnect',
  hotkeyExecute: 'hotkey:execute',
  hotkeyRan: 'hotkey:ran',
  hotkeyCaptured: 'hotkey:captured',
  hotkeyCapturing: 'hotkey:capturing',
  availableCommands: 'window:available-commands',
  context: 'window:context',
  themesChanged: 'themes:changed',
  profilesChanged: 'profiles:changed',
  updateStatusChanged: 'updater:status-changed',
  updateAvailable: 'updater:update-available',
  updateDownloaded: 'updater:update-downloaded',
  updateNotAvailable: 'updater:update-not-available',
  updateProgress: 'updater:download-progress',
  updaterError: 'updater:error',
  voiceModelChanged: 'voice-runtime:model-changed',
  agentPageChanged: 'agent-browser:page-changed',
  agentPageClosed: 'agent-browser:page-closed',
  agentPageOpened: 'agent-browser:page-opened',
  agentPageFrame: 'agent-browser:frame',
  voiceGpuProfileChanged: 'voice-runtime:gpu-profile-changed',
} as const

/** Names the origin on which the application offers the speech models that it keeps for all windows. */
export const voiceModelsHost = 'voice-models'
