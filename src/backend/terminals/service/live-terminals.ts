import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { OutputMarker } from '../hosted/hosted-terminal.ts'
import { ProgramStatusRegistry } from '../pty/program-status/registry.ts'
import { createScreenMirror } from '../screens/screen-mirror.ts'
import type { EmulatorSize } from '../screens/emulator.ts'
import { createTerminalProtocolState, type TerminalProtocolState } from '../views/protocol-state.ts'
import { createForegroundWatcher, type ForegroundWatcher } from './foreground/foreground-watcher.ts'
import { TerminalNotFoundError, type LiveTerminal } from './live-terminal.ts'
import { TerminalSignals } from './terminal-signals.ts'
import type { OutputReset } from './waits/wait-for-text.ts'

/** The present terminals, with all that is known of them and their events. */
export interface LiveTerminals {
  readonly protocol: TerminalProtocolState
  readonly programs: ProgramStatusRegistry
  readonly foreground: ForegroundWatcher
  readonly output: TerminalSignals<string>
  readonly resets: TerminalSignals<OutputReset>
  /** Fires when the program of a terminal has ended, or the terminal was removed. */
  readonly ends: TerminalSignals<void>

  find(terminalId: string): LiveTerminal | undefined
  /** The terminal with this id. Fails with a `TerminalNotFoundError`. */
  get(terminalId: string): LiveTerminal
  all(): LiveTerminal[]
  /**
   * Whether the terminal is still in the list. To be asked after a wait, because another object may have taken its
   * place.
   */
  isLive(terminal: LiveTerminal): boolean
  enter(terminal: LiveTerminal): void
  leave(terminal: LiveTerminal): void
  list(): ListedTerminal[]
  announceList(): void
  announceState(terminal: LiveTerminal): void

  takeOutput(terminalId: string, data: string, marker?: OutputMarker, isReplay?: boolean): void
  /** Begins the output anew. With a size, the next output draws a whole screen of that size. */
  resetOutput(terminalId: string, kind: OutputReset, paintedAt?: EmulatorSize): void
  /** Whether everything that the terminal printed is kept, and was printed at its present size. */
  isAsPrinted(terminal: LiveTerminal): boolean
  /**
   * Notes a terminal's new size and announces it. Views aren't told of a nudge, which is over in a moment and would
   * make them jump.
   */
  noteSize(terminal: LiveTerminal, isNudge?: boolean): void
  /** Shows the terminal on a page of the older kind. */
  attachPlainView(terminalId: string, connectionId: string): void
  detachPlainView(terminalId: string, connectionId: string): void
  dispose(): void
}

/** Receives the output that is to be sent to views. */
export interface OutputReceivers {
  deliver(frame: NonNullable<ReturnType<TerminalProtocolState['recordOutput']>>): void
  released(connectionId: string, terminalId: string): void
}

/** Up to this length, a new view gets the terminal's whole output again. Beyond it, drawing the screen is cheaper. */
const maxReprintedUnits = 65_536

export function createLiveTerminals({
  events,
  receivers,
}: {
  events: BackendEventEmitter
  receivers: OutputReceivers
}): LiveTerminals {
  const terminals = new Map<string, LiveTerminal>()
  const [output, resets, ends] = [
    new TerminalSignals<string>(),
    new TerminalSignals<OutputReset>(),
    new TerminalSignals<void>(),
  ]
  /** Terminals that have printed little since their start, and never changed their size. */
  const fresh = new Map<string, EmulatorSize & { units: number }>()
  const readyControls = new Set<string>()
  const plainViews = new Map<string, Set<string>>()
  const controlViewIds = new Map<string, string | undefined>()

  const versions = { programStatus: new Map<string, number>(), foreground: new Map<string, number>() }
  /** The next version, which is a time, so that versions also rise from one back end to the next. */
  const nextVersion = (known: Map<string, number>, terminalId: string) => {
    const version = Math.max(Date.now(), (known.get(terminalId) ?? 0) + 1)
    known.set(terminalId, version)
    return version
  }
  const programs = new ProgramStatusRegistry({
    onChanged(terminalId, summary) {
      const version = nextVersion(versions.programStatus, terminalId)
      events.emit('terminal-program-status-changed', { terminalId, summary, version })
    },
  })
  const foreground = createForegroundWatcher((terminalId, program) => {
    const version = nextVersion(versions.foreground, terminalId)
    events.emit('terminal-foreground-changed', { terminalId, foreground: program ?? null, version })
  })
  const protocol = createTerminalProtocolState({
    getTerminal: (terminalId) => terminals.get(terminalId),
    screenMirror: createScreenMirror,
    setReadyControl(terminalId, isReady) {
      if (isReady) readyControls.add(terminalId)
      else readyControls.delete(terminalId)
      syncViewAttached(terminalId)
    },
    onConnectionTerminalReleased: (connectionId, terminalId) => receivers.released(connectionId, terminalId),
    onGeometryChanged({ terminalId, controlViewId }) {
      controlViewIds.set(terminalId, controlViewId)
      const terminal = terminals.get(terminalId)
      if (terminal) live.noteSize(terminal)
    },
  })

  function syncViewAttached(terminalId: string) {
    const terminal = terminals.get(terminalId)
    if (terminal) terminal.viewAttached = readyControls.has(terminalId) || plainViews.has(terminalId)
  }

  const live: LiveTerminals = {
    protocol,
    programs,
    foreground,
    output,
    resets,
    ends,
    find: (terminalId) => terminals.get(terminalId),
    get(terminalId) {
      const terminal = terminals.get(terminalId)
      if (!terminal) throw new TerminalNotFoundError(terminalId)
      return terminal
    },
    all: () => [...terminals.values()],
    isLive: (terminal) => terminals.get(terminal.id) === terminal,
    enter(terminal) {
      const { id, cols, rows } = terminal
      terminals.set(id, terminal)
      protocol.registerTerminal(terminal)
      fresh.set(id, { cols, rows, units: 0 })
      // A page may know what an earlier back end said of it, and that is over.
      for (const known of Object.values(versions)) nextVersion(known, id)
    },
    leave(terminal) {
      const { id } = terminal
      if (!live.isLive(terminal)) return
      protocol.unregisterTerminal(id)
      terminals.delete(id)
      const ofTerminals = [fresh, readyControls, plainViews, controlViewIds, ...Object.values(versions)]
      for (const known of ofTerminals) known.delete(id)
      programs.forget(id)
      foreground.exited(id)
      ends.tell(id)
    },
    list: () =>
      live.all().map((terminal) => {
        const { id } = terminal
        const program = foreground.programOf(id)
        return {
          ...terminal.toRecord(),
          programStatus: programs.summary(id),
          programStatusVersion: versions.programStatus.get(id) ?? 0,
          ...(program !== undefined && { foreground: program }),
          foregroundVersion: versions.foreground.get(id) ?? 0,
        }
      }),
    announceList: () => void events.emit('terminals-changed', live.list()),
    announceState: (terminal) => void events.emit('terminal-state-changed', terminal.toRecord()),

    takeOutput(terminalId, data, marker, isReplay = false) {
      const frame = protocol.recordOutput(terminalId, data, marker && { throughSeq: marker.throughSeq })
      if (!frame) return
      const printed = fresh.get(terminalId)
      if (printed && (printed.units += data.length) > maxReprintedUnits) fresh.delete(terminalId)
      receivers.deliver(frame)
      if (plainViews.has(terminalId)) events.emit('terminal-output', { terminalId, data })
      if (isReplay) return
      programs.scan(terminalId, data)
      foreground.noteOutput(terminalId)
      output.tell(terminalId, data)
    },
    resetOutput(terminalId, kind, paintedAt) {
      fresh.delete(terminalId)
      protocol.resetOutput(terminalId, '', paintedAt)
      resets.tell(terminalId, kind)
    },
    isAsPrinted({ id, cols, rows }) {
      const printed = fresh.get(id)
      return (printed?.cols === cols && printed.rows === rows) || protocol.servesWholeEpoch(id)
    },
    noteSize({ id: terminalId, incarnation, cols, rows }, isNudge = false) {
      const printed = fresh.get(terminalId)
      if (printed?.cols !== cols || printed.rows !== rows) fresh.delete(terminalId)
      if (isNudge) return
      const controlViewId = controlViewIds.get(terminalId) ?? null
      events.emit('terminal-geometry-changed', { terminalId, incarnation, cols, rows, controlViewId })
    },
    attachPlainView(terminalId, connectionId) {
      if (!terminals.has(terminalId)) return
      plainViews.set(terminalId, (plainViews.get(terminalId) ?? new Set()).add(connectionId))
      syncViewAttached(terminalId)
    },
    detachPlainView(terminalId, connectionId) {
      const views = plainViews.get(terminalId)
      if (!views?.delete(connectionId)) return
      if (views.size === 0) plainViews.delete(terminalId)
      syncViewAttached(terminalId)
    },
    dispose() {
      protocol.dispose()
      programs.dispose()
      foreground.dispose()
      terminals.clear()
    },
  }
  return live
}
