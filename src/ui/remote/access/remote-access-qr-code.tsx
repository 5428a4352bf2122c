/*
 * Shows a text as a QR code in a square box, with the drawing component loaded through a dynamic
 * import. The box has its full size before the code arrives, so the layout around it doesn't jump.
 */
import { Suspense } from 'react'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import styles from './access.module.css'

const QrCodeImage = trackLazyResidency(() => import('./qr-code-image.tsx'), 'default', 'qr-code')

interface RemoteAccessQrCodeProps {
  value: string
  /** In pixels. */
  size: number
  label: string
}

/** A phone scans it to pair. */
export const RemoteAccessQrCode = ({ value, size, label }: RemoteAccessQrCodeProps) => (
  <div className={styles.codeBox} style={{ width: size, height: size }}>
    <Suspense>
      <QrCodeImage value={value} label={label} />
    </Suspense>
  </div>
)
