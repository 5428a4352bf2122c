import { useEffect, useRef } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { isResting } from '#common/session/state.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionWaitKind } from './attention.ts'
import { isTurnActive } from './session-facts.ts'

/** The announcement for the end of a turn. Requests, approvals and failures are announced by their own cards. */
function turnEndKey(session: SessionRecord): PlainMessageKey | undefined {
  if (isResting(session.state)) return 'agent.state.idle'
  if (session.state !== 'waiting') return undefined
  const kind = sessionWaitKind(session)
  if (kind === 'question') return 'agent.state.waitingQuestion'
  return kind === 'plan-review' ? 'agent.state.waitingPlanReview' : undefined
}

/** Tells screen reader users when the agent has stopped working, and whether it asks something. */
export function useTurnAnnouncements(session: SessionRecord, active: boolean): void {
  const t = useTranslation()
  const last = useRef<SessionRecord>(undefined)
  useEffect(() => {
    const before = last.current
    last.current = session
    const key = turnEndKey(session)
    if (!key || before?.id !== session.id || key === turnEndKey(before)) return
    // An agent that has only just started comes to rest without having done anything.
    if (isResting(session.state) && !isTurnActive(before)) return
    if (active && !document.hidden) announceText(`${session.adapterName}: ${t(key)}`)
  }, [session, active, t])
}
