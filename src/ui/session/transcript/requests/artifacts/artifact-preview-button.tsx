/*
 * Asks the backend to open a preview for one tool call and shows the resulting address in a dialog
 * with a frame. The address is the only state: setting it opens the dialog, and closing the dialog
 * clears it, so the next press asks for a new one. The frame's sandbox lets scripts and forms run
 * but leaves out the same-origin permission, so the page gets an opaque origin.
 */
import { useMutation } from '@tanstack/react-query'
import { Eye } from 'lucide-react'
import { useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { artifactPreviewUrl } from '#ui/session/transcript/rows/content/artifact-preview.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import styles from './artifact-rows.module.css'

/** Opens a page that an agent has made, from its files on this machine. */
export function ArtifactPreviewButton({ call, name }: { call: ToolCallEntry; name: string }) {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const [address, setAddress] = useState<string | null>(null)
  const { isPending, mutate } = useMutation({
    mutationFn: () => agent.openArtifactPreview(call.sessionId, call.toolCallId),
    // A preview that can't be opened also arrives here, as a status other than `ok`. That status
    // becomes the end of the message key, so a new one needs its own message.
    onSuccess(opened) {
      if (opened.status === 'ok') {
        setAddress(artifactPreviewUrl(getHostBridge()?.bindingKind, opened.capability, opened.fileName))
      } else toast.error({ title: t(`chat.artifact.preview.${opened.status}`) })
    },
    // Only a call that throws ends up here. It has no status, so it shares the message for
    // `refused`.
    onError: (cause) => toast.error({ title: t('chat.artifact.preview.refused'), cause }),
  })
  return (
    <>
      <Button variant="ghost" size="xs" loading={isPending} onClick={() => mutate()}>
        <Eye aria-hidden />
        {t('chat.artifact.preview.open')}
      </Button>
      {address && (
        <Dialog open onOpenChange={(open) => !open && setAddress(null)}>
          <DialogContent aria-describedby={undefined} className={styles.preview}>
            <DialogHeader>
              <DialogTitle>{name}</DialogTitle>
            </DialogHeader>
            <iframe src={address} title={name} sandbox="allow-scripts allow-forms" />
          </DialogContent>
        </Dialog>
      )}
    </>
  )
}
