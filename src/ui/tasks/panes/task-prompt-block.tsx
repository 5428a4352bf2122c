import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './panes.module.css'

/** What the task was begun with, as far as ten lines of it. */
export function TaskPromptBlock({ prompt }: { prompt: string }) {
  const t = useTranslation()
  return (
    <section className={styles.prompt}>
      <h3>{t('dashboard.preview.promptAria')}</h3>
      <p>{prompt}</p>
    </section>
  )
}
