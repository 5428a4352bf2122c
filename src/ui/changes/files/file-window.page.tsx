/*
 * Fills a window with one file, named by the path in the page's search values. The file is located
 * first, which decides between a message that it is gone, a loading status and the viewer.
 */
import { useSearch } from '@tanstack/react-router'
import { FileX } from 'lucide-react'
import { useEffect } from 'react'
import { baseName } from '#common/text/base-name.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLocateFile } from './disk/use-locate-file.ts'
import type { FileWindowSearch } from './file-window.search.ts'
import { FileViewer } from './viewer/file-viewer.tsx'
import styles from './viewer/viewer.module.css'

/** A file in a window of its own. */
export default function FileWindowPage() {
  const t = useTranslation()
  const { path, line }: FileWindowSearch = useSearch({ strict: false })
  const { location, error } = useLocateFile(path)
  useEffect(() => {
    if (path !== undefined) document.title = baseName(path)
  }, [path])
  // Also met later, when a new answer says that the file no longer exists.
  if (path === undefined || (location && !location.exists)) {
    // The close button needs a host that can close the window; elsewhere only the message is
    // shown.
    const host = getHostBridge()?.window
    return (
      <div className={styles.message}>
        <FileX aria-hidden />
        <p>{t('fileWindow.gone')}</p>
        {host?.close && <Button onClick={() => host.close?.()}>{t('common.close')}</Button>}
      </div>
    )
  }
  // After an error the viewer is rendered, so the window doesn't stay on the loading status.
  if (!location && !error) return <LoadingStatus label={t('fileWindow.loading')} />
  return (
    <div data-code-keys="" style={{ display: 'contents' }}>
      <FileViewer path={path} line={line} />
    </div>
  )
}
