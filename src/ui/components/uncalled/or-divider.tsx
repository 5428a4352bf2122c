/*
 * Draws a translated text between two lines. The lines are hidden from assistive technology, so
 * that only the text between them is read out.
 */
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './or-divider.module.css'

/** Between two ways to do one thing. */
export function OrDivider({ className }: { className?: string }) {
  const t = useTranslation()
  return (
    <div data-slot="or-divider" className={mergeClassNames(styles.divider, className)}>
      <span aria-hidden className={styles.line} />
      {t('onboarding.guided.choose.or')}
      <span aria-hidden className={styles.line} />
    </div>
  )
}
