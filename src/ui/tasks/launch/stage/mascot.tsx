import type { CSSProperties } from 'react'
import { AppSpinner } from '#ui/components/primitives/status/app-spinner.tsx'
import styles from './launch-stage.module.css'

export type MascotMood = 'thinking' | 'attention' | 'wistful'

export interface MascotProps {
  mood: MascotMood
  /** In pixels. */
  size: number
  reducedMotion: boolean
}

/** The product's mark, until there is a mascot that can show its moods. */
export const Mascot = ({ mood, size, reducedMotion }: MascotProps) => (
  <span
    aria-hidden
    data-mood={mood}
    data-still={reducedMotion || undefined}
    className={styles.mascot}
    style={{ '--mascot-size': `${size}px` } as CSSProperties}
  >
    <AppSpinner size="large" />
  </span>
)

/** A mood that lives by its motion is told by another one where nothing moves. */
export const moodForMotion = (mood: MascotMood, _still: boolean): MascotMood => mood
