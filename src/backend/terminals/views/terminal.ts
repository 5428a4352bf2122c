import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'

/** A terminal as views see it, wherever its program runs. */
export interface ViewedTerminal {
  readonly id: string
  /** Names this run of the terminal's process. */
  readonly incarnation: string
  /** The agent session that owns the terminal. */
  readonly agentSessionId?: string
  cols: number
  rows: number
  readonly exited: boolean
  /** Whether input and resizes arrive exactly once; undefined until the terminal's host has said so. */
  readonly supportsOrderedActions: boolean | undefined
  /** Whether the terminal's host can draw its screen, so that none has to be followed here. */
  readonly screenServed?: boolean
  /**
   * Applies a view's action and answers at once. After a `pending` receipt the final one goes to `settle`; it is
   * `unknown` with `proof-lost` when the outcome can't be found out any more.
   */
  applyOrderedAction(
    request: TerminalActionRequest,
    settle?: (receipt: TerminalActionReceipt) => void,
  ): TerminalActionReceipt
  /** The present receipt of an action that was answered with `pending`. Local terminals don't have this method. */
  reconcileOrderedAction?(request: TerminalActionRequest): TerminalActionReceipt
}

/** A screen as the terminal's host drew it. */
export interface HostScreen {
  /** The number of the last output that the screen shows. */
  throughSeq: number
  cols: number
  rows: number
  alternate: boolean
  /** Escape text that draws the screen with cursor and attributes on a cleared terminal. */
  rendered: string
  /** Output after the screen that can't be drawn yet, such as the beginning of an escape sequence. */
  continuation: string
}

/** The last screen and text of an exited terminal, from its host. */
export interface HostExitScreen {
  screen?: HostScreen
  text?: { text: string; truncated?: boolean }
}

/** The caller, and the connection that it uses. */
export interface ConnectionContext {
  /** The page connection; needed to bind a view. */
  connectionId?: string
  principal: string
  /** Whether its views end with the connection. Others can be resumed for a while. */
  lifecycleBound?: boolean
}
