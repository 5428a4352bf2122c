import type { ComponentProps, MouseEvent } from 'react'
import { mergeClassNames } from '../class-names.ts'
import { Spinner } from '../status/spinner.tsx'
import styles from './button.module.css'

export type ButtonVariant =
  | 'primary'
  | 'secondary'
  | 'outline'
  | 'ghost'
  | 'plain'
  | 'quiet'
  | 'destructive'
  | 'destructive-outline'
  | 'destructive-ghost'
  | 'brand-outline'

/** 24, 28 and 32 pixels high. */
export type ButtonSize = 'xs' | 'sm' | 'md'

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant
  size?: ButtonSize
  /** A square that holds only a glyph. It needs an `aria-label`; `IconButton` gives it a tooltip too. */
  iconOnly?: boolean
  /** The button keeps its size and its focus, shows a spinner and does nothing. */
  loading?: boolean
}

/**
 * `disabled` takes the button out of the tab order. With `aria-disabled` it stays reachable, so that a tooltip can say
 * why it does nothing.
 */
export function Button({
  variant = 'secondary',
  size = 'md',
  iconOnly = false,
  loading = false,
  type = 'button',
  className,
  onClick,
  children,
  ...props
}: ButtonProps) {
  const isInert = loading || props['aria-disabled'] === true || props['aria-disabled'] === 'true'
  return (
    <button
      {...props}
      type={type}
      aria-disabled={isInert || undefined}
      aria-busy={loading || undefined}
      onClick={isInert ? ignoreClick : onClick}
      className={mergeClassNames(
        styles.button,
        styles[variant],
        styles[size],
        iconOnly && styles.iconOnly,
        loading && styles.loading,
        className,
      )}
    >
      {children}
      {loading && <Spinner className={styles.spinner} />}
    </button>
  )
}

/** Ignores a click, and keeps a form from being sent by it. */
const ignoreClick = (event: MouseEvent) => event.preventDefault()
