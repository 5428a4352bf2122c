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
  /** `remote`: the window shows another machine's page. */
  bindingKind?: 'local' | 'remote'
  window?: HostWindow
  remote?: HostRemote
  prompt?: HostPrompts
  protocol?: HostProtocol
  profiles?: HostProfilesBridge
  appCommands?: { offersQuitAndEndSessions?(): Promise<boolean> }
  dialog?: HostDialogs
  clipboard?: HostClipboard
  /** Files that the person chose, dropped or pasted in this page; no other. */
  local?: { readFile?(path: string): Promise<LocalFile> }
  files?: HostFiles
  notifications?: HostNotifications
  themes?: HostThemes
  /** What belongs to this device, whichever machine's back end the window shows. Values are JSON text. */
  preferences?: {
    getAll(): Promise<readonly StoredText[]>
    set(key: string, value: string): Promise<void>
    /** Brings the default back. */
    clear?(key: string): Promise<void>
    /** In whichever window. Only pages of other machines hear it: their own settings are those of the device. */
    onChanged?: Subscribe
  }
  /** What this computer has already shown to newcomers. Values are JSON text. */
  onboarding?: {
    getSettings?(): Promise<readonly StoredText[]>
    setSetting?(key: string, value: string): Promise<void>
  }
  /** Programs of this computer, for the files of the machine that the window shows. */
  shell?: HostLocalShell
  logs?: {
    showLocal?(): Promise<void>
    saveBundle?(remoteLogs?: unknown): Promise<SaveOutcome>
  }
  updater?: HostUpdater
  voiceRuntime?: HostVoiceRuntime
  microphone?: HostMicrophone
  /** Whole, or missing. Never there for the page of another machine. */
  agentBrowser?: HostAgentBrowser
}

/** What a window can do on the person's own desktop. */
export interface ShellCapabilities {
  editor: boolean
  fileManager: boolean
  terminal: boolean
  /** Show a file where it lies. */
  reveal: boolean
}

export interface HostLocalShell {
  capabilities(): Promise<ShellCapabilities>
  /** The editors that reach the machine's files. */
  getInstalledEditors(): Promise<readonly InstalledEditor[]>
  openInEditor(editorId: string, path: string, position?: EditorPosition): Promise<void>
  openInTerminal(path: string): Promise<void>
  reveal(path: string): Promise<void>
}

/** The `orvane:` links of this computer. */
export interface HostProtocol {
  /** Hands a link to the desktop, which picks the window. */
  openLink?(url: string): Promise<unknown>
  /** The same from a window that shows another machine: the link is followed by a window of this one. */
  openOnThisComputer?: (url: string) => Promise<unknown>
  /**
   * Hands a route of a task's page to a window that shows that task already. `link` names the task, or a session of it.
   * Answers whether there was such a window.
   */
  openInWindowShowingTask?(link: string, route: string): Promise<boolean>
  /** Answers the links that came before this page listened. From then on it hears the others. */
  declareDeepLinks?(): Promise<readonly string[]>
  onOpenLink?: Subscribe<[url: string]>
}

export interface StoredText {
  key: string
  value: string
}

export type SaveOutcome = 'saved' | 'canceled'

/** Answers how to stop listening. */
type Subscribe<Args extends unknown[] = []> = (listener: (...args: Args) => void) => () => void

export interface HostWindow {
  getThemeBoot?(): ThemeBoot | undefined
  getSystemDark?(): boolean
  onSystemDarkChanged?: Subscribe<[isDark: boolean]>
  /** The same object until something in it changes. */
  getState?(): WindowState
  onStateChanged?: Subscribe
  onFocused?: Subscribe
  /** A target that came shortly before the first listener is still heard. */
  onShowTarget?: Subscribe<[target: ShownTarget]>
  /** The person wants to close a window with unsaved work. While nobody listens, the desktop asks by itself. */
  onCloseRequest?: Subscribe<[request: { requestId: number }]>
  answerCloseRequest?(requestId: number, close: boolean): void
  onHealthRequest?: Subscribe<[request: HealthRequest]>
  answerHealthRequest?(answer: { nonce: string; healthy: boolean }): void
  /** Like the person's own close: whoever holds the window is asked. */
  close?(): void
  /** The page's commands of the application's menu that can run now. */
  reportAvailableCommands?(commands: readonly string[]): void
  /** What the page shows now. The window is named after it. */
  reportContext?(context: WindowContext | null): void
  /** Main windows say what waits on the machine that they show, for the tray and the badge. It is forgotten with the window. */
  reportNeedsYou?(report: NeedsYouReport): void
  /** Only of another machine: the main process knows the sessions of its own. */
  reportSessionBuckets?(buckets: SessionBuckets): void
  /** While on, the window closes only when the person agrees to lose what it holds. */
  setUnsavedWork?(hasUnsavedWork: boolean): void
  /** What the main process knows of the place where the person has just opened a menu. */
  takeMenuContext?(): Promise<unknown>
  /** Answers the menus, which the page draws at that point. */
  popupAppMenu?(point: { x: number; y: number }): Promise<readonly AppMenuItem[]>
  /** The choice in the menu that was last shown; null when it closed without one. */
  chooseAppMenuItem?(id: string | null): Promise<void>
  onSwipe?: Subscribe<[direction: 'back' | 'forward']>
  /** Shows a task or a file in a new window. */
  openLocalWindow?(target: TaskWindowTarget | FileWindowTarget): Promise<unknown>
  /** The main windows of this profile. */
  listWindows?: () => Promise<readonly ListedWindow[]>
  /** There is another one, or something else waits in one. */
  onWindowsChanged?: Subscribe
  /** Brings one of them to the front. */
  focusWindow?(id: number): Promise<void>
  peekPendingReconnect?(): PendingReconnect | undefined
  onPendingReconnectChanged?: Subscribe<[pending: PendingReconnect | undefined]>
}

export interface ListedWindow {
  id: number
  /** Its title. */
  label: string
  /** The one that asks. */
  isCurrent: boolean
  /** The saved connection to the machine that it shows; null for this computer. */
  machine: string | null
  /** How many tasks wait for the person there. */
  waiting: number
}

export interface WindowState {
  zoom: number
  fullScreen: boolean
  maximized: boolean
}

/** A task or a session to be shown, and what waits there. */
export interface ShownTarget {
  taskId?: string
  sessionId?: string
  requestId?: string
  approvalId?: string
  terminalId?: string
  /** The task's composer of a new session, as the task page's address names it. */
  draft?: string
}

/** Asks whether the page reaches its back end; it has `budgetMs` to find out. */
export interface HealthRequest {
  nonce: string
  budgetMs: number
}

/** The theme of the first frame, as the settings have it. `themeBlobs` is JSON text of a map from theme id to blob. */
export interface ThemeBoot {
  themeMode?: string
  themeDark?: string
  themeLight?: string
  themeBlobs?: string
}

/** The window waits for the connection to another machine, and then shows that route of it. */
export interface PendingReconnect {
  configId: string
  postConnectRoute: string
  /** None when the connection was lost. */
  cause?: ReconnectCause
  detail?: string
  /** What the person calls the connection. */
  name?: string
}

export const reconnectCauses = ['update', 'restart', 'stopped', 'new-window', 'page-load', 'launch'] as const
export type ReconnectCause = (typeof reconnectCauses)[number]

export interface HostDialogs {
  /** Each answers the chosen path, or nothing when the person changed their mind. Missing without desktop dialogs. */
  showOpenDirectory?(defaultPath?: string): Promise<string | undefined>
  showOpenFile?(defaultPath?: string): Promise<string | undefined>
  /** Where a dropped or chosen file lies; nothing for a file that the page made itself. */
  pathForFile?(file: File): Promise<string | undefined>
}

export interface LocalFile {
  bytes: Uint8Array
  name: string
  mimeType: string
}

/** Saves where the person says; nothing is left behind of a save that does not end well. */
export interface HostFiles {
  saveFile?(name: string, bytes: Uint8Array): Promise<SaveOutcome>
  /** For what is too large to be held at once. Answers the save's id, or nothing when the person changed their mind. */
  beginSave?(name: string): Promise<string | undefined>
  /** `offset` counts the bytes before this chunk. */
  writeSaveChunk?(saveId: string, offset: number, bytes: Uint8Array): Promise<void>
  /** With `complete` false the save is given up. */
  endSave?(saveId: string, complete: boolean, totalBytes: number): Promise<SaveOutcome>
}

/** Notifications of the desktop. Missing where it shows none. */
export interface HostNotifications {
  /** Not shown while the person looks at a main window, unless `force` is on. */
  show?(notification: HostNotification): Promise<{ shown: boolean }>
  /** Takes the one away that was shown last under that key. */
  withdraw?(groupKey: string): Promise<void>
  /** A click that has a `target` shows it by itself, and is not heard here. */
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

/** The themes folder of this computer. Pages use it only when it is whole. */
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

/** What the operating system lets pages hear. Missing where it keeps the microphone from no program. */
export interface HostMicrophone {
  /** `not-determined`, `denied`, `restricted` or `granted`. Missing where only the browser can tell. */
  getStatus?: () => Promise<unknown>
  /** Shows the system's settings for the microphone. */
  openSettings?: () => Promise<unknown>
}

/** Speech models that run on this computer. */
export interface HostVoiceRuntime {
  /** Tells a worker of this address to take its model from the application. */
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
  /** While on, the page hears every key press of its window, and none does anything. Ends when the window loses the focus. */
  setCapturing?(on: boolean): void
  /** Hears commands that the page is asked to run. */
  onExecute?: Subscribe<[command: string, via: string]>
  /** Hears commands that the main process ran itself. */
  onRan?: Subscribe<[command: string, via: string]>
  onCaptured?: Subscribe<[key: unknown]>
}

/** Tell development builds and automated runs from the application that a person has installed. */
export interface InstanceFlags {
  /** Only in a development instance. `commit` is a full hash. */
  devInstance?: { label: string; branch?: string; worktree?: string; commit?: string }
  /** The application runs from a checkout of its sources. */
  fromCheckout?: boolean
  /** An automated run. */
  e2e?: boolean
  system?: HostSystem
}

/** The computer that draws the window, and what it does that with. */
export interface HostSystem {
  /** As Node.js names it. */
  platform: string
  osVersion: string
  arch: string
  node: string
  browser: string
  v8: string
}

/** What a window's documents find in their bridge before their own code runs. */
export const windowPresets = {
  /** Which of the desktop's own channels are answered. */
  channels: 'channels',
  bindingKind: 'bindingKind',
  instanceFlags: 'instanceFlags',
  themeBoot: 'themeBoot',
  zoom: 'zoom',
  pendingReconnect: 'pendingReconnect',
  /** The saved connection whose page it is. */
  connection: 'connection',
} as const

/** A start argument of a window; `1` or `0` follows. */
export const systemDarkArgument = '--orvane-system-dark='

/** Files that a page shows but must not trust get an origin, and a browser process, of their own. */
export const servedOrigin = (name: string) => `http://${name}-orvane.localhost`

/** Names the origin on which a desktop window finds what agents made. */
export const artifactPreviewHost = 'preview'

/**
 * So long may a page take to load before it is too late to show what the person chose: they are busy with something else
 * by then. A slow machine needs half a minute for a new window.
 */
export const targetHoldMs = 60_000

/** What the main process and pages tell each other. */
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
