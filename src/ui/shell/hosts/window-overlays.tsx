/*
 * Draws the layers that lie over the whole window: a plain sky, and a cover with a title that can
 * carry a message and a cancel button. Each does its work in a ref callback when its element
 * appears. A cover marks what lies outside it and is counted in coverCount for as long as it is
 * mounted.
 */
import { useId, useLayoutEffect, useRef, type ReactNode } from 'react'
import { markOutsideCover } from '#ui/components/primitives/layers/cover-marks.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SkyField } from '#ui/foundation/start/sky-field.tsx'
import { coverCount } from '../commands/app-command.ts'
import { SkyBackdrop } from '../sky/sky-backdrop.tsx'
import styles from './hosts.module.css'

/**
 * React passes null when the element leaves. The function stands outside the component so that its
 * identity is stable; a new one at each render would open an already open popover again.
 */
const showInTopLayer = (element: HTMLElement | null) => element?.showPopover()

/** The sky over the whole window, by which the window can be moved. */
export const WindowDragBackdrop = () => (
  <div ref={showInTopLayer} popover="manual" aria-hidden data-slot="window-drag-backdrop" className={styles.cover}>
    <SkyBackdrop className={styles.sky} />
  </div>
)

function coverPage(cover: HTMLElement | null) {
  if (!cover) return
  const uncover = markOutsideCover(cover)
  // A count and not a flag, because covers can overlap: with two of them, the first to leave takes
  // it from 2 to 1, and the page still counts as covered.
  coverCount.set(coverCount.read() + 1)
  // React runs this when the element is removed, so each cover takes back its own mark and its own
  // count.
  return () => {
    uncover()
    coverCount.set(coverCount.read() - 1)
  }
}

/** Stands over the whole window, and says why it can't be used now. */
export function WindowCover({ title, slot, children }: { title: string; slot: string; children: ReactNode }) {
  const titleId = useId()
  return (
    <div ref={coverPage} data-slot={slot} className={styles.cover}>
      <SkyField />
      <section aria-labelledby={titleId} className={styles.message}>
        <h1 id={titleId}>{title}</h1>
        {children}
      </section>
    </div>
  )
}

interface CancelOverlayProps {
  title: string
  body: string
  note?: string | undefined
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
  const cancel = useRef<HTMLButtonElement>(null)
  // Runs before the browser paints, so the button has the focus as soon as the overlay is visible.
  useLayoutEffect(() => {
    if (autoFocusCancel) cancel.current?.focus()
  }, [autoFocusCancel])
  return (
    <WindowCover title={title} slot="cancel-overlay">
      <p role="status">{body}</p>
      {note && <small>{note}</small>}
      <Button ref={cancel} variant="ghost" loading={cancelPending} onClick={onCancel}>
        {t('common.cancel')}
      </Button>
    </WindowCover>
  )
}
