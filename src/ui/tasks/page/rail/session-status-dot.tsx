import type { SessionRecord } from '#common/session/record.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { displayPhase, type DisplayPhase } from '#ui/session/view/status/session-facts.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import styles from './rail.module.css'

const tones: Partial<Record<DisplayPhase, 'working' | 'asks' | 'failed' | 'news'>> = {
  spawning: 'working',
  running: 'working',
  background: 'working',
  waiting: 'asks',
  errored: 'failed',
  unread: 'news',
}

/** What a session does, at a glance. */
export function SessionStatusDot({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const tone = tones[displayPhase(session)]
  return (
    <StatusDot
      size="sm"
      role="img"
      aria-label={agentStateLabel(t, session)}
      pulse={tone === 'working'}
      className={styles[tone ?? 'resting']}
    />
  )
}
