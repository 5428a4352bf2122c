/*
 * Wraps its children in a Radix dialog that is open for as long as it is mounted, so closing means
 * that the owner stops rendering it after `onClose`. One element is shared through `surface`: the
 * focus handling asks whether it holds the focus, and the resize handles work on it. The width
 * comes in through `layout` and goes onto the element unless the overlay is maximized; the handles
 * get the functions for new widths from the same object.
 */
import * as Toolkit from '@radix-ui/react-dialog'
import { useRef, type ReactNode, type RefObject } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { DialogOverlay } from '#ui/components/primitives/dialog/dialog.tsx'
import { useFocusReturn } from '#ui/components/primitives/layers/focus-return.tsx'
import { useLayerContainer } from '#ui/components/primitives/layers/layer-contexts.ts'
import { LayerSurroundings } from '#ui/components/primitives/layers/layer-surroundings.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { OverlayResizeHandles } from '#ui/components/resize/overlay-resize-handles.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './overlay-frame.module.css'

export interface OverlayFrameProps {
  /** The name that is read out. */
  label: string
  maximized: boolean
  /** What `useFileViewerLayout` answers. */
  layout: {
    /**
     * With null no inline width is set, and the stylesheet decides.
     */
    widthPx: number | null
    previewWidth: (px: number) => void
    commitWidth: (px: number) => void
    resetWidth: () => void
  }
  /** Answers whether Escape was for something inside; otherwise it closes the overlay. */
  onEscape: () => boolean
  onClose: () => void
  /** Gets the focus first; without one, whatever is inside takes it itself. */
  initialFocus?: RefObject<HTMLElement | null>
  /** Gives the focus back where the element that had it isn't known any more. */
  restoreFocus?: () => void
  children: ReactNode
}

const leastWidthPx = 800

/** A viewer that lies over the page: it has the focus, can be made wider, and can fill the window. */
export function OverlayFrame({
  label,
  maximized,
  layout,
  onEscape,
  onClose,
  initialFocus,
  restoreFocus,
  children,
}: OverlayFrameProps) {
  const t = useTranslation()
  const focusReturn = useFocusReturn()
  const surface = useRef<HTMLDivElement>(null)
  const { widthPx, previewWidth, commitWidth, resetWidth } = layout
  // The minimum only goes to the resize handles; a smaller `widthPx` is still applied as it is.
  const width = { px: widthPx, minPx: leastWidthPx, preview: previewWidth, commit: commitWidth, reset: resetWidth }
  return (
    <Toolkit.Root open onOpenChange={(open) => !open && onClose()}>
      <LayerSurroundings>
        <Toolkit.Portal container={useLayerContainer()}>
          <DialogOverlay />
          <Toolkit.Content
            ref={(element) => {
              surface.current = element
              focusReturn.attach(element)
            }}
            aria-describedby={undefined}
            data-code-keys=""
            className={mergeClassNames(styles.surface, maximized && styles.maximized)}
            style={maximized || widthPx === null ? undefined : { width: widthPx }}
            onEscapeKeyDown={(event) => {
              // Radix closes on Escape unless the event is prevented, so a true answer keeps the
              // overlay open. `onEscape` isn't asked when something has already prevented the
              // event.
              if (!event.defaultPrevented && onEscape()) event.preventDefault()
            }}
            onInteractOutside={(event) => event.preventDefault()}
            onOpenAutoFocus={(event) => {
              // Without this, Radix would move the focus to the first tabbable element inside.
              event.preventDefault()
              // A child that took the focus while mounting keeps it.
              if (surface.current?.contains(document.activeElement)) return
              ;(initialFocus?.current ?? surface.current)?.focus({ preventScroll: true })
            }}
            onCloseAutoFocus={(event) => {
              focusReturn.restore(event)
              // The body has the focus when nothing took it back, which is when the fallback is
              // needed.
              if (document.activeElement === document.body) restoreFocus?.()
            }}
          >
            {focusReturn.memory}
            <VisuallyHidden>
              <Toolkit.Title>{label}</Toolkit.Title>
            </VisuallyHidden>
            {children}
            {!maximized && <OverlayResizeHandles overlayRef={surface} width={width} label={t('layout.resizeWidth')} />}
          </Toolkit.Content>
        </Toolkit.Portal>
      </LayerSurroundings>
    </Toolkit.Root>
  )
}
