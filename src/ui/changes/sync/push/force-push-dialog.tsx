/*
 * Words the confirmation for a forced push and leaves the buttons to `ConfirmDialog`. It pushes
 * nothing itself: the caller acts in `onConfirm` and controls `open`.
 */
import type { PushForceRequiredData } from '#common/git/error-codes.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface ForcePushDialogProps extends PushForceRequiredData {
  open: boolean
  /** The branches differ because Orvane has rebased this one. */
  rebased?: boolean
  pending?: boolean
  onClose: () => void
  onConfirm: () => void
}

/** Asks before a push that replaces the remote branch. */
export function ForcePushDialog({ branch, ahead, behind, rebased = false, ...dialog }: ForcePushDialogProps) {
  const t = useTranslation()
  return (
    <ConfirmDialog
      {...dialog}
      destructive
      title={t('git.forcePush.title')}
      description={
        <>
          <strong>{branch}</strong>
          {t(rebased ? 'git.forcePush.rebasedBodySuffix' : 'git.forcePush.bodySuffix', { ahead, behind })}
        </>
      }
      warning={t('git.forcePush.warning')}
      confirmLabel={t('git.forcePush.confirm')}
    />
  )
}
