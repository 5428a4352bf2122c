import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'

/**
 * Keeps agents from being probed while their programs are installed: a program that is half replaced must not be
 * started, and on Windows one that runs cannot be replaced.
 */
export interface ProbeSuspension {
  isSuspended(): boolean
  /** Suspends probing for good. */
  dispose(): void
}

const beginnings = ['agent-install-started', 'agent-upgrade-started'] as const
const ends = [
  'agent-install-complete',
  'agent-install-failed',
  'agent-upgrade-complete',
  'agent-upgrade-failed',
] as const

export function suspendProbesDuringInstalls(events: BackendEventEmitter, onResumed: () => void): ProbeSuspension {
  const changing = new Set<string>()
  let isDisposed = false
  const begin = ({ adapterId }: { adapterId: string }) => void changing.add(adapterId)
  function end({ adapterId }: { adapterId: string }): void {
    if (changing.delete(adapterId) && changing.size === 0) onResumed()
  }
  for (const name of beginnings) events.on(name, begin)
  for (const name of ends) events.on(name, end)

  return {
    isSuspended: () => isDisposed || changing.size > 0,
    dispose() {
      isDisposed = true
      for (const name of beginnings) events.off(name, begin)
      for (const name of ends) events.off(name, end)
    },
  }
}
