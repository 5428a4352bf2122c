import type { ReactNode } from 'react'

export type ToastVariant = 'info' | 'success' | 'warning' | 'error'

/** `leaves` takes the person elsewhere; the toast has done its work by then. */
export type ToastEffect = 'in-place' | 'leaves'

export interface ToastAction {
  label: string
  emphasis?: 'primary' | 'danger'
  effect?: ToastEffect
  /** The toast stays when the answer is false. */
  onClick: () => unknown
}

export interface ToastItem {
  primary: string
  secondary?: string | undefined
  /** A second line. */
  detail?: string | undefined
  icon?: ReactNode
  tone?: 'danger'
}

/** What a toast is about. The names are shown. */
export interface ToastContext {
  /** The name of the task. */
  task?: string | undefined
  repo?: string | undefined
  branch?: string | undefined
}

export interface ToastOptions {
  title: string
  /** Without one, a toast with a cause says what that says. Null where the title tells it already. */
  message?: string | null | undefined
  /** Somebody else's words, such as the output of a program. */
  quote?: string | undefined
  /** To be run in a terminal. */
  command?: string | undefined
  items?: readonly ToastItem[]
  maxItems?: number
  context?: ToastContext
  actions?: readonly ToastAction[]
  /** A toast with the same id takes the place of the one that is shown. */
  id?: string
  /** In milliseconds; `Infinity` until somebody dismisses it. */
  duration?: number
  /**
   * What a person wrote or said is nowhere else. The toast stays until its own buttons dismiss it, and the page asks before it
   * closes.
   */
  holdsWork?: boolean
  /** Whether a button copies what the toast says, or `copyPayload`. */
  showCopy?: boolean
  copyPayload?: string | undefined
  /** The error that the toast is about. It may say more, and offer a way out. */
  cause?: unknown
  /** How to repeat what failed, for a cause that can be put right. */
  retry?: { run: () => unknown; effect?: ToastEffect }
  /** However the toast went. */
  onDismiss?: () => void
  /** The person dismissed it. */
  onUserDismiss?: () => void
}
