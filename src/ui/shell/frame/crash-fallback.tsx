/*
 * Draws an alert with the error's text and a button that reloads the page. In a window of the main
 * kind that is not on the dashboard yet, it adds a button that goes there without a reload.
 * renderCrashFallback wraps this in the form that a CrashBoundary takes as its fallback.
 */
import { useRouter, useRouterState } from '@tanstack/react-router'
import { House } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { errorMessage } from '#common/text/error-message.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useFrameKind } from '#ui/foundation/routes/use-frame-kind.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './frame.module.css'

const homeRoute = '/dashboard'

/** Stands in the place of what crashed. */
export function CrashFallback({ error }: { error: unknown }) {
  const t = useTranslation()
  const router = useRouter()
  // The selector gives a boolean, so a navigation renders this again only when the answer changes.
  const isHome = useRouterState({ select: ({ location }) => location.pathname === homeRoute })
  const hasHome = useFrameKind() === 'main'
  const screen = useRef<HTMLDivElement>(null)
  // The focus was in what is gone. It does not go to a button: the person may be in the middle of typing.
  useLayoutEffect(() => {
    // The browser makes the body active when the focused element is removed, so focus that lies
    // outside the crashed part is left alone.
    if (document.activeElement === document.body) screen.current?.focus()
  }, [])
  return (
    <div ref={screen} role="alert" tabIndex={-1} data-slot="crash-screen" className={styles.crash}>
      <h1>{t('errors.crash.title')}</h1>
      <p>{t('errors.crash.description')}</p>
      <pre>{errorMessage(error)}</pre>
      <div className={styles.actions}>
        <Button variant="primary" onClick={() => location.reload()}>
          {t('errors.crash.reload')}
        </Button>
        {hasHome && !isHome && (
          <Button variant="quiet" onClick={() => void router.navigate({ to: homeRoute })}>
            <House aria-hidden />
            {t('errors.crash.goHome')}
          </Button>
        )}
      </div>
    </div>
  )
}

export const renderCrashFallback = (error: unknown) => <CrashFallback error={error} />
