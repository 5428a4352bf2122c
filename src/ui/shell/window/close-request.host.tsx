/*
 * Holds the id of the desktop's pending close request, and shows the dialog for as long as there
 * is one. Either way out of the dialog clears the id and sends the decision back under it.
 */
import { useEffect, useState } from 'react'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'

const ConfirmDialog = trackLazyResidency(
  () => import('#ui/components/primitives/dialog/confirm-dialog.tsx'),
  'ConfirmDialog',
)

/** Asks before a window closes with work that is not saved. */
function CloseRequestHost() {
  const t = useTranslation()
  const [requestId, setRequestId] = useState<number>()
  // What the subscription returns becomes the effect's cleanup. Without a host bridge nothing is
  // subscribed.
  useEffect(() => getHostBridge()?.window?.onCloseRequest?.((request) => setRequestId(request.requestId)), [])
  // Compared with undefined, so a request with id 0 still opens the dialog.
  if (requestId === undefined) return null

  const answer = (close: boolean) => {
    // Closes the dialog; the closure still holds the id for the answer below.
    setRequestId(undefined)
    getHostBridge()?.window?.answerCloseRequest?.(requestId, close)
  }
  return (
    <ConfirmDialog
      open
      showsOverCovers
      destructive
      title={t('window.unsaved.message')}
      description={t('window.unsaved.detail')}
      confirmLabel={t('window.unsaved.close')}
      onConfirm={() => answer(true)}
      onClose={() => answer(false)}
    />
  )
}

export default {
  windows: ['main', 'overlay', 'launcher'],
  gates: 'outside',
  Component: CloseRequestHost,
} satisfies HostSlot
