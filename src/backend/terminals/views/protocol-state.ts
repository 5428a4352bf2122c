import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalLinesRequest, TerminalLinesResult } from '#common/terminal/lines.ts'
import type {
  ReplayCursor,
  TerminalAttachRequest,
  TerminalAttachResult,
  TerminalOutputFrame,
  TerminalViewBinding,
  TerminalViewRef,
} from '#common/terminal/views.ts'
import type { ConnectionContext, HostExitScreen, HostScreen, ViewedTerminal } from './terminal.ts'

/**
 * The one record of who looks at which terminal: it binds views to terminals through leases, replays to them what they
 * missed, decides which of them sets the terminal's size, and takes what is typed into them once and in order.
 */
export interface TerminalProtocolState {
  /** Starts over with a terminal: its views go, its output begins anew. */
  registerTerminal(terminal: ViewedTerminal): void
  unregisterTerminal(terminalId: string): void

  // Output
  /** Keeps the output for replays, and answers what to send to the connections that want it. */
  recordOutput(terminalId: string, data: string, source?: OutputSource): TerminalOutputFrame | undefined
  /** Begins a new epoch. `startState` is escape text that puts a fresh terminal into the state that output begins in. */
  resetOutput(terminalId: string, startState?: string, paintedAt?: { cols: number; rows: number }): void
  /** A connection gets a terminal's output while it shows a view of it and isn't held back. */
  wantsOutput(connectionId: string, terminalId: string): boolean
  /** Leaves the output of an exited terminal where it is stored until someone asks for it. */
  deferOutput(terminalId: string, fill: () => void): void
  fillDeferredOutput(terminalId: string): void

  // Views
  openAttachView(terminalId: string, request: TerminalAttachRequest, context: ConnectionContext): AttachHandshake
  renewView(view: TerminalViewRef, context: ConnectionContext): TerminalViewBinding
  closeView(view: TerminalViewRef, context: ConnectionContext): void
  /** From `cursor` on, the view answers what programs ask their terminal. */
  setViewAnswering(view: TerminalViewRef, answering: boolean, context: ConnectionContext, cursor?: ReplayCursor): void
  /** A hidden view gets no output; it attaches again with its cursor when it is shown. */
  setViewHidden(view: TerminalViewRef, hidden: boolean, context: ConnectionContext): void
  setWindowHidden(connectionId: string, hidden: boolean): void
  pauseConnection(connectionId: string, paused: boolean): void
  releaseConnection(connectionId: string): void
  dropTerminalViews(terminalId: string): void

  // Input and size. `settle` gets the final receipt after a `pending` one.
  claimGeometry(
    view: TerminalViewRef,
    size: { cols: number; rows: number; ifVacant?: boolean },
    context: ConnectionContext,
    settle?: (receipt: TerminalActionReceipt) => void,
  ): TerminalActionReceipt
  applyAction(
    request: TerminalActionRequest,
    context: ConnectionContext,
    settle?: (receipt: TerminalActionReceipt) => void,
  ): TerminalActionReceipt
  reconcileAction(request: TerminalActionRequest, context: ConnectionContext): TerminalActionReceipt
  resumeProducer(view: TerminalViewRef, nextSeq: number, context: ConnectionContext): void

  // What the terminal service asks before it reads a host's screen for an attach
  hasReplay(terminalId: string): boolean
  /** The cursor can be continued from the kept output. */
  isCurrent(terminalId: string, cursor: ReplayCursor): boolean
  /** The kept output draws the whole epoch right at the terminal's size. */
  servesWholeEpoch(terminalId: string): boolean
  hasBoundView(terminalId: string, connectionId: string): boolean
  attachResizes(terminalId: string, request: TerminalAttachRequest): boolean

  // Text and the last screen
  readText(
    terminalId: string,
    request: TerminalLinesRequest,
    options?: { startMirror?: boolean },
  ): Promise<TerminalLinesResult | undefined>
  /** Keeps the terminal's text readable without a new start for each read; answers what ends that. */
  holdTextMirror(terminalId: string): () => void
  /** Escape text that draws what an exited terminal showed. */
  exitRepaint(terminalId: string): string | undefined
  freezeScreen(terminalId: string, exitScreen?: HostExitScreen): Promise<void>

  dispose(): void
}

/** Where a piece of output stands in its host's numbering. */
export interface OutputSource {
  throughSeq: number
}

/** An attach in two halves, so that a screen can be read from the terminal's host in between. */
export interface AttachHandshake {
  serve(options?: ServeOptions): TerminalAttachResult
  /** Ends an attach that is not served: control that it took goes back. */
  abandon(): void
}

export interface ServeOptions {
  /** How much a view may get at once that can fetch the rest later. */
  replayTailBytes?: number
  /** The screen as the terminal's host draws it now. */
  screen?: HostScreen
  /**
   * Kept output had to serve a view that begins anew, and may draw it wrong; `truncated` says that the beginning is
   * missing. A program that repaints itself mends it.
   */
  onRingReset?: (truncated: boolean) => void
}
