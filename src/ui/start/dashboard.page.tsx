import { Link } from '@tanstack/react-router'
import { Plus } from 'lucide-react'
import { SparkleMark } from '#ui/components/primitives/icons/sparkle-mark.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { NewSessionPage } from './new-session-page.tsx'
import { SessionList } from './session-list.tsx'
import { SessionPage } from './session-page.tsx'
import styles from './start-layout.module.css'
import { StartingSessionContext, useStartingSession } from './starting-session.ts'
import { useDashboardSearch } from './use-dashboard-search.ts'

/** The sessions at the side, and beside them one of them or the form that starts another. */
export default function DashboardPage() {
  const t = useTranslation()
  const { session } = useDashboardSearch()
  return (
    <StartingSessionContext value={useStartingSession()}>
      <div data-session-open={session !== undefined || undefined} className={styles.layout}>
        <nav aria-label={t('start.sessions')} className={styles.sidebar}>
          <header className={styles.header}>
            <SparkleMark className={styles.mark} />
            <span className={styles.name}>Orvane</span>
            <Link to="/dashboard" className={styles.add} activeOptions={{ exact: true }}>
              <Plus aria-hidden size={14} />
              {t('start.new')}
            </Link>
          </header>
          <SessionList />
        </nav>
        <div className={styles.main}>{session ? <SessionPage sessionId={session} /> : <NewSessionPage />}</div>
      </div>
    </StartingSessionContext>
  )
}
