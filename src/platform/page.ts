import type { PreventableEvent, ShellWindow } from './window.ts'

export interface PageEvents {
  /** The page, not the main process, wants to go elsewhere. */
  willNavigate: [event: PreventableEvent, url: string]
  willRedirect: [event: PreventableEvent, url: string]
  startNavigation: [url: string, sameDocument: boolean]
  /** Another document, or another place in this one, is what the page shows now. */
  committed: [url: string, sameDocument: boolean]
  /** The page wanted to load itself anew, which `holdClose` has kept it from. */
  reloadHeld: []
  startLoading: []
  domReady: []
  loaded: []
  /** The document has drawn its first text or image. */
  painted: []
  /** The document has asked the network for nothing in the last half second. */
  rested: []
  loadFailed: [failure: { url: string; errorCode: string; isMainFrame: boolean }]
  /** The page's process died. */
  gone: [reason: string]
  destroyed: []
  focus: []
  blur: []
  console: [line: { level: 'debug' | 'info' | 'warning' | 'error'; text: string; line: number; sourceId: string }]
  zoomChanged: [factor: number]
  contextMenu: [at: { x: number; y: number }]
  /** The page learned where this file lies, because the person chose or dropped it there. */
  fileGiven: [path: string]
  /** A key that `catchKeys` asked for; the page itself never sees it. */
  key: [key: KeyPress]
  /** A key that `catchLeftKeys` asked for, and of which the page made nothing. */
  keyLeft: [key: KeyPress]
}

export interface KeyPress {
  key: string
  code: string
  control: boolean
  meta: boolean
  alt: boolean
  shift: boolean
  isAutoRepeat: boolean
}

/**
 * Matches a key press whose modifiers are exactly these and whose `key` (in any case) or `code` is the given one. Of both,
 * `code` counts only where the keyboard gives that key no Latin character.
 */
export type CaughtKey = Partial<Pick<KeyPress, 'key' | 'code' | 'control' | 'meta' | 'alt' | 'shift'>>

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'

export interface Page {
  readonly id: number
  readonly window: ShellWindow
  readonly url: string
  readonly loading: boolean
  readonly destroyed: boolean
  readonly crashed: boolean
  zoom: number
  /** Shows a local page. Resolves when it has loaded. */
  loadFile(path: string, place?: { search?: string; hash?: string }): Promise<void>
  /** Resolves when the page has loaded; rejects when it could not be, or when another load took its place. */
  loadUrl(url: string): Promise<void>
  reload(ignoreCache?: boolean): void
  /** Arguments arrive as a structured clone would copy them. A page without a bridge hears nothing. */
  send(channel: string, ...args: unknown[]): void
  /** Length of what was sent and the page has not taken yet. It grows while the page is busy, or stands still. */
  readonly unreadUnits: number
  /** A value that every document from now on finds in its bridge before its own code runs. */
  preset(name: string, value: unknown): void
  /** Answers a key for `removeCss`. */
  insertCss(text: string): Promise<string>
  removeCss(key: string): Promise<void>
  capture(): Promise<{ empty: boolean; png: Uint8Array }>
  /** Keys that the page must not see, all of them with 'all'. Replaces the earlier choice. */
  catchKeys(keys: readonly CaughtKey[] | 'all'): void
  /** Keys that are the page's as long as it does something with them. Replaces the earlier choice. */
  catchLeftKeys(keys: readonly CaughtKey[]): void
  /** Does to the text at the focus what the key for it would. */
  edit(command: EditCommand): void
  history: {
    entries(): Promise<{ url: string; title: string }[]>
    /** Keeps the present entry alone. */ clear(): Promise<void>
  }
  devtools: {
    send(method: string, params?: Record<string, unknown>): Promise<unknown>
    on(method: string, listener: (params: unknown) => void): () => void
  }
  /** Hears the address when the page wants a new window; it never gets one. */
  onOpenWindow(listener: (url: string) => void): () => void
  on<Name extends keyof PageEvents>(event: Name, listener: (...args: PageEvents[Name]) => void): () => void
}
