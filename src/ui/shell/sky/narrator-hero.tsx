/*
 * Lays out the mascot above a heading, a line of text, and optional actions and notes. It holds no
 * state: the caller decides on mood and motion.
 */
import type { ReactNode } from 'react'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import type { MascotMood } from '#ui/components/mascot/moods.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import styles from './sky.module.css'

interface NarratorHeroProps {
  mood: MascotMood
  lead: ReactNode
  line: ReactNode
  actions?: ReactNode
  notes?: ReactNode
  /** The narrator says something once, and doesn't look around. */
  quiet?: boolean
  reducedMotion: boolean
  className?: string | undefined
}

/** The mascot, and what it has to say. */
export const NarratorHero = (props: NarratorHeroProps) => {
  // `line` and `actions` get a styled box, so a caller may pass blocks such as a paragraph;
  // `notes` is drawn bare and brings its own styling.
  const { mood, lead, line, actions, notes, quiet = false, reducedMotion, className } = props
  return (
    <section className={mergeClassNames(styles.hero, className)}>
      <Mascot mood={mood} size={144} reducedMotion={reducedMotion} followPointer={!quiet} />
      <h1>{lead}</h1>
      <div className={styles.line}>{line}</div>
      {actions && <div className={styles.actions}>{actions}</div>}
      {notes}
    </section>
  )
}
