/*
 * Frames a note with an icon, a triangle for a warning and an info sign otherwise. The icon is
 * hidden from screen readers, so the words have to carry the warning themselves.
 */
import { Info, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import styles from './system-row.module.css'

export const SystemNote = ({ isWarning = false, children }: { isWarning?: boolean; children: ReactNode }) => (
  <div data-slot="system-note" className={mergeClassNames(styles.note, isWarning && styles.warning)}>
    {isWarning ? <TriangleAlert aria-hidden className={iconClass()} /> : <Info aria-hidden className={iconClass()} />}
    <div className={styles.words}>{children}</div>
  </div>
)
