import type { ComponentProps } from 'react'
import { mergeClassNames } from '../class-names.ts'
import { moveFocusByArrow } from '../layers/focusable.ts'
import styles from './toolbar.module.css'

/** The strip of controls on top of a pane. Left and right move between them. */
export const PaneToolbar = ({ className, onKeyDown, ...props }: ComponentProps<'div'>) => (
  <div
    role="toolbar"
    aria-orientation="horizontal"
    {...props}
    className={mergeClassNames(styles.paneToolbar, className)}
    onKeyDown={(event) => {
      onKeyDown?.(event)
      // In a text field the arrows move the cursor.
      if (!(event.target instanceof HTMLInputElement)) moveFocusByArrow(event.currentTarget, event, 'x')
    }}
  />
)
