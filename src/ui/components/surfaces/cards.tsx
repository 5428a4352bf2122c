/*
 * Draws static surfaces as plain divs: cards, a pane frame and an alert with its title and
 * description. In each, caller props are spread after the defaults, so a caller can replace
 * `data-slot` or the alert's `role`. `className` is taken out first and merged last, so a caller's
 * class adds to the component's own instead of displacing it.
 */
import type { ComponentProps } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './cards.module.css'

export const Card = ({ className, ...props }: ComponentProps<'div'>) => (
  <div data-slot="card" {...props} className={mergeClassNames(styles.card, className)} />
)

export interface PaneCardProps extends ComponentProps<'div'> {
  /**
   * `none` adds no class of its own: only `raised` is looked up in the styles.
   */
  surface?: 'none' | 'raised'
}

/** The frame of a pane. Docking layouts take its borders and background away by its `data-slot`. @uncalled */
export const PaneCard = ({ surface = 'none', className, ...props }: PaneCardProps) => (
  <div
    data-slot="pane-card"
    {...props}
    className={mergeClassNames(styles.pane, surface === 'raised' && styles.raised, className)}
  />
)

export interface AlertProps extends ComponentProps<'div'> {
  /**
   * Changes the look only. Both variants keep `role="alert"`.
   */
  variant?: 'default' | 'destructive'
}

/** `<Alert variant="destructive"><CircleAlert /><AlertTitle>…</AlertTitle><AlertDescription>…</AlertDescription></Alert>` */
export const Alert = ({ variant = 'default', className, ...props }: AlertProps) => (
  <div
    data-slot="alert"
    role="alert"
    {...props}
    className={mergeClassNames(styles.alert, variant === 'destructive' && styles.destructive, className)}
  />
)

export const AlertTitle = ({ className, ...props }: ComponentProps<'div'>) => (
  <div data-slot="alert-title" {...props} className={mergeClassNames(styles.alertTitle, className)} />
)

export const AlertDescription = ({ className, ...props }: ComponentProps<'div'>) => (
  <div data-slot="alert-description" {...props} className={mergeClassNames(styles.alertDescription, className)} />
)
