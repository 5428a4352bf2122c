import { useState, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDeleteSession } from '../actions/lifecycle.ts'

/** Deletes a session once the person has confirmed it. The caller draws `dialog`. */
export function useSessionDeletion({ id: sessionId, worktreePath: cwd }: SessionRecord): {
  isPending: boolean
  requestDeletion: () => void
  dialog: ReactNode
} {
  const t = useTranslation()
  const [isAsking, setAsking] = useState(false)
  const { isPending, mutate } = useDeleteSession()
  const close = () => setAsking(false)
  return {
    isPending,
    requestDeletion: () => setAsking(true),
    dialog: (
      <ConfirmDialog
        open={isAsking}
        destructive
        title={t('session.deleteConfirm.title')}
        description={t('session.deleteConfirm.body')}
        confirmLabel={t('common.delete')}
        pending={isPending}
        onConfirm={() => mutate({ sessionId, cwd }, { onSettled: close })}
        onClose={close}
      />
    ),
  }
}
