import { Link } from '@tanstack/react-router'
import type { SessionRecord } from '#common/session/record.ts'
import { baseName } from '#common/text/base-name.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isSessionViewed } from '#ui/session/view/actions/seen.ts'
import { sessionWaitReason, sessionWaitText } from '#ui/session/view/status/attention.ts'
import { displayPhase, isAsleep, lastActivityAt, needsUser } from '#ui/session/view/status/session-facts.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { relativeAge } from '#ui/shell/hooks/relative-age.ts'
import styles from './session-list.module.css'
import { useSessions } from './sessions.ts'

export function SessionList() {
  const t = useTranslation()
  const { data: sessions, error, isPending } = useSessions()
  if (error)
    return (
      <p role="alert" className={styles.note}>
        {error.message}
      </p>
    )
  if (isPending) return null
  if (sessions.length === 0) return <p className={styles.note}>{t('start.noSessions')}</p>
  return (
    <ul className={styles.list}>
      {sessions.map((session) => (
        <li key={session.id}>
          <SessionRow session={session} />
        </li>
      ))}
    </ul>
  )
}

function SessionRow({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const now = useNow()
  const { adapterName, id, label, worktreePath } = session
  const { count, unit } = relativeAge(lastActivityAt(session), now)
  const tone = toneOf(session)
  const state = needsUser(session) ? sessionWaitText(sessionWaitReason(session), t) : agentStateLabel(t, session, now)
  return (
    <Link to="/dashboard" search={{ session: id }} className={mergeClassNames(styles.row, tone && styles[tone])}>
      <span className={styles.title}>{label}</span>
      <span className={styles.age}>{unit === 'now' ? t('time.justNowShort') : t(`time.${unit}Short`, { count })}</span>
      <span className={styles.about}>
        <StatusDot aria-hidden size="sm" pulse={tone === 'working'} className={styles.dot} />
        <span className={styles.state}>{state}</span>
        <span className={styles.place}>
          {adapterName} · {baseName(worktreePath)}
        </span>
      </span>
    </Link>
  )
}

/** What the person should notice from afar. */
function toneOf(session: SessionRecord): 'attention' | 'danger' | 'working' | 'unread' | null {
  const phase = displayPhase(session)
  if (phase === 'waiting') return 'attention'
  if (phase === 'errored') return 'danger'
  if (phase === 'running' || phase === 'spawning' || phase === 'background') return 'working'
  return phase === 'unread' && !isAsleep(session) && !isSessionViewed(session.id) ? 'unread' : null
}
