import { useEffect } from 'react'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './terminal-notices.module.css'

export interface UploadActivity {
  count: number
  /** The name of the file, when there is only one. */
  name?: string
}

/** Says that files are being uploaded for a terminal. */
export function TerminalUploadBanner({ count, name }: UploadActivity) {
  const t = useTranslation()
  const text =
    count === 1 && name !== undefined ? t('terminal.upload.file', { name }) : t('terminal.upload.files', { count })
  useEffect(() => {
    announceText(text)
    return () => announceText('')
  }, [text])
  return (
    <p className={styles.notice}>
      <Spinner size="sm" />
      {text}
    </p>
  )
}
