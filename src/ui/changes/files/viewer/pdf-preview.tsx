/*
 * Turns the bytes of a PDF into an address and shows it in a frame.
 */
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useBlobAddress } from './blob-address.ts'
import styles from './viewer.module.css'

/** The browser's own viewer shows it. */
export function PdfPreview({ bytes, name }: { bytes: readonly Uint8Array[]; name: string }) {
  const t = useTranslation()
  // Until there is an address no frame is drawn, and the labelled section stays empty.
  const address = useBlobAddress(bytes, 'application/pdf')
  return (
    <section aria-label={t('fileViewer.contentsLabel', { name })} className={styles.frame}>
      {address && <iframe src={address} title={name} />}
    </section>
  )
}
