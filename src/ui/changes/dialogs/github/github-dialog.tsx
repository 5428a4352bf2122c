import { useEffect, useState, type ReactNode, type SubmitEvent } from 'react'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { holdUnsavedWork } from '#ui/foundation/unsaved-work.ts'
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

/** A form that gives the focus back to what opened it, and asks before it forgets what was written. */
export function GitHubDialog({ title, opener, busy, edited = false, onClose, onSubmit, children }: GitHubDialogProps) {
  const t = useTranslation()
  const [isAsking, setAsking] = useState(false)
  useEffect(() => (edited ? holdUnsavedWork() : undefined), [edited])
  const close = () => {
    if (busy) return
    if (edited) setAsking(true)
    else onClose()
  }
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (!busy) onSubmit()
  }
  return (
    <Dialog open onOpenChange={(open) => !open && close()}>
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
        <ConfirmDialog
          open={isAsking}
          destructive
          title={t('githubPullRequests.discardTitle')}
          description={t('githubPullRequests.discardBody')}
          confirmLabel={t('githubPullRequests.discard')}
          onConfirm={onClose}
          onClose={() => setAsking(false)}
        />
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
