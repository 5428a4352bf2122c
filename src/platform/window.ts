import type { Page } from './page.ts'
import type { Picture } from './picture.ts'

export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

export interface Display {
  id: string
  bounds: Rectangle
  /** The display without the bars of the desktop. */
  workArea: Rectangle
  label?: string
  scaleFactor: number
}

export interface WindowOptions {
  /**
   * Size and place. Without a position the desktop chooses one. A function is asked when the window is there, and
   * displays are known.
   */
  bounds?: Partial<Rectangle> | (() => Partial<Rectangle>)
  /** False keeps the window out of sight until `show()`. */
  show?: boolean
  title?: string
  /** The text of a script that finds its `BridgeSide` as `bridge`. It runs in every document before the page's own code. */
  bridgeScript?: string
  /** Texts that the bridge script reads as `startArgs`, in every document. */
  extraArgs?: string[]
  zoomFactor?: number
}

export interface PreventableEvent {
  readonly defaultPrevented: boolean
  preventDefault(): void
}

export type CloseHold = 'close' | 'leave' | null

export interface WindowEvents {
  /** Somebody wants the window closed. See `holdClose` for closes that the person starts. */
  close: [event: PreventableEvent]
  closed: []
  focus: []
  blur: []
  titled: []
  show: []
  resize: []
  move: []
  /** The person has swiped, where the desktop reports it. A browser's windows keep the gesture to themselves. */
  swipe: [direction: 'left' | 'right' | 'up' | 'down']
  maximize: []
  unmaximize: []
  enterFull: []
  leaveFull: []
  /** The page did not answer for a while after a close was prevented. */
  unresponsive: []
  responsive: []
}

export interface ShellWindow {
  readonly id: number
  readonly page: Page
  readonly destroyed: boolean
  readonly focused: boolean
  readonly visible: boolean
  readonly minimized: boolean
  readonly maximized: boolean
  readonly fullScreen: boolean
  /** Resolves when the window is on the screen's books; rejects when it could not be opened. */
  readonly opened: Promise<void>
  /** Where the window is, or was before it filled the screen. */
  normalBounds(): Rectangle
  setBounds(bounds: Partial<Rectangle>): void
  /** The title that was set last; '' for a window that was given none. */
  readonly title: string
  setTitle(title: string): void
  show(): void
  hide(): void
  focus(): void
  restore(): void
  minimize(): void
  maximize(): void
  unmaximize(): void
  setFullScreen(full: boolean): void
  /**
   * While on, a close by the person waits for the `close` listeners, at the price of a browser question that may
   * flash up. While off, such a window closes at once. `close()` asks the listeners in either case.
   * `leave`: the page would lose something, and doesn't load itself anew either; see `reloadHeld`.
   */
  holdClose(hold: CloseHold): void
  close(): void
  /** Closes without asking anyone. */
  destroy(): void
  /** A mark on the window's icon in the taskbar. Answers whether the desktop shows it. */
  setOverlay(image: Picture | null, description: string): boolean
  on<Name extends keyof WindowEvents>(event: Name, listener: (...args: WindowEvents[Name]) => void): () => void
}
