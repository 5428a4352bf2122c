import { commitTerminalState } from '../states/commit.ts'
import type { TerminalSession } from '../terminal-session.ts'

const screenLines = 60

/** The program takes input: what has waited for that is typed. */
export function releaseStartGate(session: TerminalSession): void {
  const { run } = session
  if (!session.takesInput || run.inputQueue.isOpen) return
  run.timers.clear('start-gate')
  run.inputQueue.markReady()
  commitTerminalState(session)
}

/** Programs tell of their start a moment before they read their input. */
export function releaseStartGateSoon(session: TerminalSession): void {
  const { run, services } = session
  if (run.inputQueue.isOpen || run.timers.has('start-gate')) return
  run.timers.set('start-gate', services.times.statusLineReleaseMs, () => releaseStartGate(session))
}

/** The program has fallen silent. While it is still starting, its screen is looked at again after each silence. */
export function releaseStartGateWhenDrawn(session: TerminalSession): void {
  const { adapter, run, services, terminalId } = session
  const pattern = adapter.terminalReadyPattern
  if (!pattern || run.inputQueue.isOpen) return releaseStartGate(session)
  const lookAgain = () => {
    if (session.isRunning && !run.turnOpen) services.outputTimers.restart(session.id)
  }
  services.terminals.readTerminalLines(terminalId, { lines: screenLines }).then(
    ({ lines }) => {
      if (lines.join('\n').search(pattern) !== -1) releaseStartGate(session)
      else lookAgain()
    },
    (err: unknown) => {
      services.logger.debug('terminal screen not read', { sessionId: session.id, err })
      lookAgain()
    },
  )
}
