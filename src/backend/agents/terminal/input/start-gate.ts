import { readKeyFocus } from '../activity/program-activity.ts'
import { commitTerminalState } from '../states/commit.ts'
import type { TerminalSession } from '../terminal-session.ts'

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
  const { adapter, run, services } = session
  const { terminalReadyBy } = adapter
  const isLate = Date.now() - run.startedAt >= services.times.startStatusMs
  const owesStatus = terminalReadyBy === 'status' && !run.programDriver && !isLate
  if (run.inputQueue.isOpen || (terminalReadyBy !== 'line' && !owesStatus)) return releaseStartGate(session)
  const lookAgain = () => {
    if (session.isRunning && !run.turnOpen) services.outputTimers.restart(session.id)
  }
  if (owesStatus) return lookAgain()
  readKeyFocus(session).then(
    (focus) => (focus === 'line' ? releaseStartGate(session) : lookAgain()),
    (err: unknown) => {
      services.logger.debug('terminal screen not read', { sessionId: session.id, err })
      lookAgain()
    },
  )
}
