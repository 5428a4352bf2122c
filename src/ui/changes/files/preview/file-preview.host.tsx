/*
 * Draws the file that routedFilePreview holds, and nothing while it holds null. The overlay's code
 * is imported lazily, and Suspense has no fallback, so the page shows no sign of that load.
 * Closing sets the value back to null.
 */
import { Suspense } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { routedFilePreview } from '#ui/work/files/file-preview.ts'

const FilePreviewHost = trackLazyResidency(() => import('./file-preview-host.tsx'), 'FilePreviewHost')

/** Shows the files that conversations, documents and terminals name. */
function RoutedFilePreview() {
  const routed = usePageValue(routedFilePreview)
  if (!routed) return null
  return (
    <Suspense>
      <FilePreviewHost {...routed} onClose={() => routedFilePreview.set(null)} />
    </Suspense>
  )
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: RoutedFilePreview } satisfies HostSlot
