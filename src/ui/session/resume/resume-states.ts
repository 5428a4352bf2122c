import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** The progress of a session that is being resumed. */
export type ResumeState =
  | { phase: 'restoring' }
  /** `account` is the id of the account with which it resumes; null for the program's own login. */
  | { phase: 'resuming'; account: string | null }

const states = createPageValue<ReadonlyMap<string, ResumeState>>(new Map())

/** Sets a session's progress; undefined removes it. */
export function setResumeState(sessionId: string, state: ResumeState | undefined): void {
  const next = new Map(states.read())
  if (state) next.set(sessionId, state)
  else next.delete(sessionId)
  states.set(next)
}

export const useResumeState = (sessionId: string): ResumeState | undefined => usePageValue(states).get(sessionId)
