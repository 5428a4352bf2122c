import { toast as store, type ToastT } from 'sonner'
import { errorMessage } from '#common/text/error-message.ts'
import { holdUnsavedWork } from '#ui/foundation/unsaved-work.ts'
import { formatContext } from './toast-context-line.tsx'
import type { ToastItem, ToastOptions, ToastVariant } from './toast-options.ts'
import { ToastView } from './toast-view.tsx'

export type { ToastContext, ToastOptions } from './toast-options.ts'

const variantDefaults: Readonly<Record<ToastVariant, { duration: number; showCopy: boolean }>> = {
  info: { duration: 6_000, showCopy: false },
  success: { duration: 4_000, showCopy: false },
  warning: { duration: 10_000, showCopy: false },
  error: { duration: 20_000, showCopy: true },
}

let lastKey = 0
/** Toasts that the program ends, and not the person. */
const dismissedByCode = new Set<string>()

/** Under which id the store has a toast. One that is on its way out would take the next one of its id along. */
const storeIds = new Map<string, string>()
const storeIdOf = (id: string) => storeIds.get(id) ?? id
const leave = (id: string, storeId: string) => {
  if (storeIdOf(id) === storeId) storeIds.set(id, `${id}-${(lastKey += 1)}`)
}

/** What each toast of the store says now. */
const latest = new Map<string, ToastOptions>()

/** For each toast in the store, how to say that it holds no work any more. */
const holds = new Map<string, () => void>()
function holdWork(storeId: string, hasWork = false): void {
  holds.get(storeId)?.()
  if (hasWork) holds.set(storeId, holdUnsavedWork())
  else holds.delete(storeId)
}

type CauseFormatter = (options: ToastOptions) => ToastOptions
let formatCause: CauseFormatter | undefined

/** Lets toasts say more about their cause. Answers the function that takes the formatter away. */
export function installCauseFormatter(formatter: CauseFormatter): () => void {
  formatCause = formatter
  return () => {
    if (formatCause === formatter) formatCause = undefined
  }
}

function explainCause(given: ToastOptions): ToastOptions {
  const options = given.message === undefined ? { ...given, message: errorMessage(given.cause) } : given
  return formatCause?.(options) ?? options
}

/** Answers the toast's id. */
export function showToast(variant: ToastVariant, given: ToastOptions): string {
  const options = given.cause === undefined ? given : explainCause(given)
  const defaults = variantDefaults[variant]
  const id = options.id ?? `toast-${(lastKey += 1)}`
  const storeId = storeIdOf(id)
  dismissedByCode.delete(storeId)
  latest.set(storeId, options)
  holdWork(storeId, options.holdsWork)
  const leaving = () => {
    latest.delete(storeId)
    holdWork(storeId)
    if (options.id !== undefined) leave(id, storeId)
  }
  store.custom(
    () => (
      <ToastView
        {...options}
        variant={variant}
        copyPayload={options.copyPayload ?? describeToast(options)}
        showCopy={options.showCopy ?? defaults.showCopy}
        dismiss={() => {
          // An action that failed again may have told so in the place of its own toast.
          if (latest.get(storeId) !== options) return
          leaving()
          store.dismiss(storeId)
        }}
      />
    ),
    {
      id: storeId,
      duration: options.holdsWork ? Infinity : (options.duration ?? defaults.duration),
      dismissible: !options.holdsWork,
      onAutoClose() {
        leaving()
        options.onDismiss?.()
      },
      onDismiss() {
        leaving()
        options.onDismiss?.()
        if (!dismissedByCode.delete(storeId)) options.onUserDismiss?.()
      },
    },
  )
  return id
}

/** What the window tells a person in passing: `toast.error({ title, cause })`. */
export const toast = {
  info: (options: ToastOptions) => showToast('info', options),
  success: (options: ToastOptions) => showToast('success', options),
  warning: (options: ToastOptions) => showToast('warning', options),
  error: (options: ToastOptions) => showToast('error', options),
  dismiss(id: string): void {
    if (!toast.get(id)) return
    const storeId = storeIdOf(id)
    dismissedByCode.add(storeId)
    leave(id, storeId)
    store.dismiss(storeId)
  },
  get: (id: string): ToastT | undefined =>
    store.getToasts().find((shown): shown is ToastT => shown.id === storeIdOf(id)),
}

const describeToast = ({ title, context, items, message, quote, command }: ToastOptions): string =>
  [title, context && formatContext(context), items?.map(describeItem).join('\n'), message, quote, command]
    .filter(Boolean)
    .join('\n\n')

const describeItem = ({ primary, secondary, detail }: ToastItem) =>
  [[primary, secondary].filter(Boolean).join(' '), detail].filter(Boolean).join(': ')
