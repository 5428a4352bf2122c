/*
 * Draws one toast from its options and runs its buttons. `ToastView` leaves out each optional part
 * that is missing or empty, and hands `dismiss` to the close button and to each action. An action
 * button waits for its own handler before it decides whether the toast goes, while the copy button
 * leaves the toast where it is.
 */
import { Check, CircleAlert, CircleCheck, Copy, Info, TriangleAlert, X } from 'lucide-react'
import { useState } from 'react'
import { AnswerButton } from '#ui/components/primitives/button/answer-button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useCopiedFlag } from '#ui/components/primitives/clipboard/use-copied-flag.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ToastContextLine } from './toast-context-line.tsx'
import { ToastItemList } from './toast-item-list.tsx'
import type { ToastAction, ToastOptions, ToastVariant } from './toast-options.ts'
import styles from './toasts.module.css'

const icons = { info: Info, success: CircleCheck, warning: TriangleAlert, error: CircleAlert }

export interface ToastViewProps extends ToastOptions {
  variant: ToastVariant
  copyPayload: string
  showCopy: boolean
  dismiss: () => void
}

export function ToastView({ variant, title, message, quote, command, context, dismiss, ...props }: ToastViewProps) {
  const t = useTranslation()
  const Icon = icons[variant]
  // Missing lists count as empty, so the length checks below need no other guard. A `maxItems` of
  // 0 isn't passed on, and the list then shows all items.
  const { items = [], maxItems, actions = [] } = props
  return (
    <div className={styles.toast} data-variant={variant} role={variant === 'error' ? 'alert' : undefined}>
      <Icon aria-hidden className={styles.icon} />
      <div className={styles.text}>
        <p className={styles.title}>{title}</p>
        {context && <ToastContextLine context={context} />}
        {message && <p className={styles.message}>{message}</p>}
        {items.length > 0 && <ToastItemList items={items} {...(maxItems && { maxItems })} />}
        {quote && <blockquote className={styles.quote}>{quote}</blockquote>}
        {command && <code className={styles.quote}>{command}</code>}
        {actions.length > 0 && (
          <div className={styles.actions}>
            {actions.map((action, index) => (
              <ActionButton key={index} action={action} dismiss={dismiss} />
            ))}
          </div>
        )}
      </div>
      <div className={styles.controls}>
        {props.showCopy && <ToastCopyButton text={props.copyPayload} />}
        <IconButton label={t('toast.dismiss')} size="xs" onClick={dismiss}>
          <X aria-hidden />
        </IconButton>
      </div>
    </div>
  )
}

/**
 * `none` stands for an action without an emphasis.
 */
const variantOf = { primary: 'primary', danger: 'destructive-outline', none: 'secondary' } as const

/**
 * Each button has its own running state, so one that waits doesn't show its neighbours as loading.
 */
function ActionButton({ action, dismiss }: { action: ToastAction; dismiss: () => void }) {
  const [isRunning, setRunning] = useState(false)
  const run = async () => {
    setRunning(true)
    try {
      // Only a strict `false` keeps the toast: a handler that returns nothing dismisses it. A
      // handler that throws or rejects skips `dismiss` as well, and `finally` still ends the
      // loading state.
      if ((await action.onClick()) !== false) dismiss()
    } finally {
      setRunning(false)
    }
  }
  return (
    <AnswerButton
      size="xs"
      variant={variantOf[action.emphasis ?? 'none']}
      loading={isRunning}
      onClick={() => void run()}
    >
      {action.label}
    </AnswerButton>
  )
}

function ToastCopyButton({ text }: { text: string }) {
  const t = useTranslation()
  const flag = useCopiedFlag()
  // This stands after both hooks, so that their order is the same whether or not the button is
  // drawn.
  if (!flag.available) return null
  return (
    <IconButton label={t(flag.copied ? 'toast.copied' : 'toast.copy')} size="xs" onClick={() => void flag.copy(text)}>
      {flag.copied ? <Check aria-hidden /> : <Copy aria-hidden />}
    </IconButton>
  )
}
