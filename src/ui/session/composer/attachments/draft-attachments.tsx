/*
 * Shows a draft's attachments as a row of chips, with a thumbnail and file details for a file and
 * a label for a pasted link. `AttachmentChip` receives the attachment and its remove action, and
 * the parts inside read them back through `useAttachmentChip`. The whole list shares one image
 * viewer, which a thumbnail opens with its own picture alone. The list itself belongs to the
 * caller, who is told the id of an attachment to remove.
 */
import { Link, X } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import {
  AttachmentChip,
  AttachmentInfo,
  AttachmentList,
  AttachmentPreview,
  useAttachmentChip,
} from '#ui/session/transcript/rows/attachments/attachment-chip.tsx'
import { ImageViewer, type ViewerImage } from '#ui/session/transcript/rows/content/images/image-viewer.tsx'
import type { ComposerAttachment } from './composer-attachment.ts'
import styles from './draft-attachments.module.css'
import { useImageViewer } from './image-viewer-state.ts'

interface DraftAttachmentsProps {
  attachments: readonly ComposerAttachment[]
  onRemove: (id: string) => void
}

/** Lists the files that will be sent with the prompt. */
export function DraftAttachments({ attachments, onRemove }: DraftAttachmentsProps) {
  const t = useTranslation()
  const { open, images, index, openAt, close } = useImageViewer()
  return (
    <>
      <AttachmentList role="group" aria-label={t('composer.attachments')} className={styles.list}>
        {attachments.map((attachment) => (
          <AttachmentChip
            key={attachment.id}
            data={attachment}
            onRemove={() => onRemove(attachment.id)}
            className={styles.chip}
          >
            {attachment.pastedLink ? (
              <TaskLink name={attachment.name} />
            ) : (
              <>
                <Thumbnail onShow={(image) => openAt([image], 0)} />
                <AttachmentInfo className={styles.info} />
              </>
            )}
            <ChipControl {...attachment} />
          </AttachmentChip>
        ))}
      </AttachmentList>
      <ImageViewer
        images={images}
        index={open ? index : null}
        onIndexChange={(next) => (next === null ? close() : openAt(images, next))}
      />
    </>
  )
}

/**
 * Takes the place of both the thumbnail and the file details, since a pasted link has no file
 * behind it. The icon is hidden from screen readers, as the text already says what the chip is.
 */
function TaskLink({ name }: { name: string }) {
  const t = useTranslation()
  return (
    <>
      <Link aria-hidden className={iconClass(undefined, styles.link)} />
      <span className={styles.info}>{t('composer.attachment.taskLink', { name })}</span>
    </>
  )
}

/**
 * Shared by the plain preview and the one inside the button, so that both take the same room.
 */
const thumbnailSize = 32

function Thumbnail({ onShow }: { onShow: (image: ViewerImage) => void }) {
  const t = useTranslation()
  const { data, previewUrl } = useAttachmentChip()
  // Without a preview address there is nothing to enlarge, so the preview stays outside a button.
  if (!previewUrl) return <AttachmentPreview size={thumbnailSize} />
  return (
    <button
      type="button"
      aria-label={t('composer.attachment.show', { name: data.name })}
      className={styles.thumbnail}
      onClick={() => onShow({ src: previewUrl, alt: data.name })}
    >
      <AttachmentPreview size={thumbnailSize} />
    </button>
  )
}

/**
 * An upload starts with a status but no progress yet. The default of 0 then shows an empty bar,
 * where a `progress` element without a value would look indeterminate.
 */
function ChipControl({ name, status, progress = 0 }: ComposerAttachment) {
  const t = useTranslation()
  const { onRemove } = useAttachmentChip()
  // The bar replaces the remove button, so a chip can't be removed here until its upload has
  // ended.
  if (status === 'uploading') {
    return (
      <progress
        aria-label={t('composer.attachment.uploading', { name })}
        value={progress}
        className={styles.progress}
      />
    )
  }
  return (
    <Button
      variant="plain"
      size="xs"
      iconOnly
      aria-label={t('composer.attachment.remove', { name })}
      className={styles.remove}
      onClick={onRemove}
    >
      <X aria-hidden />
    </Button>
  )
}
