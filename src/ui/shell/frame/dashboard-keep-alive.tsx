/*
 * Reads from the router's last match whether the dashboard is on show and counts the visits to it,
 * which decides when it is first mounted and when a crashed one is tried again.
 */
import { useRouterState } from '@tanstack/react-router'
import { Suspense, useState } from 'react'
import { NamedPage } from '#ui/foundation/routes/page-directory.ts'
import { windowKindOfHash } from '#ui/foundation/routes/window-kind.ts'
import { CrashBoundary } from './crash-boundary.tsx'
import { renderCrashFallback } from './crash-fallback.tsx'
import styles from './frame.module.css'

/** The dashboard is built at its first visit, and only hidden afterwards: its scroll place and selection outlive visits elsewhere. */
export function DashboardKeepAlive() {
  const isShown = useRouterState({
    select: ({ matches }) => windowKindOfHash(matches.at(-1)?.pathname ?? '') === 'dashboard',
  })
  const [visits, setVisits] = useState({ isShown, entries: isShown ? 1 : 0 })
  // Only an arrival adds to the count: with 1, leaving keeps 1 and coming back gives 2. That new
  // resetKey clears an earlier crash.
  if (isShown !== visits.isShown) setVisits({ isShown, entries: visits.entries + Number(isShown) })
  if (visits.entries === 0) return null
  return (
    <div hidden={!isShown} className={styles.page}>
      <CrashBoundary resetKey={visits.entries} fallback={renderCrashFallback}>
        <Suspense>
          <NamedPage name="dashboard" />
        </Suspense>
      </CrashBoundary>
    </div>
  )
}
