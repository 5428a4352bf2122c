/*
 * Asks for confirmation before remote access is turned off. It keeps no state and turns nothing
 * off itself: the caller holds `open` and has to close the dialog in its callbacks.
 */
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface TurnOffRemoteAccessDialogProps {
  open: boolean
  onClose: () => void
  onConfirm: () => void
}

export function TurnOffRemoteAccessDialog(props: TurnOffRemoteAccessDialogProps) {
  const t = useTranslation()
  return (
    <ConfirmDialog
      {...props}
      destructive
      title={t('settings.remote.tunnel.turnOffTitle')}
      warning={t('settings.remote.tunnel.turnOffBody')}
      confirmLabel={t('remote.popover.turnOffRemoteAccess')}
    />
  )
}
