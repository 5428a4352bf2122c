import { isRecent } from '#common/schedules/recent.ts'
import type { InboxLimits } from './inbox-limits.ts'

/** The session that wakes; null for the system, which may always do so. */
export type Sender = string | null

/** Keeps two agents from waking each other without end. */
export interface WakeAllowance {
  /** Counts a wake. False when the sender has woken the session too often; then nothing is counted. */
  charge(sessionId: string, sender: Sender): boolean
  /** Takes back a wake that did not come through. */
  giveBack(sessionId: string, sender: Sender): void
  reset(sessionId: string): void
}

export function createWakeAllowance({
  wakesPerSender,
  wakeWindowMs,
}: Pick<InboxLimits, 'wakesPerSender' | 'wakeWindowMs'>): WakeAllowance {
  /** When each session was woken, by session and sender. */
  const wakes = new Map<string, Map<string, number[]>>()

  return {
    charge(sessionId, sender) {
      if (sender === null) return true
      const bySender = wakes.get(sessionId) ?? new Map<string, number[]>()
      wakes.set(sessionId, bySender)
      const now = Date.now()
      const recent = (bySender.get(sender) ?? []).filter((at) => isRecent(at, wakeWindowMs, now))
      const isAllowed = recent.length < wakesPerSender
      bySender.set(sender, isAllowed ? [...recent, now] : recent)
      return isAllowed
    },
    giveBack: (sessionId, sender) =>
      void wakes
        .get(sessionId)
        ?.get(sender ?? '')
        ?.pop(),
    reset: (sessionId) => void wakes.delete(sessionId),
  }
}
