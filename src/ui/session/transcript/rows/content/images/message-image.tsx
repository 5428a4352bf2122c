/*
 * Draws one picture of a message as a button, with a second button for saving it when
 * `canSaveImage` accepts its address. A picture whose host still waits for permission is replaced
 * by an offer and has neither button.
 */
import { Download } from 'lucide-react'
import { ImageOffer, useWaitingImageHost } from '#ui/components/markdown/markdown-image.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { canSaveImage, saveImage } from './save-image.ts'
import styles from './message-image.module.css'

interface MessageImageProps {
  src: string
  alt: string
  onClick?: () => void
  className?: string | undefined
  /** The picture's number in its message, from 1, for the name of the saved file. */
  position?: number
}

export function MessageImage({ src, alt, onClick, className, position = 1 }: MessageImageProps) {
  const t = useTranslation()
  const waitingHost = useWaitingImageHost(src)
  const save = async () => {
    try {
      // The position becomes part of the file name: the second picture of a message, when it is a
      // PNG, is saved as `image-2.png`.
      await saveImage(src, position)
    } catch (err) {
      // The click handler discards the promise, so a failure must be caught here or nobody would
      // be told of it.
      toast.error({ id: 'image-save-failed', title: t('files.saveFailed'), cause: err })
    }
  }
  // This return has to stay below the hooks, which React needs in the same order on each render,
  // also when the host becomes allowed.
  if (waitingHost) return <ImageOffer src={src} alt={alt} host={waitingHost} />
  return (
    <div className={mergeClassNames(styles.frame, className)}>
      <button type="button" className={styles.image} onClick={onClick}>
        <img src={src} alt={alt} loading="lazy" decoding="async" referrerPolicy="no-referrer" />
      </button>
      {canSaveImage(src) && (
        <IconButton
          variant="secondary"
          size="xs"
          label={t('files.saveAs')}
          className={styles.save}
          onClick={() => void save()}
        >
          <Download aria-hidden />
        </IconButton>
      )}
    </div>
  )
}
