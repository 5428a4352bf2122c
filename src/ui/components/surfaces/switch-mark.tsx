import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './switch-mark.module.css'

/** What a switch looks like. Whoever it belongs to says what it is. */
export const SwitchMark = ({ checked }: { checked: boolean }) => (
  <span aria-hidden className={mergeClassNames(styles.track, checked && styles.on)} />
)
