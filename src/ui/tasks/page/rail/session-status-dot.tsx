/*
 * Draws the state of a session as a small dot, with tone and pulse from `sessionStatusDot`. The
 * dot has no text, so the image role and the label tell the state to screen readers.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionStatusDot } from '#ui/session/status/status-dot.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'

/** What a session does, at a glance. */
export function SessionStatusDot({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const { tone, pulse } = sessionStatusDot(session)
  return <StatusDot size="sm" role="img" aria-label={agentStateLabel(t, session)} pulse={pulse} tone={tone} />
}
