import { useMemo } from 'react'
import { FileOverlay } from '../overlay/file-overlay.tsx'
import type { RoutedFilePreview } from '#ui/work/files/file-preview.ts'

interface FilePreviewHostProps extends RoutedFilePreview {
  onClose: () => void
}

/** A file over the page; on a phone it fills the screen. */
export function FilePreviewHost({ request, restoreFocus, onClose }: FilePreviewHostProps) {
  const { path, line } = request
  const shown = useMemo(
    () => ({ path, source: 'link' as const, ...(line !== undefined && { line }) }),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the same file may be asked for again
    [request],
  )
  return <FileOverlay request={shown} origin={request.origin} restoreFocus={restoreFocus} onClose={onClose} />
}
