import type { ReactNode, SubmitEvent } from 'react'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import styles from '../dialogs.module.css'

interface GitHubDialogProps {
  title: string
  opener: HTMLElement | null
  /** A write that is under way is waited for. */
  busy: boolean
  onClose: () => void
  onSubmit: () => void
  children: ReactNode
}

/** A form whose closing gives the focus back to what opened it. */
export function GitHubDialog({ title, opener, busy, onClose, onSubmit, children }: GitHubDialogProps) {
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (!busy) onSubmit()
  }
  return (
    <Dialog open onOpenChange={(open) => !open && !busy && onClose()}>
      <DialogContent
        aria-describedby={undefined}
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
