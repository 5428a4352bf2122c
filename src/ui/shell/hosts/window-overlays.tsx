import { useMutation } from '@tanstack/react-query'
import { useId, useLayoutEffect, useRef } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { BootSky } from '#ui/foundation/start/boot-fallback.tsx'
import styles from './hosts.module.css'

const showInTopLayer = (element: HTMLElement | null) => element?.showPopover()

/** The sky over the whole window, by which the window can be moved. */
export const WindowDragBackdrop = () => (
  <div ref={showInTopLayer} popover="manual" aria-hidden data-slot="window-drag-backdrop" className={styles.cover}>
    <BootSky />
  </div>
)

interface CancelOverlayProps {
  title: string
  body: string
  note?: string
  onCancel: () => void
  cancelPending: boolean
  autoFocusCancel?: boolean
}

/** Covers the window while it waits for something that the person may give up. */
export function CancelOverlay({
  title,
  body,
  note,
  onCancel,
  cancelPending,
  autoFocusCancel = false,
}: CancelOverlayProps) {
  const t = useTranslation()
  const titleId = useId()
  const cancel = useRef<HTMLButtonElement>(null)
  useLayoutEffect(() => {
    if (autoFocusCancel) cancel.current?.focus()
  }, [autoFocusCancel])
  return (
    <div data-slot="cancel-overlay" className={styles.cover}>
      <section aria-labelledby={titleId} className={styles.message}>
        <h1 id={titleId}>{title}</h1>
        <p role="status">{body}</p>
        {note && <small>{note}</small>}
        <Button ref={cancel} variant="ghost" loading={cancelPending} onClick={onCancel}>
          {t('common.cancel')}
        </Button>
      </section>
    </div>
  )
}

export function ConnectingCancelOverlay() {
  const t = useTranslation()
  const remote = getHostBridge()?.remote
  const isAgain = useBackendClient().connection?.state() === 'reconnecting'
  const cancel = useMutation({ mutationFn: async () => (await remote?.cancelConnect?.()) ?? false })
  const name = remote?.connection?.name
  return (
    <CancelOverlay
      title={name ? t('topbar.connecting.title', { name }) : t('topbar.connecting.titleUnnamed')}
      body={t(isAgain ? 'topbar.connecting.bodyAgain' : 'topbar.connecting.body')}
      onCancel={() => cancel.mutate()}
      cancelPending={cancel.isPending || cancel.data === true}
      autoFocusCancel
    />
  )
}
