import type { ComponentProps, CSSProperties } from 'react'
import { mergeClassNames } from '../class-names.ts'
import styles from './toolbar.module.css'

export interface GhostInsetRowProps extends ComponentProps<'div'> {
  /** The ends where the glyph of a ghost button lines up with the content's edge, and not its padding. */
  bleed?: 'start' | 'end' | 'both'
  /** The room beside the row, in spacing units. */
  gutter?: number
}

export const GhostInsetRow = ({ bleed, gutter = 1, className, style, ...props }: GhostInsetRowProps) => (
  <div
    {...props}
    data-bleed={bleed}
    className={mergeClassNames(styles.ghostInsetRow, className)}
    style={{ '--gutter': gutter, ...style } as CSSProperties}
  />
)
