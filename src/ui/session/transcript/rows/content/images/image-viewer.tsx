/*
 * Draws a dialog that shows one picture of a list at a time, inside a pan and zoom area. It keeps
 * no state: the caller owns the list and the index, and every step or closing is only reported
 * through `onIndexChange`. The arrow keys and the two step buttons share one function that checks
 * the target, so they stop at the same ends.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import type { KeyboardEvent } from 'react'
import { ImageOffer, useWaitingImageHost } from '#ui/components/markdown/markdown-image.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { Dialog, DialogContent, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PanZoomViewer } from '#ui/components/code-blocks/pan-zoom-viewer.tsx'
import styles from './image-viewer.module.css'

export interface ViewerImage {
  src: string
  alt: string
}

interface ImageViewerProps {
  images: readonly ViewerImage[]
  /** The index of the shown picture; null while the viewer is closed. */
  index: number | null
  /**
   * Gets null when the dialog closes, else an index that exists in `images`.
   */
  onIndexChange: (index: number | null) => void
}

/**
 * One picture of the viewer. The arrow keys also lead to pictures of other hosts, which are loaded only when the person
 * has allowed that.
 */
function ViewedImage({ src, alt }: ViewerImage) {
  const waitingHost = useWaitingImageHost(src)
  // Until the host is allowed, no `<img>` is drawn here, since drawing one would make the browser
  // fetch the picture at once.
  return waitingHost ? (
    <ImageOffer src={src} alt={alt} host={waitingHost} />
  ) : (
    <img src={src} alt={alt} referrerPolicy="no-referrer" />
  )
}

/** Shows pictures at full size, one at a time. The arrow keys lead to the others. */
export function ImageViewer({ images, index, onIndexChange }: ImageViewerProps) {
  const t = useTranslation()
  // An index outside the list also gives undefined, which keeps the dialog closed just as null
  // does.
  const image = index === null ? undefined : images[index]
  const show = (next: number) => {
    // Steps stop at the ends and don't wrap. With three pictures, a step from index 2 looks up
    // `images[3]`, finds nothing and reports nothing; a step back from 0 looks up `images[-1]`
    // with the same result.
    if (images[next]) onIndexChange(next)
  }
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === 'ArrowLeft') show((index ?? 0) - 1)
    if (key === 'ArrowRight') show((index ?? 0) + 1)
  }
  return (
    <Dialog open={image !== undefined} onOpenChange={(open) => !open && onIndexChange(null)}>
      <DialogContent
        className={styles.viewer}
        dismissOnInteractOutside
        aria-describedby={undefined}
        onKeyDown={onKeyDown}
      >
        <VisuallyHidden>
          <DialogTitle>{image?.alt || t('imageViewer.fallbackTitle')}</DialogTitle>
        </VisuallyHidden>
        {image && (
          <PanZoomViewer key={image.src}>
            <ViewedImage {...image} />
          </PanZoomViewer>
        )}
        {images.length > 1 && index !== null && (
          <div className={styles.steps}>
            <IconButton label={t('imageViewer.previousImage')} disabled={index === 0} onClick={() => show(index - 1)}>
              <ChevronLeft aria-hidden />
            </IconButton>
            <span>
              {index + 1}/{images.length}
            </span>
            <IconButton
              label={t('imageViewer.nextImage')}
              disabled={index === images.length - 1}
              onClick={() => show(index + 1)}
            >
              <ChevronRight aria-hidden />
            </IconButton>
          </div>
        )}
      </DialogContent>
    </Dialog>
  )
}
