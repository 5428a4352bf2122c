import { useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

export type TerminalPhase = 'starting' | 'resuming' | 'restarting' | 'switching'

/** An agent that takes longer to come back has something to show in its terminal. */
export const resumingLimitMs = 60_000

const phases = new Map<string, TerminalPhase>()
/** By which resumption `resuming` was set. */
const tokens = new Map<string, string>()
const startTimes = new Map<string, number>()
const changes = new ListenerSet<void>()

/** Says how far the terminal of a session's agent is on its way. Null: it is there, or nobody starts it. */
export function setTerminalPhase(sessionId: string, phase: TerminalPhase | null, token?: string): void {
  const held = tokens.get(sessionId)
  const keepsToken = phase === 'resuming' && token !== undefined
  const isTokenChanged = keepsToken ? held !== token : held !== undefined
  if (keepsToken) tokens.set(sessionId, token)
  else tokens.delete(sessionId)

  if (phase === 'resuming') {
    const startedAt = performance.now()
    startTimes.set(sessionId, startedAt)
    setTimeout(() => {
      if (startTimes.get(sessionId) === startedAt) setTerminalPhase(sessionId, null)
    }, resumingLimitMs)
  } else startTimes.delete(sessionId)

  if ((phases.get(sessionId) ?? null) === phase && !isTokenChanged) return
  if (phase) phases.set(sessionId, phase)
  else phases.delete(sessionId)
  changes.call()
}

export const readTerminalPhase = (sessionId: string): TerminalPhase | null => phases.get(sessionId) ?? null
export const subscribeTerminalPhases = changes.add

export const useTerminalPhase = (sessionId: string): TerminalPhase | null =>
  useSyncExternalStore(subscribeTerminalPhases, () => readTerminalPhase(sessionId))
