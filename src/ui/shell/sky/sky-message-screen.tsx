import type { ReactNode } from 'react'
import { useReducedMotion } from '#ui/components/primitives/use-reduced-motion.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { SkyField } from '#ui/foundation/start/sky-field.tsx'
import { NarratorHero } from './narrator-hero.tsx'
import styles from './sky.module.css'

interface SkyMessageScreenProps {
  title: string
  body: string
  /** What goes on meanwhile. */
  note?: string | undefined
  action?: ReactNode
  /** Lies along the top of the window. */
  strip?: ReactNode
}

/** Stands in the place of a page that can't be shown, and says what to do. The window can be moved by it. */
export function SkyMessageScreen({ title, body, note, action, strip }: SkyMessageScreenProps) {
  const reducedMotion = useReducedMotion()
  return (
    <div
      role="status"
      data-slot="sky-message-screen"
      className={mergeClassNames(styles.screen, !reducedMotion && 'sky-live')}
    >
      <div className={styles.behind}>
        <SkyField />
      </div>
      {strip}
      <NarratorHero
        quiet
        mood="idle"
        lead={title}
        line={<p>{body}</p>}
        reducedMotion={reducedMotion}
        actions={action}
        notes={
          note && (
            <p role="status" aria-live="polite" className={styles.note}>
              {note}
            </p>
          )
        }
      />
    </div>
  )
}
