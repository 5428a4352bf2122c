/*
 * Keeps, for each terminal, the view in control of its size and the claim that is under way. A
 * claim is checked, sent to the terminal as a resize action, and gives control only when its final
 * receipt says `applied`, which may be after `claim` has returned. Until then the claim in flight
 * keeps out other views that ask only for a vacant terminal. Views are looked up in the registry,
 * so a stored id can outlast its view until `dropIfGone` or `forget` removes it.
 */
import type { TerminalActionReceipt, TerminalActionRequest, TerminalReceiptCode } from '#common/terminal/actions.ts'
import { isWithinTerminalBounds } from '#common/terminal/records.ts'
import { actionDigest } from './action-digest.ts'
import type { ViewedTerminal } from './terminal.ts'
import type { TerminalViewRecord, ViewRegistry } from './view-registry.ts'

export interface Size {
  cols: number
  rows: number
}

/**
 * Called with the final receipt of a claim. When the claim was applied, `previous` is the view that was in control
 * before.
 */
export type ClaimSettled = (receipt: TerminalActionReceipt, previous?: TerminalViewRecord) => void

/** Decides which view sets a terminal's size: the last one that claimed it. */
export class GeometryControl {
  readonly #registry: ViewRegistry
  readonly #getTerminal: (terminalId: string) => ViewedTerminal | undefined
  readonly #onChanged: (terminal: ViewedTerminal) => void
  /**
   * The id of the view in control, by terminal id.
   */
  readonly #controlViews = new Map<string, string>()
  /**
   * The latest claim without a final receipt, by terminal id. A newer claim replaces the entry of
   * an older one.
   */
  readonly #claimsInFlight = new Map<string, TerminalViewRecord>()

  constructor({
    registry,
    getTerminal,
    onChanged,
  }: {
    registry: ViewRegistry
    getTerminal: (terminalId: string) => ViewedTerminal | undefined
    onChanged: (terminal: ViewedTerminal) => void
  }) {
    this.#registry = registry
    this.#getTerminal = getTerminal
    this.#onChanged = onChanged
  }

  /**
   * The stored id, even if its view has left the registry since. `controlView` looks the view up.
   */
  controlViewId(terminalId: string): string | undefined {
    return this.#controlViews.get(terminalId)
  }

  controlView(terminalId: string): TerminalViewRecord | undefined {
    return this.#registry.find(terminalId, this.#controlViews.get(terminalId))
  }

  /**
   * Asks for control at a given size. With `ifVacant` it is refused while another view holds or
   * claims control; otherwise the last claim wins. The returned receipt may still be `pending`, so
   * whoever needs the outcome must use `settle`.
   */
  claim(
    view: TerminalViewRecord,
    { cols, rows, ifVacant = false }: Size & { ifVacant?: boolean },
    settle: ClaimSettled = () => {},
  ): TerminalActionReceipt {
    const { terminalId, incarnation, producerId, lease } = view.binding
    const terminal = this.#getTerminal(terminalId)
    const refusal = this.#refusal(view, terminal, { cols, rows, ifVacant })
    if (refusal || !terminal) {
      // The number is 0 because a refused claim uses up none: `geometrySeq` rises only for
      // requests that are sent.
      const receipt = { status: 'rejected', seq: 0, code: refusal ?? 'terminal-unavailable' } as const
      settle(receipt)
      return receipt
    }

    // Set before the action is applied, so that `finish` finds the entry even when the receipt is
    // final at once.
    this.#claimsInFlight.set(terminalId, view)
    const action = { kind: 'resize', cols, rows } as const
    const request: TerminalActionRequest = {
      terminalId,
      incarnation,
      // Apart from the view's own stream, so that a resize never waits for what it typed.
      producerId: `geometry:${producerId}`,
      seq: ++view.geometrySeq,
      digest: actionDigest(action),
      lease,
      action,
    }
    const finish = (receipt: TerminalActionReceipt) => {
      // A pending receipt settles nothing and leaves the claim in flight, until the terminal calls
      // `finish` with a final one.
      if (receipt.status === 'pending') return
      // Another view may have claimed in the meantime. If A's receipt comes after B's claim, the
      // entry is B's and must stay.
      if (this.#claimsInFlight.get(terminalId) === view) this.#claimsInFlight.delete(terminalId)
      settle(receipt, receipt.status === 'applied' ? this.#takeControl(view, terminal, { cols, rows }) : undefined)
    }
    const receipt = terminal.applyOrderedAction(request, finish)
    finish(receipt)
    return receipt
  }

  /** Gives control back to the view that had it before, when the one that took it goes. */
  handBack(leaving: TerminalViewRecord, previous: TerminalViewRecord | undefined, done: () => void): void {
    const { terminalId, viewId, incarnation } = leaving.binding
    const terminal = this.#getTerminal(terminalId)
    // Control goes back only if the leaving view still has it and no other claim is in flight. The
    // earlier view must have had a size applied and still be registered, and the terminal must be
    // the same incarnation and still running.
    const canHandBack =
      previous?.appliedSize !== undefined &&
      previous !== leaving &&
      this.#controlViews.get(terminalId) === viewId &&
      !this.#isTakenElsewhere(leaving) &&
      terminal?.incarnation === incarnation &&
      !terminal.exited &&
      this.#registry.isRegistered(previous)
    // `done` is called whether the claim is applied or refused, and also when there is nothing to
    // hand back.
    if (canHandBack && previous.appliedSize) this.claim(previous, previous.appliedSize, () => done())
    else done()
  }

  /** Ends the control of a view that is gone. */
  dropIfGone(terminalId: string): void {
    // Nothing to do without a view in control, or while that view is still registered.
    if (!this.#controlViews.has(terminalId) || this.controlView(terminalId)) return
    this.#controlViews.delete(terminalId)
    const terminal = this.#getTerminal(terminalId)
    if (terminal) this.#onChanged(terminal)
  }

  forget(terminalId: string): void {
    this.#controlViews.delete(terminalId)
    this.#claimsInFlight.delete(terminalId)
  }

  #refusal(
    view: TerminalViewRecord,
    terminal: ViewedTerminal | undefined,
    { cols, rows, ifVacant }: Size & { ifVacant: boolean },
  ): TerminalReceiptCode | undefined {
    // Keeps NaN, infinite and fractional sizes from reaching the bounds check.
    const isWhole = Number.isSafeInteger(cols) && Number.isSafeInteger(rows)
    // Checked first, so an impossible size is answered with `invalid-bounds` even when the
    // terminal is gone.
    if (!isWhole || !isWithinTerminalBounds(cols, rows)) return 'invalid-bounds'
    if (!terminal || terminal.exited) return 'terminal-unavailable'
    if (terminal.incarnation !== view.binding.incarnation) return 'session-mismatch'
    if (!terminal.supportsOrderedActions) return 'unsupported'
    return ifVacant && this.#isTakenElsewhere(view) ? 'control-held' : undefined
  }

  #isTakenElsewhere(view: TerminalViewRecord): boolean {
    const { terminalId, viewId } = view.binding
    const control = this.#controlViews.get(terminalId)
    const claiming = this.#claimsInFlight.get(terminalId)
    // The view's own control or claim doesn't count. If A is in control, this is true for B and
    // false for A, unless B has a claim in flight.
    return (control !== undefined && control !== viewId) || (claiming !== undefined && claiming !== view)
  }

  #takeControl(view: TerminalViewRecord, terminal: ViewedTerminal, size: Size): TerminalViewRecord | undefined {
    // Read before the entry is replaced below, or the view would be told that it followed itself.
    const previous = this.controlView(terminal.id)
    Object.assign(terminal, size)
    view.appliedSize = size
    // A view can leave while its claim is pending. The terminal has the new size then, but control
    // isn't given to a view that is gone.
    if (this.#registry.isRegistered(view)) this.#controlViews.set(terminal.id, view.binding.viewId)
    this.#onChanged(terminal)
    return previous
  }
}
