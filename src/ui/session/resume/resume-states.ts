import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** How far a session is on its way back. */
export type ResumeState =
  | { phase: 'restoring' }
  /** `account`: what it goes on with; null is the program's own login. */
  | { phase: 'resuming'; account: string | null }

const states = createPageValue<ReadonlyMap<string, ResumeState>>(new Map())

/** `undefined` forgets the state. */
export function setResumeState(sessionId: string, state: ResumeState | undefined): void {
  const next = new Map(states.read())
  if (state) next.set(sessionId, state)
  else next.delete(sessionId)
  states.set(next)
}

export const useResumeState = (sessionId: string): ResumeState | undefined => usePageValue(states).get(sessionId)
