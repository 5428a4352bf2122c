import { invalidRequest } from '#common/server/coded-error.ts'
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
import type { EmulatorSize } from '../screens/emulator.ts'
import type { ScreenMirrorFactory } from '../screens/screen-mirror.ts'
import { GeometryControl } from './geometry-control.ts'
import { TerminalOutputStore } from './output-store.ts'
import type { ConnectionContext, HostExitScreen, HostScreen, ViewedTerminal } from './terminal.ts'
import { leaseInvalid, processReplaced } from './view-error.ts'
import { ViewRegistry } from './view-registry.ts'
import type { TerminalViewRecord } from './view-registry.ts'

/**
 * Knows which views look at which terminal. It binds views to terminals by leases, sends them the output that they
 * missed, decides which of them sets the terminal's size, and accepts their input once and in order.
 */
export interface TerminalProtocolState {
  /** Begins anew with a terminal: its views and its output are dropped. */
  registerTerminal(terminal: ViewedTerminal): void
  unregisterTerminal(terminalId: string): void

  // Output
  /** Stores output for later replays, and answers the frame for the connections that want it. */
  recordOutput(terminalId: string, data: string, source?: OutputSource): TerminalOutputFrame | undefined
  /** Begins a new epoch. `startState` is escape text that puts a fresh terminal into the state that output begins in. */
  resetOutput(terminalId: string, startState?: string, paintedAt?: { cols: number; rows: number }): void
  /** Whether a connection gets a terminal's output: it must show a view of it and not be paused. */
  wantsOutput(connectionId: string, terminalId: string): boolean
  /** Loads the output of an exited terminal only when someone asks for it. */
  deferOutput(terminalId: string, fill: () => void): void
  fillDeferredOutput(terminalId: string): void

  // Views
  openAttachView(terminalId: string, request: TerminalAttachRequest, context: ConnectionContext): AttachHandshake
  renewView(view: TerminalViewRef, context: ConnectionContext): TerminalViewBinding
  /** Closes a view. Does nothing when it has ended already. */
  closeView(view: TerminalViewRef, context: ConnectionContext): void
  /** Sets whether the view answers programs' questions to their terminal. It may do so without controlling the size. */
  setViewAnswering(view: TerminalViewRef, answering: boolean, context: ConnectionContext): void
  /**
   * Sets whether the view is hidden. A hidden view gets no output, and attaches again with its cursor when it is shown.
   * @uncalled
   */
  setViewHidden(view: TerminalViewRef, hidden: boolean, context: ConnectionContext): void
  /** Sets whether a connection's window is hidden. Its views get no output then, until they attach again. */
  setWindowHidden(connectionId: string, hidden: boolean): void
  /** @uncalled */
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
  /** Whether the stored output continues from the cursor. */
  isCurrent(terminalId: string, cursor: ReplayCursor): boolean
  /** Whether the stored output draws the whole epoch correctly at the terminal's size. */
  servesWholeEpoch(terminalId: string): boolean
  hasBoundView(terminalId: string, connectionId: string): boolean
  attachResizes(terminalId: string, request: TerminalAttachRequest): boolean

  // Text and the last screen
  readText(
    terminalId: string,
    request: TerminalLinesRequest,
    options?: { startMirror?: boolean },
  ): Promise<TerminalLinesResult | undefined>
  /** Keeps the terminal's text mirror running between reads. Answers a function that ends this. */
  holdTextMirror(terminalId: string): () => void
  /** Escape text that draws the last screen of an exited terminal. */
  exitRepaint(terminalId: string): string | undefined
  freezeScreen(terminalId: string, exitScreen?: HostExitScreen): Promise<void>

  dispose(): void
}

/** The number of a piece of output at the terminal's host. */
export interface OutputSource {
  throughSeq: number
}

/** An attach in two steps, between which a screen can be read from the terminal's host. */
export interface AttachHandshake {
  serve(options?: ServeOptions): TerminalAttachResult
  /** Gives up an attach that isn't served. If it took control of the size, the former view gets that back. */
  abandon(): void
}

export interface ServeOptions {
  /** The most output that a view gets at once, when it can fetch the rest later. */
  replayTailBytes?: number
  /** The present screen, as the terminal's host draws it. */
  screen?: HostScreen
  /**
   * Called when a new view had to be served from stored output, which may draw it wrong; `truncated` says that the
   * beginning is missing. A program that draws itself anew corrects that.
   */
  onRingReset?: (truncated: boolean) => void
}

export interface TerminalProtocolOptions {
  getTerminal: (terminalId: string) => ViewedTerminal | undefined
  replayCapacityBytes?: number
  screenMirror?: ScreenMirrorFactory
  /**
   * Called when a view gains or loses control. `ready`: a usable view controls the terminal and answers its programs'
   * questions.
   */
  setReadyControl?: (terminalId: string, ready: boolean) => void
  onTerminalRegistered?: (terminal: ViewedTerminal) => void
  /** Called when the connection has no view of the terminal any more. */
  onConnectionTerminalReleased?: (connectionId: string, terminalId: string) => void
  /**
   * Called with a terminal's new size, which is announced to all views. Without `controlViewId`, any of them may claim
   * the size.
   */
  onGeometryChanged?: (geometry: TerminalGeometry) => void
  leaseMs?: number
  now?: () => number
}

export interface TerminalGeometry extends EmulatorSize {
  terminalId: string
  incarnation: string
  controlViewId?: string
}

const defaultReplayCapacityBytes = 2 * 1024 * 1024

export function createTerminalProtocolState({
  getTerminal,
  replayCapacityBytes = defaultReplayCapacityBytes,
  screenMirror,
  setReadyControl,
  onTerminalRegistered,
  onConnectionTerminalReleased,
  onGeometryChanged,
  leaseMs,
  now,
}: TerminalProtocolOptions): TerminalProtocolState {
  const replays = new Map<string, TerminalOutputStore>()
  const deferredOutput = new Map<string, () => void>()
  const hiddenWindows = new Set<string>()
  const pausedConnections = new Set<string>()
  /** Terminals by connection whose output is paused until the connection's view has fetched what it missed. */
  const pausedOutputs = new Map<string, Set<string>>()

  const registry = new ViewRegistry({ leaseMs, now, getTerminal, onExpired: afterViewsWent })
  const geometry = new GeometryControl({
    registry,
    getTerminal,
    onChanged(terminal) {
      updateReadyControl(terminal.id)
      onGeometryChanged?.(geometryOf(terminal))
    },
  })

  const geometryOf = ({ id, incarnation, cols, rows }: ViewedTerminal): TerminalGeometry => {
    const controlViewId = geometry.controlViewId(id)
    return { terminalId: id, incarnation, cols, rows, ...(controlViewId !== undefined && { controlViewId }) }
  }

  /** Whether a view shows the terminal. Only then can it answer programs' questions, because it is sent them. */
  const isShown = ({ hydrated, hidden, connectionId, binding }: TerminalViewRecord) =>
    hydrated && !hidden && connectionId !== undefined && !pausedOutputs.get(connectionId)?.has(binding.terminalId)

  function updateReadyControl(terminalId: string) {
    const control = geometry.controlView(terminalId)
    const answers = registry.viewsOf(terminalId).some((view) => view.answering)
    setReadyControl?.(terminalId, answers || (control !== undefined && isShown(control)))
  }

  function afterViewsWent(terminalId: string) {
    geometry.dropIfGone(terminalId)
    updateReadyControl(terminalId)
  }

  /** The stored output of a terminal. That of an exited one is loaded when it is first asked for. */
  function replayOf(terminalId: string): TerminalOutputStore | undefined {
    state.fillDeferredOutput(terminalId)
    return replays.get(terminalId)
  }

  function setPaused(connectionId: string | undefined, terminalId: string, isPaused: boolean) {
    if (connectionId === undefined) return
    const paused = pausedOutputs.get(connectionId) ?? new Set<string>()
    if (isPaused) pausedOutputs.set(connectionId, paused.add(terminalId))
    else paused.delete(terminalId)
  }

  function toggle(set: Set<string>, member: string, isIn: boolean) {
    if (isIn) set.add(member)
    else set.delete(member)
  }

  /** Sends a view what it has missed. What is too much for one answer it fetches with its next attach. */
  function serveAttachView(
    view: TerminalViewRecord,
    terminal: ViewedTerminal,
    { request, options }: { request: TerminalAttachRequest; options: ServeOptions },
  ): TerminalAttachResult {
    view.hydrated = view.connectionId === undefined || !hiddenWindows.has(view.connectionId)
    view.hidden = false
    const { cols, rows, controlViewId } = geometryOf(terminal)
    const { replayTailBytes, screen, onRingReset } = options
    const replay = replayOf(terminal.id)!.replay(
      request,
      { cols, rows, ...(controlViewId !== undefined && { controlViewId }) },
      { tailBytes: replayTailBytes, hold: request.acceptsTail, screen, onRingReset, viewId: request.viewId },
    )
    setPaused(view.connectionId, terminal.id, replay.tail === true)
    updateReadyControl(terminal.id)
    return { binding: view.binding, replay }
  }

  const state: TerminalProtocolState = {
    registerTerminal(terminal) {
      state.dropTerminalViews(terminal.id)
      deferredOutput.delete(terminal.id)
      replays.get(terminal.id)?.dispose()
      const mirrors = screenMirror && {
        factory: screenMirror,
        geometry: () => ({ cols: terminal.cols, rows: terminal.rows }),
        // Agents' screens are read and attached to all the time; others are drawn from their output.
        followsScreen: () => terminal.agentSessionId !== undefined && !terminal.screenServed,
      }
      const { id: terminalId, incarnation } = terminal
      replays.set(
        terminalId,
        new TerminalOutputStore({ terminalId, incarnation, capacityBytes: replayCapacityBytes, mirrors }),
      )
      onTerminalRegistered?.(terminal)
    },

    unregisterTerminal(terminalId) {
      state.dropTerminalViews(terminalId)
      deferredOutput.delete(terminalId)
      replays.get(terminalId)?.dispose()
      replays.delete(terminalId)
      setReadyControl?.(terminalId, false)
    },

    recordOutput(terminalId, data, source) {
      const control = geometry.controlView(terminalId)
      const answeringViewId = control && isShown(control) ? control.binding.viewId : undefined
      return replays.get(terminalId)?.append(data, source, answeringViewId)
    },

    resetOutput: (terminalId, startState, paintedAt) => replays.get(terminalId)?.reset(startState, paintedAt),

    wantsOutput(connectionId, terminalId) {
      if (pausedConnections.has(connectionId) || pausedOutputs.get(connectionId)?.has(terminalId)) return false
      return registry
        .viewsOf(terminalId)
        .some((view) => view.connectionId === connectionId && view.hydrated && !view.hidden)
    },

    deferOutput: (terminalId, fill) => void deferredOutput.set(terminalId, fill),

    fillDeferredOutput(terminalId) {
      const fill = deferredOutput.get(terminalId)
      deferredOutput.delete(terminalId)
      fill?.()
    },

    openAttachView(terminalId, request, context) {
      const terminal = getTerminal(terminalId)
      if (!terminal || !replays.has(terminalId)) throw invalidRequest(`No such terminal: ${terminalId}`)
      const { view, isNew } = registry.resolveAttachView(terminal, request, context)
      let isOver = false
      let claim: TerminalActionReceipt | undefined
      let isClaiming = false
      let previous: TerminalViewRecord | undefined
      let afterClaim = () => {}
      if (request.claim) {
        isClaiming = true
        const receipt = geometry.claim(view, request.claim, (settled, controlBefore) => {
          isClaiming = false
          claim = settled
          previous = controlBefore
          afterClaim()
        })
        claim ??= receipt
      }

      return {
        serve(options = {}) {
          if (isOver) throw new Error('Terminal view attach was already served')
          isOver = true
          const current = getTerminal(terminalId)
          if (current?.incarnation !== view.binding.incarnation) throw processReplaced()
          if (!registry.isRegistered(view)) throw leaseInvalid()
          registry.bind(view, context)
          return { ...serveAttachView(view, current, { request, options }), ...(claim && { claim }) }
        },
        abandon() {
          if (isOver) return
          isOver = true
          const leave = () =>
            geometry.handBack(view, previous, () => {
              if (!isNew) return
              registry.remove(view)
              afterViewsWent(terminalId)
            })
          if (isClaiming) afterClaim = leave
          else leave()
        },
      }
    },

    renewView: (view, context) => registry.renew(registry.requireView(view, context, true)),

    closeView({ terminalId, viewId, lease }, { principal }) {
      const view = registry.find(terminalId, viewId)
      // It may have ended already.
      if (!view || view.binding.lease !== lease || view.principal !== principal) return
      registry.remove(view)
      const { connectionId, binding } = view
      afterViewsWent(binding.terminalId)
      if (connectionId === undefined || state.hasBoundView(binding.terminalId, connectionId)) return
      setPaused(connectionId, binding.terminalId, false)
      onConnectionTerminalReleased?.(connectionId, binding.terminalId)
    },

    setViewAnswering(ref, answering, context) {
      registry.requireView(ref, context, true).answering = answering
      updateReadyControl(ref.terminalId)
    },

    setViewHidden(ref, hidden, context) {
      registry.requireView(ref, context, true).hidden = hidden
      updateReadyControl(ref.terminalId)
    },

    setWindowHidden(connectionId, hidden) {
      toggle(hiddenWindows, connectionId, hidden)
      if (!hidden) return
      for (const terminalId of registry.terminalIds) {
        const views = registry.viewsOf(terminalId).filter((view) => view.connectionId === connectionId)
        for (const view of views) view.hydrated = false
        if (views.length > 0) updateReadyControl(terminalId)
      }
    },

    pauseConnection: (connectionId, paused) => toggle(pausedConnections, connectionId, paused),

    releaseConnection(connectionId) {
      hiddenWindows.delete(connectionId)
      pausedConnections.delete(connectionId)
      pausedOutputs.delete(connectionId)
      for (const terminalId of registry.terminalIds) {
        const views = registry.viewsOf(terminalId).filter((view) => view.connectionId === connectionId)
        for (const view of views) {
          if (view.lifecycleBound) registry.remove(view)
          else registry.park(view)
        }
        if (views.length > 0) afterViewsWent(terminalId)
      }
      registry.scheduleExpiry()
    },

    dropTerminalViews(terminalId) {
      const views = registry.viewsOf(terminalId)
      for (const view of views) registry.remove(view)
      geometry.forget(terminalId)
      for (const paused of pausedOutputs.values()) paused.delete(terminalId)
      registry.scheduleExpiry()
      for (const connectionId of new Set(views.map((view) => view.connectionId))) {
        if (connectionId !== undefined) onConnectionTerminalReleased?.(connectionId, terminalId)
      }
    },

    claimGeometry: (ref, size, context, settle) =>
      geometry.claim(registry.requireView(ref, context, true), size, (receipt) => settle?.(receipt)),

    applyAction(request, { principal }, settle) {
      const { terminalId, incarnation, seq } = request
      const view = registry.findProducer(terminalId, request.producerId)
      if (!view || view.binding.lease !== request.lease || view.principal !== principal) {
        return { status: 'unknown', seq, code: 'lease-expired' }
      }
      const known = view.producer.recall(request)
      if (known) return known
      const terminal = getTerminal(terminalId)
      const isCurrent = terminal?.incarnation === incarnation && view.binding.incarnation === incarnation
      if (!terminal || !isCurrent) {
        const code = terminal ? 'session-mismatch' : 'terminal-unavailable'
        return view.producer.note(request, { status: 'rejected', seq, code })
      }
      if (!terminal.supportsOrderedActions) {
        return view.producer.note(request, { status: 'rejected', seq, code: 'unsupported' })
      }
      const finish = (receipt: TerminalActionReceipt) => {
        const { action } = request
        if (receipt.status === 'applied' && action.kind === 'resize') {
          view.appliedSize = { cols: action.cols, rows: action.rows }
          Object.assign(terminal, view.appliedSize)
          onGeometryChanged?.(geometryOf(terminal))
        }
        return view.producer.note(request, receipt)
      }
      return finish(terminal.applyOrderedAction(request, (receipt) => settle?.(finish(receipt))))
    },

    reconcileAction(request, { principal }) {
      const { terminalId, incarnation, seq } = request
      const view = registry.findProducer(terminalId, request.producerId)
      if (!view || view.binding.lease !== request.lease || view.principal !== principal) {
        return { status: 'unknown', seq, code: 'lease-expired' }
      }
      const terminal = getTerminal(terminalId)
      if (terminal?.incarnation !== incarnation || view.binding.incarnation !== incarnation) {
        return { status: 'unknown', seq, code: 'proof-lost' }
      }
      const known = view.producer.reconcile(request)
      if (known.status !== 'pending' || !terminal.reconcileOrderedAction) return known
      const answer = terminal.reconcileOrderedAction(request)
      return answer.status === 'pending' ? known : view.producer.note(request, { ...answer, expectedSeq: seq + 1 })
    },

    resumeProducer: (ref, nextSeq, context) => registry.requireView(ref, context, true).producer.resume(nextSeq),

    hasReplay: (terminalId) => replays.has(terminalId),
    isCurrent: (terminalId, cursor) => replayOf(terminalId)?.isCurrent(cursor) ?? false,
    servesWholeEpoch(terminalId) {
      const terminal = getTerminal(terminalId)
      return terminal !== undefined && (replayOf(terminalId)?.servesWholeEpoch(terminal) ?? false)
    },
    hasBoundView: (terminalId, connectionId) =>
      registry.viewsOf(terminalId).some((view) => view.connectionId === connectionId),
    attachResizes(terminalId, { claim }) {
      const terminal = getTerminal(terminalId)
      if (!terminal || !claim || (claim.ifVacant && geometry.controlViewId(terminalId) !== undefined)) return false
      return claim.cols !== terminal.cols || claim.rows !== terminal.rows
    },

    readText: async (terminalId, request, options) => replayOf(terminalId)?.readText(request, options),
    holdTextMirror: (terminalId) => replayOf(terminalId)?.holdText() ?? (() => {}),
    exitRepaint(terminalId) {
      const terminal = getTerminal(terminalId)
      const replay = terminal && replayOf(terminalId)?.replay({}, { cols: terminal.cols, rows: terminal.rows })
      return replay && replay.restorePrefix + replay.data
    },
    freezeScreen: async (terminalId, exitScreen) =>
      replays.get(terminalId)?.freezeMirror(exitScreen, getTerminal(terminalId)),

    dispose() {
      registry.dispose()
      for (const [terminalId, replay] of replays) {
        replay.dispose()
        geometry.forget(terminalId)
        setReadyControl?.(terminalId, false)
      }
      replays.clear()
      deferredOutput.clear()
      hiddenWindows.clear()
      pausedConnections.clear()
      pausedOutputs.clear()
    },
  }
  return state
}
