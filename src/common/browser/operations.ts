/** What agents ask of the tabs of the browser pane, and what they get. */

export const browserLimits = {
  viewportMinPx: 200,
  viewportMaxPx: 4096,
  viewportScaleMax: 4,
  evaluateResultMaxChars: 20_000,
  treeMaxChars: 40_000,
  consoleErrorsMax: 20,
  textMaxChars: 20_000,
  selectorMaxChars: 2_000,
  urlMaxChars: 8_192,
  expressionMaxChars: 20_000,
  browserClickCountMax: 3,
  /** How many windows a page may open within the burst window. */
  windowBurst: 5,
  windowBurstMs: 10_000,
  openPopupsMax: 3,
  attachMs: 20_000,
  screenshotMs: 5_000,
  loadMs: 10_000,
  defaultTimeoutMs: 5_000,
  maxTimeoutMs: 30_000,
} as const

export const mouseButtons = ['left', 'right', 'middle'] as const
export const historyActions = ['back', 'forward', 'reload'] as const

/** A `ref` names an element of the latest snapshot. */
export type PageAction =
  | { type: 'click'; ref: string; button?: (typeof mouseButtons)[number]; clickCount?: number }
  | { type: 'type'; text: string; ref?: string; clear?: boolean; submit?: boolean }
  | { type: 'press'; key: string; ref?: string }
  | { type: 'hover'; ref: string }
  | { type: 'select'; ref: string; values: string[] }
  | { type: 'scroll'; ref?: string; deltaX?: number; deltaY?: number }

/** What a tab is waited for. All that is given must hold. */
export interface WaitCondition {
  text?: string
  ref?: string
  selector?: string
  /** A part of the address. */
  url?: string
}

export interface Viewport {
  width: number
  height: number
  /** 0 for the screen's own. */
  deviceScaleFactor: number
  mobile: boolean
}

export type ViewportChange = { type: 'read' } | { type: 'reset' } | { type: 'set'; viewport: Viewport }

/** What the driver does on a page. */
export type PageOperation =
  | { kind: 'navigate'; url: string | null; action: (typeof historyActions)[number] | null }
  | { kind: 'snapshot'; screenshot: boolean }
  | { kind: 'act'; action: PageAction; timeoutMs: number }
  /** With `origin`, the expression runs only in a page of that origin, or of that address where the page has none. */
  | { kind: 'evaluate'; expression: string; timeoutMs: number; origin?: string }
  | { kind: 'wait-for'; condition: WaitCondition; timeoutMs: number }
  | { kind: 'viewport'; change: ViewportChange }

/** A window opens, lists and closes tabs itself. */
export type BrowserOperation =
  | PageOperation
  | { kind: 'open'; url: string | null; newTab: boolean; show: boolean }
  | { kind: 'list' }
  | { kind: 'close' }

export interface BrowserTab {
  tabId: string
  url: string
  title?: string
  loading?: boolean
  /** The one on which its session's tools act by default. The window knows that, the driver doesn't. */
  current?: boolean
}

export interface Screenshot {
  mimeType: 'image/png'
  /** The picture, in base64. */
  data: string
  width: number
  height: number
}

export interface PageSnapshot {
  tree: string
  truncated: boolean
  /** Since the snapshot before. */
  consoleErrors: string[]
  screenshot?: Screenshot
}

export type BrowserResult =
  | { kind: 'tab'; tab: BrowserTab }
  | { kind: 'tabs'; tabs: BrowserTab[] }
  | { kind: 'snapshot'; tab: BrowserTab; snapshot: PageSnapshot }
  | { kind: 'value'; tab: BrowserTab; value: unknown }
  | { kind: 'viewport'; tab: BrowserTab; viewport: Omit<Viewport, 'mobile'> & { emulated: Viewport | null } }
  | { kind: 'closed'; tabId: string }

export interface BrowserError {
  code: 'timeout' | 'not-attached' | 'failed' | 'stale-ref' | 'invalid' | 'blocked-url' | 'no-tab' | 'no-window'
  /** Says what to do next. */
  message: string
}

export type PageOperationResult = { ok: true; result: BrowserResult } | { ok: false; error: BrowserError }

export interface BrowserCall {
  sessionId: string
  /** The task whose agents share the sign-ins of their pages. */
  taskId: string | null
  /** Null for the session's current tab. */
  tabId: string | null
  operation: BrowserOperation
}

/** A window says that it hosts tabs. One that goes away reports no focus and no tabs. */
export interface BrowserHostReport {
  /** When the window last gained the focus, in milliseconds. */
  focusedAt: number | null
  tabs: { tabId: string; sessionId: string }[]
}

/** The library's own time-out runs out first, since its failure tells more. */
const graceMs = 3_000

/** How long the driver lets an operation run, once it is attached. */
export function operationTimeLimitMs(operation: PageOperation): number {
  const { loadMs, screenshotMs, defaultTimeoutMs, maxTimeoutMs } = browserLimits
  switch (operation.kind) {
    case 'navigate':
      return maxTimeoutMs
    case 'snapshot':
      return loadMs + defaultTimeoutMs + (operation.screenshot ? 2 * screenshotMs : 0)
    case 'evaluate':
      return operation.timeoutMs
    case 'viewport':
      return defaultTimeoutMs
    default:
      return operation.timeoutMs + graceMs
  }
}
