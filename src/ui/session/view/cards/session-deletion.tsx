import { useState, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDeleteSession } from '../actions/lifecycle.ts'

export interface SessionToDelete {
  id: string
  /** The session's name, where the person can't see which one is meant. */
  label?: string
  cwd?: string
}

interface SessionDeletionDialogProps {
  session: SessionToDelete | null
  onClose: () => void
}

/** Asks before it deletes a session. */
export function SessionDeletionDialog({ session, onClose }: SessionDeletionDialogProps) {
  const t = useTranslation()
  const { isPending, mutate } = useDeleteSession()
  // The dialog keeps the last session while it fades out.
  const [shown, setShown] = useState(session)
  if (session && session !== shown) setShown(session)

  function remove() {
    if (!session) return
    const { id: sessionId, cwd } = session
    const variables = { sessionId, ...(cwd !== undefined && { cwd }) }
    mutate(variables, { onSettled: onClose })
  }
  return (
    <ConfirmDialog
      open={session !== null}
      destructive
      title={
        shown?.label ? t('session.deleteConfirm.titleNamed', { name: shown.label }) : t('session.deleteConfirm.title')
      }
      description={t('session.deleteConfirm.body')}
      confirmLabel={t('common.delete')}
      pending={isPending}
      onConfirm={remove}
      onClose={onClose}
    />
  )
}

/** Deletes the session that a view shows. The caller draws `dialog`. */
export function useSessionDeletion({ id, worktreePath: cwd }: SessionRecord): {
  requestDeletion: () => void
  dialog: ReactNode
} {
  const [isAsking, setAsking] = useState(false)
  return {
    requestDeletion: () => setAsking(true),
    dialog: <SessionDeletionDialog session={isAsking ? { id, cwd } : null} onClose={() => setAsking(false)} />,
  }
}
