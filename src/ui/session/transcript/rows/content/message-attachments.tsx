/*
 * Draws the files of a prompt as chips, in one of three forms. A picture that has only a path
 * loads its bytes from the back end, any other file with a path opens when clicked, and the rest
 * are plain chips. The thumbnail reads its address from the chip around it and hands the clicked
 * picture up to the list, which keeps it in state for the viewer.
 */
import { useQuery } from '@tanstack/react-query'
import { useState, type KeyboardEvent, type ReactNode } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { attachmentsSegment } from '#ui/session/transcript/search/segment-ids.ts'
import type { MessageAttachment as Attachment } from '#ui/session/transcript/stream/entries.ts'
import {
  AttachmentChip,
  AttachmentInfo,
  AttachmentList,
  AttachmentPreview,
  useAttachmentChip,
  type AttachmentData,
} from '../attachments/attachment-chip.tsx'
import { blockSource } from './assistant-content.ts'
import type { ClickModifiers } from './files/open-file.ts'
import { useTranscriptFiles } from './files/transcript-files.tsx'
import { fileThumbnailQuery } from './images/file-thumbnail.ts'
import { ImageViewer, type ViewerImage } from './images/image-viewer.tsx'
import styles from './message-attachments.module.css'

interface MessageAttachmentsProps {
  messageId: string
  attachments: readonly Attachment[]
}

/** The files that were sent with a prompt. */
export function MessageAttachments({ messageId, attachments }: MessageAttachmentsProps) {
  // Holds the picture itself and not its index, because the address of a thumbnail is known only
  // inside its chip. The viewer gets a list of one, so it shows no step buttons, and `shown && 0`
  // gives it index 0 or, when closed, null.
  const [shown, setShown] = useState<ViewerImage | null>(null)
  return (
    <>
      <AttachmentList data-chat-search-segment={attachmentsSegment(messageId)} className={styles.list}>
        {attachments.map((attachment, index) => (
          <MessageAttachment key={index} id={`${messageId}:${index}`} attachment={attachment} onPreview={setShown} />
        ))}
      </AttachmentList>
      <ImageViewer images={shown ? [shown] : []} index={shown && 0} onIndexChange={() => setShown(null)} />
    </>
  )
}

interface MessageAttachmentProps {
  id: string
  attachment: Attachment
  /** Called when the thumbnail is clicked. */
  onPreview?: (image: ViewerImage) => void
  /** Further controls. */
  children?: ReactNode
}

export function MessageAttachment({ id, attachment, onPreview, children }: MessageAttachmentProps) {
  // An attachment without a type counts as no picture, so with a path it becomes an openable file.
  const { name, path, data: bytes, mimeType = 'application/octet-stream' } = attachment
  const isPicture = mimeType.startsWith('image/')
  // Only a picture that carries its own bytes gets an address here. In the other cases the spread
  // adds nothing, and the `url` key is absent.
  const data: AttachmentData = {
    id,
    name,
    mimeType,
    ...(isPicture && bytes && { url: blockSource({ data: bytes, mimeType }) }),
  }
  // The same content goes into each of the three forms. It must be rendered inside a chip, since
  // `Thumbnail` reads the chip's data.
  const content = (
    <>
      <Thumbnail onPreview={onPreview} />
      <AttachmentInfo className={styles.info} />
      {children}
    </>
  )
  // Bytes that came with the attachment make a read from the disk needless, so such a picture
  // falls through to the plain chip.
  if (isPicture && path && !bytes) {
    return (
      <DiskImageAttachment data={data} path={path}>
        {content}
      </DiskImageAttachment>
    )
  }
  if (!isPicture && path) {
    return (
      <OpenableFileAttachment data={data} path={path}>
        {content}
      </OpenableFileAttachment>
    )
  }
  return <AttachmentChip data={data}>{content}</AttachmentChip>
}

function Thumbnail({ onPreview }: Pick<MessageAttachmentProps, 'onPreview'>) {
  const { data, previewUrl } = useAttachmentChip()
  // Without a handler or an address there is nothing to enlarge, so the preview is drawn without a
  // button.
  if (!onPreview || !previewUrl) return <AttachmentPreview />
  return (
    <button type="button" className={styles.thumbnail} onClick={() => onPreview({ src: previewUrl, alt: data.name })}>
      <AttachmentPreview />
    </button>
  )
}

interface FileAttachmentProps {
  data: AttachmentData
  path: string
  children: ReactNode
}

/** A picture on the back end's disk. Its thumbnail appears when the bytes are loaded. */
function DiskImageAttachment({ data, path, children }: FileAttachmentProps) {
  const { app } = useBackendClient()
  const { data: blob } = useQuery(fileThumbnailQuery(app, path))
  // The blob is undefined while it loads or when reading failed, and null when the picture is too
  // large. In these cases the chip keeps its data without a thumbnail. Once loaded, the type that
  // the back end reported replaces the attachment's own.
  return <AttachmentChip data={blob ? { ...data, blob, mimeType: blob.type } : data}>{children}</AttachmentChip>
}

/** A file that opens in a preview over the page. */
function OpenableFileAttachment({ data, path, children }: FileAttachmentProps) {
  const t = useTranslation()
  const files = useTranscriptFiles()
  const open = (click?: ClickModifiers) => void files?.openFile({ path }, click)
  return (
    <AttachmentChip
      data={data}
      role="button"
      tabIndex={0}
      aria-label={t('fileLink.openNamed', { name: data.name })}
      className={styles.openable}
      onClick={open}
      onAuxClick={({ button }) => {
        // The event also fires for the right button, which must not open the file; 1 is the middle
        // button.
        if (button === 1) open()
      }}
      onKeyDown={(event: KeyboardEvent) => {
        // An element that only has the role of a button gets no clicks from the keyboard, so Enter
        // and the space bar are handled here.
        if (event.key !== 'Enter' && event.key !== ' ') return
        // Keeps the space bar from scrolling the page.
        event.preventDefault()
        open()
      }}
    >
      {children}
    </AttachmentChip>
  )
}
