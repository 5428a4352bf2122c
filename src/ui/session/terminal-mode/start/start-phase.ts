import { useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

export type TerminalPhase = 'starting' | 'resuming' | 'restarting' | 'switching'

/** After this time, `resuming` ends by itself: an agent that takes longer has something to show in its terminal. */
export const resumingLimitMs = 60_000

const phases = new Map<string, TerminalPhase>()
/** The token of the resumption that set `resuming`, by session. */
const tokens = new Map<string, string>()
const startTimes = new Map<string, number>()
const changes = new ListenerSet<void>()

/** Sets how far the start of a session's terminal is; null when the terminal is there, or isn't being started. */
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
