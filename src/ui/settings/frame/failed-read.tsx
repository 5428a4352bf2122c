import { useTransition } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '#ui/components/settings/open-rows.module.css'

/** Stands where a page would show what could not be read, and reads it again. */
export function FailedRead({ error, retry }: { error: Error; retry: () => Promise<unknown> }) {
  const t = useTranslation()
  const [isReading, read] = useTransition()
  return (
    <div className={styles.failed}>
      <p role="alert">{error.message}</p>
      <Button
        size="sm"
        loading={isReading}
        onClick={() =>
          read(async () => {
            await retry()
          })
        }
      >
        {t('settings.readAgain')}
      </Button>
    </div>
  )
}
