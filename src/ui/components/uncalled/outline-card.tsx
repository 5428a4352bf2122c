/*
 * A styled `div` that passes its other props on. They may replace `data-slot`, but a given
 * `className` is merged with the card's own.
 */
import type { ComponentProps } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './outline-card.module.css'

export interface OutlineCardProps extends ComponentProps<'div'> {
  /** It answers the pointer. */
  interactive?: boolean
}

export const OutlineCard = ({ interactive = false, className, ...props }: OutlineCardProps) => (
  <div
    data-slot="outline-card"
    {...props}
    className={mergeClassNames(styles.card, interactive && styles.interactive, className)}
  />
)
