/*
 * Thin wrappers that put a picture, the text of an SVG or a markdown document into the viewer's
 * layout. SvgFile encodes its text to bytes and goes through PictureFile.
 */
import { useMemo } from 'react'
import { MarkdownDocument } from '#ui/changes/chat/markdown-document.tsx'
import { ImagePreview } from './image-preview.tsx'
import styles from './viewer.module.css'

interface PictureFileProps {
  mimeType: string
  bytes: readonly Uint8Array[]
  name: string
}

export const PictureFile = ({ mimeType, bytes, name }: PictureFileProps) => (
  <div className={styles.picture}>
    <ImagePreview source={{ kind: 'bytes', mimeType, bytes }} name={name} />
  </div>
)

export function SvgFile({ text, ...props }: Omit<PictureFileProps, 'bytes'> & { text: string }) {
  // Memoized so that the same text keeps the same array, and ImagePreview isn't given new bytes on
  // each render.
  const bytes = useMemo(() => [new TextEncoder().encode(text)], [text])
  return <PictureFile {...props} bytes={bytes} />
}

/** Without a path, what lies beside the file on the disk isn't shown. */
export const MarkdownFile = ({ text, path }: { text: string; path: string | undefined }) => (
  <div className={styles.document}>
    <MarkdownDocument source={text} path={path} />
  </div>
)
