import { Outlet } from '@tanstack/react-router'
import { Suspense } from 'react'
import { NamedPage } from '#ui/foundation/routes/page-directory.ts'
import { useFrameKind } from '#ui/foundation/routes/use-frame-kind.ts'
import { DashboardKeepAlive } from './dashboard-keep-alive.tsx'
import styles from './frame.module.css'
import { TopBar } from './top-bar/top-bar.tsx'

/** What stands around the page, by the window's kind. */
export function WindowFrame() {
  const kind = useFrameKind()
  return (
    <div data-app-shell tabIndex={-1} className={styles.frame}>
      {kind === 'main' && <TopBar />}
      <main className={styles.page}>
        {kind === 'main' && <DashboardKeepAlive />}
        <Suspense>{kind === 'launcher' ? <NamedPage name="launcher" /> : <Outlet />}</Suspense>
      </main>
    </div>
  )
}
