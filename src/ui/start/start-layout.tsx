import { Link, Outlet, useParams } from '@tanstack/react-router'
import { Plus } from 'lucide-react'
import { SparkleMark } from '#ui/components/primitives/icons/sparkle-mark.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SessionList } from './session-list.tsx'
import styles from './start-layout.module.css'
import { StartingSessionContext, useStartingSession } from './starting-session.ts'

/** The sessions at the side, and beside them one of them or the form that starts another. */
export function StartLayout() {
  const t = useTranslation()
  const { sessionId } = useParams({ strict: false })
  return (
    <StartingSessionContext value={useStartingSession()}>
      <div
        data-app-shell
        data-session-open={sessionId !== undefined || undefined}
        tabIndex={-1}
        className={styles.layout}
      >
        <nav aria-label={t('start.sessions')} className={styles.sidebar}>
          <header className={styles.header}>
            <SparkleMark className={styles.mark} />
            <span className={styles.name}>Orvane</span>
            <Link to="/" className={styles.add} activeOptions={{ exact: true }}>
              <Plus aria-hidden size={14} />
              {t('start.new')}
            </Link>
          </header>
          <SessionList />
        </nav>
        <main className={styles.main}>
          <Outlet />
        </main>
      </div>
    </StartingSessionContext>
  )
}
