import { toast as show } from 'sonner'
import { translate } from '#ui/foundation/settings/locale.tsx'

export interface ToastAction {
  label: string
  onClick: () => void
}

export interface ToastOptions {
  title: string
  message?: string | undefined
  /** A toast with the same id takes the place of the one that is shown. */
  id?: string
  durationMs?: number
  action?: ToastAction
  /** A button that copies this text. */
  copyPayload?: string | undefined
  /** What it is about. */
  context?: { taskId?: string | undefined; repoId?: string; worktreeId?: string }
}

function open(kind: 'error' | 'warning' | 'success', { title, message, id, ...options }: ToastOptions): void {
  const { durationMs, action, copyPayload } = options
  const copy = () => void navigator.clipboard.writeText(copyPayload!)
  show[kind](title, {
    ...(id && { id }),
    ...(message && { description: message }),
    ...(durationMs && { duration: durationMs }),
    ...(action && { action }),
    ...(copyPayload && { cancel: { label: translate('contextMenu.copy'), onClick: copy } }),
  })
}

/** What the composer tells a person in passing. Stands in until the window's own toasts are there. */
export const toast = {
  error: (options: ToastOptions) => open('error', options),
  warning: (options: ToastOptions) => open('warning', options),
  success: (options: ToastOptions) => open('success', options),
}
