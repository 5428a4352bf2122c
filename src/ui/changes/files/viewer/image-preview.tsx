/*
 * Shows an image from a data URL or from raw bytes, and a placeholder where that isn't possible.
 * Bytes are first turned into an address by useBlobAddress; a data URL is used as it is.
 */
import { ImageOff } from 'lucide-react'
import { useState } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useBlobAddress } from './blob-address.ts'
import styles from './viewer.module.css'

export type PreviewSource = { mimeType: string } & (
  | { kind: 'dataUrl'; src: string }
  | { kind: 'bytes'; bytes: readonly Uint8Array[] }
)

interface ImagePreviewProps {
  source: PreviewSource
  name?: string | undefined
  className?: string | undefined
}

export function ImagePreview({ source, name, className }: ImagePreviewProps) {
  const { mimeType } = source
  // The hook has to run for both kinds of source, so a data URL passes null instead of bytes.
  const blobAddress = useBlobAddress(source.kind === 'bytes' ? source.bytes : null, mimeType)
  const address = source.kind === 'dataUrl' ? source.src : blobAddress
  // Keeps the address that failed and not a mere flag, so another address gets its own try.
  const [failed, setFailed] = useState<string>()
  // The placeholder also stands in while there is no address yet.
  if (!address || failed === address || !mimeType.startsWith('image/')) {
    return <NoPreviewPlaceholder mimeType={mimeType} name={name} className={className} />
  }
  return (
    <img
      src={address}
      alt={name ?? ''}
      className={mergeClassNames(styles.image, className)}
      onError={() => setFailed(address)}
    />
  )
}

interface NoPreviewPlaceholderProps {
  mimeType: string
  name?: string | undefined
  className?: string | undefined
}

export function NoPreviewPlaceholder({ mimeType, name, className }: NoPreviewPlaceholderProps) {
  const t = useTranslation()
  return (
    <div className={mergeClassNames(styles.message, className)}>
      <ImageOff aria-hidden />
      <p>{t('previewer.noPreviewAvailable')}</p>
      {name && <p className={styles.dimmed}>{name}</p>}
      <p className={styles.dimmed}>{mimeType}</p>
    </div>
  )
}
