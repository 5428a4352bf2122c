/*
 * Asks for confirmation and then removes a saved connection by its id, with no cleanup on the
 * host. Success calls onRemoved, and a failure is shown as a toast.
 */
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRemoveConnection } from '#ui/remote/data/actions.ts'

/**
 * Says nothing about the kind of removal, so other dialogs for removing a host can take the same
 * props.
 */
export interface RemovalDialogProps {
  config: ConnectionConfig
  open: boolean
  /**
   * Called for closing the dialog without a removal. A successful one goes to onRemoved alone, so
   * the parent has to take the dialog away there.
   */
  onClose: () => void
  onRemoved: () => void
}

/** For a connection that left nothing anywhere. */
export function RemoveHostDialog({ config: { id, name }, open, onClose, onRemoved }: RemovalDialogProps) {
  const t = useTranslation()
  // While the removal runs, isPending puts the dialog into its pending state.
  const { mutateAsync, isPending } = useRemoveConnection()
  return (
    <ConfirmDialog
      open={open}
      destructive
      pending={isPending}
      title={t('remote.dialog.removeTitle')}
      description={
        <>
          {t('remote.dialog.removeSimpleBodyPrefix')} <strong>{name}</strong>{' '}
          {t('remote.dialog.removeSimpleBodySuffix')} {t('remote.dialog.removeSimpleBodyNote')}
        </>
      }
      confirmLabel={t('remote.dialog.remove')}
      onClose={onClose}
      onConfirm={() =>
        // The dialog goes with the host.
        void mutateAsync(id).then(onRemoved, (err: unknown) =>
          toast.error({ title: t('remote.cleanup.removeFailed', { name }), cause: err }),
        )
      }
    />
  )
}
