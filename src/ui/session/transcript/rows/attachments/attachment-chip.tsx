/*
 * Provides the building blocks for showing attachments: a list, a chip, and the preview and info
 * that stand inside a chip. The chip works out the picture's address once and shares it, the
 * attachment and the remove callback through a context, so its parts need no props for them. Parts
 * read that context with useAttachmentChip and therefore have to be rendered within a chip.
 */
import { File } from 'lucide-react'
import { createContext, use, useMemo, type ComponentProps, type ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import styles from './attachment-chip.module.css'
import { useAttachmentObjectUrls } from './object-urls.ts'

/** A file that is or was sent with a prompt. */
export interface AttachmentData {
  id: string
  name: string
  mimeType: string
  /** The file's bytes, if the page has them. */
  blob?: Blob | undefined
  /** The address of the picture, for when the page doesn't have its bytes. */
  url?: string | undefined
}

interface AttachmentListProps extends ComponentProps<'div'> {
  variant?: 'grid' | 'inline' | 'list'
}

/**
 * The variant is set after the passed props, so data-variant always agrees with the class, while
 * data-slot can be replaced by the caller.
 */
export const AttachmentList = ({ variant = 'inline', className, ...props }: AttachmentListProps) => (
  <div
    data-slot="attachments"
    {...props}
    data-variant={variant}
    className={mergeClassNames(styles.list, styles[variant], className)}
  />
)

interface ChipState {
  data: AttachmentData
  onRemove: (() => void) | undefined
  previewUrl: string | undefined
}

/**
 * Null marks the absence of a chip, which lets useAttachmentChip throw at once instead of handing
 * out empty data.
 */
const ChipContext = createContext<ChipState | null>(null)

export function useAttachmentChip(): ChipState {
  const chip = use(ChipContext)
  if (!chip) throw new Error('The parts of an attachment stand in an AttachmentChip')
  return chip
}

interface AttachmentChipProps extends ComponentProps<'div'> {
  data: AttachmentData
  onRemove?: () => void
  children: ReactNode
}

/**
 * <AttachmentChip data={attachment} onRemove={…}>
 *   <AttachmentPreview />
 *   <AttachmentInfo />
 * </AttachmentChip>
 */
export function AttachmentChip({ data, onRemove, className, ...props }: AttachmentChipProps) {
  // The hook's effect depends on the array's identity. A new array on each render would make it
  // run again every time.
  const attachments = useMemo(() => [data], [data])
  // Bytes held by the page win over the address. Object URLs are made in an effect, so the first
  // render still uses data.url, or has no preview.
  const previewUrl = useAttachmentObjectUrls(attachments).get(data.id) ?? data.url
  // Keeps the context value the same between renders, so the parts aren't rendered again without a
  // change.
  const chip = useMemo(() => ({ data, onRemove, previewUrl }), [data, onRemove, previewUrl])
  return (
    <ChipContext value={chip}>
      <div data-slot="attachment" {...props} className={mergeClassNames(styles.chip, className)} />
    </ChipContext>
  )
}

interface AttachmentPreviewProps extends ComponentProps<'div'> {
  /** The width and height in pixels. */
  size?: number
}

/**
 * The caller's style is spread last, so a width or height in it overrides size. Without a preview
 * address, a file icon fills the box.
 */
export function AttachmentPreview({ size = 40, className, style, ...props }: AttachmentPreviewProps) {
  const { data, previewUrl } = useAttachmentChip()
  return (
    <div
      data-slot="attachment-preview"
      {...props}
      className={mergeClassNames(styles.preview, className)}
      style={{ width: size, height: size, ...style }}
    >
      {previewUrl ? <img src={previewUrl} alt={data.name} /> : <File aria-hidden className={iconClass('md')} />}
    </div>
  )
}

export function AttachmentInfo({ className, ...props }: ComponentProps<'div'>) {
  const { name, mimeType } = useAttachmentChip().data
  return (
    <div data-slot="attachment-info" {...props} className={mergeClassNames(styles.info, className)}>
      <span>{name}</span>
      <small data-chat-search-skip>{mimeType}</small>
    </div>
  )
}
