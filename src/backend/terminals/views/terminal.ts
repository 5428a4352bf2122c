import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'

/** What views need of a terminal, wherever its program runs. */
export interface ViewedTerminal {
  readonly id: string
  /** Names this run of the terminal's process. */
  readonly incarnation: string
  /** The agent session that owns it. */
  readonly agentSessionId?: string
  cols: number
  rows: number
  readonly exited: boolean
  /** Undefined until its host has said. */
  readonly supportsOrderedActions: boolean | undefined
  /** Its host draws the terminal's screen on request, so that none has to be kept here. */
  readonly screenServed?: boolean
  /**
   * Answers at once. After a `pending` receipt the final one goes to `settle`; `unknown` with `proof-lost` when it can't
   * be told any more.
   */
  applyOrderedAction(
    request: TerminalActionRequest,
    settle?: (receipt: TerminalActionReceipt) => void,
  ): TerminalActionReceipt
  /** The receipt of an action that was answered with `pending`, as known now. Local terminals have none. */
  reconcileOrderedAction?(request: TerminalActionRequest): TerminalActionReceipt
}

/** A screen as the terminal's host drew it. */
export interface HostScreen {
  /** The last output of the host that it shows. */
  throughSeq: number
  cols: number
  rows: number
  alternate: boolean
  /** Escape text that draws it on a cleared terminal, cursor and attributes included. */
  rendered: string
  /** Output after the drawn screen, such as the first half of an escape sequence. */
  continuation: string
}

/** What the host kept of a terminal that has exited. */
export interface HostExitScreen {
  screen?: HostScreen
  text?: { text: string; truncated?: boolean }
}

/** Who asks, and over which connection. */
export interface ConnectionContext {
  /** The page connection; needed to bind a view. */
  connectionId?: string
  principal: string
  /** Its views end with the connection; others can be resumed for a while. */
  lifecycleBound?: boolean
}
