import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './check-mark.module.css'

export type Checked = boolean | 'mixed'

export interface CheckMarkProps {
  checked: Checked
  size?: 'md' | 'sm'
  /** For a box without a fill: the bar takes the fill's colour itself. */
  hollow?: boolean
}

export function CheckMark({ checked, size = 'md', hollow = false }: CheckMarkProps) {
  if (!checked) return null
  const isHollowBar = hollow && checked === 'mixed'
  return (
    <svg
      aria-hidden
      viewBox="0 0 12 12"
      fill="none"
      strokeWidth={2}
      className={mergeClassNames(styles.mark, styles[size], isHollowBar && styles.hollow)}
    >
      {checked === 'mixed' ? (
        <rect {...getBar(size, hollow)} fill="currentColor" />
      ) : (
        <path d="M2.5 6 5 8.5 9.5 3.5" stroke="currentColor" strokeLinecap="round" strokeLinejoin="round" />
      )}
    </svg>
  )
}

function getBar(size: 'md' | 'sm', hollow: boolean) {
  if (size === 'sm') return { x: 1.5, y: 4.5, width: 9, height: 3, rx: 1.5 }
  return hollow
    ? { x: 1.2, y: 4.5, width: 9.6, height: 3, rx: 1.5 }
    : { x: 1.2, y: 4.8, width: 9.6, height: 2.4, rx: 1.2 }
}

export interface CheckboxBoxProps {
  checked: Checked
  size?: 'md' | 'sm'
  hollow?: boolean
  className?: string | undefined
}

/** What a checkbox looks like. Whoever it belongs to says what it is. */
export const CheckboxBox = ({ checked, size = 'md', hollow = false, className }: CheckboxBoxProps) => (
  <span
    aria-hidden
    className={mergeClassNames(
      styles.box,
      styles[`box-${size}`],
      checked !== false && !hollow && styles.filled,
      className,
    )}
  >
    <CheckMark checked={checked} size={size} hollow={hollow} />
  </span>
)

/** Stands where a checkbox would, when what is chosen partly would be lost. @uncalled */
export const DangerMixedMark = () => (
  <span aria-hidden className={mergeClassNames(styles.box, styles.danger)}>
    <CheckMark checked="mixed" size="sm" />
  </span>
)
