/*
 * The outermost layout of a window. A main window gets the top bar, the kept dashboard and the
 * routed page; a launcher window gets the launcher page whatever its route; other kinds get the
 * routed page alone.
 */
import { Outlet, useRouterState } from '@tanstack/react-router'
import { Suspense, type ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import '#ui/components/sheet/keyboard-viewport.css'
import { NamedPage } from '#ui/foundation/routes/page-directory.ts'
import { useFrameKind } from '#ui/foundation/routes/use-frame-kind.ts'
import { CrashBoundary } from './crash-boundary.tsx'
import { renderCrashFallback } from './crash-fallback.tsx'
import { DashboardKeepAlive } from './dashboard-keep-alive.tsx'
import styles from './frame.module.css'
import { SettingsCover } from './settings-cover.tsx'
import { TopBar } from './top-bar/top-bar.tsx'

/** What stands around the page, by the window's kind. */
export function WindowFrame() {
  const kind = useFrameKind()
  // The guide for newcomers has a bar of its own.
  const hasTopBar = useRouterState({ select: ({ location }) => location.pathname !== '/get-started' })
  // `DashboardKeepAlive` stands outside the crash boundary, so a page that crashes does not take
  // the dashboard down with it.
  return (
    <div data-app-shell tabIndex={-1} className={mergeClassNames('app-viewport-shell', styles.frame)}>
      {kind === 'main' && hasTopBar && <TopBar />}
      <main className={mergeClassNames(styles.page, styles.main)}>
        <SettingsCover enabled={kind === 'main'}>
          {kind === 'main' && <DashboardKeepAlive />}
          <PlaceCrashBoundary>
            <Suspense>{kind === 'launcher' ? <NamedPage name="launcher" /> : <Outlet />}</Suspense>
          </PlaceCrashBoundary>
        </SettingsCover>
      </main>
    </div>
  )
}

/** What crashed is built anew at the next place. */
export function PlaceCrashBoundary({ children }: { children: ReactNode }) {
  // The path of the innermost matched route, without the search text. Going from `?tab=a` to
  // `?tab=b` on the dashboard therefore does not reset a crash.
  const path = useRouterState({ select: ({ matches }) => matches.at(-1)?.pathname })
  return (
    <CrashBoundary resetKey={path} fallback={renderCrashFallback}>
      {children}
    </CrashBoundary>
  )
}
