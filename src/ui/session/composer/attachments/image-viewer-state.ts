/*
 * Keeps the images and position of an image viewer. Closing changes `open` alone, so the last
 * images and index stay in the state until `openAt` replaces them.
 */
import { useMemo, useState } from 'react'
import type { ViewerImage } from '#ui/session/transcript/rows/content/images/image-viewer.tsx'

interface ImageViewerState {
  open: boolean
  images: readonly ViewerImage[]
  index: number
}

export function useImageViewer() {
  const [state, setState] = useState<ImageViewerState>({ open: false, images: [], index: 0 })
  return useMemo(
    () => ({
      ...state,
      openAt: (images: readonly ViewerImage[], index: number) => setState({ open: true, images, index }),
      close: () => setState((shown) => ({ ...shown, open: false })),
    }),
    [state],
  )
}
