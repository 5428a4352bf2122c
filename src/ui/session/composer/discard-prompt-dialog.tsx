/*
 * Wraps ConfirmDialog with the texts for discarding a prompt. It is open whenever it is rendered,
 * so the parent shows and hides it.
 */
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface DiscardPromptDialogProps {
  onConfirm: () => void
  onClose: () => void
}

/** Asks before a prompt is discarded that the agent hasn't received. */
export function DiscardPromptDialog({ onConfirm, onClose }: DiscardPromptDialogProps) {
  const t = useTranslation()
  return (
    <ConfirmDialog
      open
      destructive
      title={t('chat.terminalMode.delivery.discardTitle')}
      description={t('chat.terminalMode.delivery.discardTip')}
      confirmLabel={t('chat.terminalMode.delivery.discard')}
      onConfirm={() => {
        // Closing comes first, so the parent has already been told to close if onConfirm throws.
        onClose()
        onConfirm()
      }}
      onClose={onClose}
    />
  )
}
