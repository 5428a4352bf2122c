import { useEffect, useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useResumeState } from '#ui/session/resume/resume-states.ts'
import { terminalReplacements, type TerminalReplacement } from '#ui/session/view/actions/terminal-replacement.ts'
import { isAtRest } from '#ui/session/view/cards/facts-of-session.ts'
import { terminalOverlayPhase, type TerminalOverlayPhase } from './overlay-phase.ts'
import { setTerminalPhase, useTerminalPhase } from './start-phase.ts'

/** The panel disappears after this time even when the program has drawn nothing. */
const backstopMs = 8000

interface TerminalPresence {
  active: boolean
  terminalsLoaded: boolean
  /** The session's terminal, if the page knows it. */
  terminal: { id: string; exited: boolean } | undefined
}

/** Which panel covers a session's terminal. Call `onDrawn` when the terminal has shown something. */
export function useTerminalOverlay(
  session: SessionRecord,
  { active, terminal, terminalsLoaded }: TerminalPresence,
): { phase: TerminalOverlayPhase | null; onDrawn: () => void } {
  const { id: sessionId, lastReceivedAt, state, terminalId } = session
  const replacement = useReplacement(sessionId)
  const announced = useTerminalPhase(sessionId)
  useResumingPhase(sessionId)

  const [drawnId, setDrawnId] = useState<string>()
  const [slowId, setSlowId] = useState<string>()
  const [current, setCurrent] = useState<TerminalOverlayPhase | null>(null)
  const phase = terminalOverlayPhase(current, {
    restarting: replacement !== null,
    switchingAccount: replacement?.kind === 'switching',
    intent: replacement ?? (announced && { kind: announced }),
    // Nobody waits for the program of a session that rests.
    active: active && !isAtRest(session),
    spawning: state === 'spawning',
    terminalsLoaded,
    terminalKnown: terminal !== undefined,
    terminalId,
    resumes: lastReceivedAt !== undefined,
    terminalExited: terminal?.exited === true,
    drawn: drawnId !== undefined && drawnId === terminalId,
    backstopElapsed: slowId !== undefined && slowId === terminalId,
  })
  if (phase?.kind !== current?.kind || phase?.staleTerminalId !== current?.staleTerminalId) setCurrent(phase)

  const waitsFor = phase && terminal && terminal.id !== phase.staleTerminalId ? terminal.id : undefined
  useEffect(() => {
    if (waitsFor === undefined) return
    const timer = setTimeout(() => setSlowId(waitsFor), backstopMs)
    return () => clearTimeout(timer)
  }, [waitsFor])
  const isThere = phase === null && terminal !== undefined
  useEffect(() => {
    if (isThere) setTerminalPhase(sessionId, null)
  }, [isThere, sessionId])
  return { phase, onDrawn: () => setDrawnId(terminalId) }
}

/** The running restart or change of account of a session. */
function useReplacement(sessionId: string): TerminalReplacement | null {
  const [replacement, setReplacement] = useState<TerminalReplacement | null>(null)
  useEffect(
    () =>
      terminalReplacements.add((begun) => {
        if (begun.sessionId !== sessionId) return
        setReplacement(begun)
        const forget = () => setReplacement((held) => (held === begun ? null : held))
        void begun.done.then(forget, forget)
      }),
    [sessionId],
  )
  return replacement
}

/** Sets the phase `resuming` for a session that is restored from the archive, until its program runs. */
function useResumingPhase(sessionId: string): void {
  const resume = useResumeState(sessionId)
  const token = resume?.phase === 'resuming' ? `as ${resume.account}` : resume?.phase
  useEffect(() => {
    if (token !== undefined) setTerminalPhase(sessionId, 'resuming', token)
  }, [sessionId, token])
}
