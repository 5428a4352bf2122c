import { readKeyFocus } from '../activity/program-activity.ts'
import { commitTerminalState } from '../states/commit.ts'
import type { TerminalSession } from '../terminal-session.ts'

/** Opens the start gate: the program takes input, and what has waited for that is typed. */
export function releaseStartGate(session: TerminalSession): void {
  const { run } = session
  if (!session.takesInput || run.inputQueue.isOpen) return
  run.timers.clear('start-gate')
  run.inputQueue.markReady()
  commitTerminalState(session)
}

/**
 * Opens the start gate once the input line shows. Programs tell of their start a moment before they read their input.
 */
export function releaseStartGateSoon(session: TerminalSession): void {
  const { adapter, run, services } = session
  const { statusLineReleaseMs, startStatusMs } = services.times
  if (run.inputQueue.isOpen || run.timers.has('start-gate')) return
  const toldAt = Date.now()
  const look = async () => {
    const isLate = Date.now() - toldAt >= startStatusMs
    const mayType = isLate || adapter.terminalReadyBy !== 'line' || (await showsLine(session))
    if (mayType) releaseStartGate(session)
    else if (session.takesInput && !run.inputQueue.isOpen) run.timers.set('start-gate', statusLineReleaseMs, look)
  }
  run.timers.set('start-gate', statusLineReleaseMs, look)
}

/** Looks at the screen of a program that has fallen silent, and again after each silence while it is still starting. */
export function releaseStartGateWhenDrawn(session: TerminalSession): void {
  const { adapter, run, services } = session
  const { terminalReadyBy } = adapter
  const isLate = Date.now() - run.startedAt >= services.times.startStatusMs
  const owesStatus = terminalReadyBy === 'status' && !run.programDriver && !isLate
  if (run.inputQueue.isOpen || (terminalReadyBy !== 'line' && !owesStatus)) return releaseStartGate(session)
  const lookAgain = () => {
    if (session.isRunning && !run.turnOpen) services.outputTimers.restart(session.id)
  }
  if (owesStatus) return lookAgain()
  void showsLine(session).then((isDrawn) => (isDrawn ? releaseStartGate(session) : lookAgain()))
}

const showsLine = (session: TerminalSession): Promise<boolean> =>
  readKeyFocus(session).then(
    (focus) => focus === 'line',
    (err: unknown) => {
      session.services.logger.debug('terminal screen not read', { sessionId: session.id, err })
      return false
    },
  )
