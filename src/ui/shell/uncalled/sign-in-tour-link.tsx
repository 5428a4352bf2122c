/*
 * Renders a link that opens a tour in a new tab: a poster with a play mark, beside two translated
 * texts.
 */
import { Play } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../gate/gate.module.css'

export interface Tour {
  href: string
  /** A theme's thumbnail. */
  poster: ReactNode
}

/**
 * The caller's props are spread after `target` and `rel`, so they can replace those two, while
 * `className` is merged with the link's own class.
 */
export function SignInTourLink({ poster, className, ...props }: ComponentProps<'a'> & Tour) {
  const t = useTranslation()
  return (
    <a target="_blank" rel="noreferrer" {...props} className={mergeClassNames(styles.tour, className)}>
      <span aria-hidden className={styles.poster}>
        {poster}
        <span className={styles.play}>
          <Play />
        </span>
      </span>
      <span>
        <strong>{t('auth.signIn.tour')}</strong>
        {t('auth.signIn.tourDetail')}
      </span>
    </a>
  )
}
