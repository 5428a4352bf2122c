/*
 * Shows a crash as an alert with the error's text and one button, which hands control back to the
 * caller through onRetry.
 */
import { errorMessage } from '#common/text/error-message.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './frame.module.css'

/** Stands in the place of a page that crashed. */
export function CrashScreen({ error, onRetry }: { error: unknown; onRetry: () => void }) {
  const t = useTranslation()
  return (
    <div role="alert" data-slot="crash-screen" className={styles.crash}>
      <h1>{t('layout.crash.title')}</h1>
      <p>{t('layout.crash.detail')}</p>
      <pre>{errorMessage(error)}</pre>
      <Button onClick={onRetry}>{t('layout.crash.retry')}</Button>
    </div>
  )
}

/**
 * Takes the error and the retry callback as plain arguments, so what a retry does is up to the
 * caller.
 */
export const renderCrashScreen = (error: unknown, retry: () => void) => <CrashScreen error={error} onRetry={retry} />
