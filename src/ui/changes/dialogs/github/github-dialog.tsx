import type { ReactNode, SubmitEvent } from 'react'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { useDiscardQuestion } from '#ui/components/primitives/dialog/discard-question.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../dialogs.module.css'

interface GitHubDialogProps {
  title: string
  opener: HTMLElement | null
  /** A write that is under way is waited for. */
  busy: boolean
  /** Something was written that would be lost. */
  edited?: boolean
  onClose: () => void
  onSubmit: () => void
  children: ReactNode
}

/**
 * A form that gives the focus back to what opened it, and asks before it forgets what was written. The keyboard begins at
 * what has `data-first-focus`, or else with the first field.
 */
export function GitHubDialog({ title, opener, busy, edited = false, onClose, onSubmit, children }: GitHubDialogProps) {
  const t = useTranslation()
  const { close, question } = useDiscardQuestion({
    edited,
    goesWithPage: false,
    description: t('githubPullRequests.discardBody'),
    onClose,
  })
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (!busy) onSubmit()
  }
  return (
    <Dialog open onOpenChange={(open) => !open && !busy && close()}>
      <DialogContent
        aria-describedby={undefined}
        onOpenAutoFocus={(event) => {
          // Once it is open, so that the focus stays here when the dialog before this one gives it back.
          const first =
            event.currentTarget instanceof Element && event.currentTarget.querySelector('[data-first-focus]')
          if (!(first instanceof HTMLElement)) return
          event.preventDefault()
          first.focus()
        }}
        onCloseAutoFocus={(event) => {
          if (!opener?.isConnected) return
          event.preventDefault()
          opener.focus()
        }}
      >
        <form className={styles.form} onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>{title}</DialogTitle>
          </DialogHeader>
          {children}
        </form>
        {question}
      </DialogContent>
    </Dialog>
  )
}

/** Why the last try failed. */
export const WriteFailure = ({ text }: { text: string | undefined }) =>
  text === undefined ? null : (
    <p role="alert" className={styles.failure}>
      {text}
    </p>
  )
