/*
 * Puts a confirmation before the discard: `requestDiscard` only opens the dialog, and the request
 * is sent when the person confirms.
 */
import { useState, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDiscardImportedSession } from '../actions/external.ts'

/**
 * Gives a conversation back that was taken over from an agent program and has nothing new yet. The caller draws
 * `dialog`.
 */
export function useDiscardImport({ id: sessionId, worktreePath: cwd }: SessionRecord): {
  isPending: boolean
  requestDiscard: () => void
  dialog: ReactNode
} {
  const t = useTranslation()
  const [isAsking, setAsking] = useState(false)
  const { isPending, mutate } = useDiscardImportedSession()
  // Serves both cancelling and `onSettled`, so the dialog also closes when the request fails.
  const close = () => setAsking(false)
  // `isPending` goes to the caller as well as to the dialog, so a button outside can show the same
  // progress.
  return {
    isPending,
    requestDiscard: () => setAsking(true),
    dialog: (
      <ConfirmDialog
        open={isAsking}
        destructive
        title={t('session.import.discardConfirm.title')}
        description={t('session.import.discardConfirm.body')}
        confirmLabel={t('session.import.discardConfirm.confirm')}
        pending={isPending}
        onConfirm={() => mutate({ sessionId, cwd }, { onSettled: close })}
        onClose={close}
      />
    ),
  }
}
