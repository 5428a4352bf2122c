import { createPageValue } from '#ui/foundation/page-value.ts'
import type { CommentOrigin } from '../git/comment-home.ts'

/** A file to show in a preview over the page. */
export interface FilePreviewRequest {
  /** The absolute path. */
  path: string
  /** The line to show, from 1. */
  line?: number | undefined
  /** The conversation that named the file. It gets the comments that are made on it. */
  origin?: CommentOrigin | undefined
}

export interface RoutedFilePreview {
  request: FilePreviewRequest
  restoreFocus: () => void
}

export const routedFilePreview = createPageValue<RoutedFilePreview | null>(null)

/** Opens the preview, or replaces the file that it shows. */
export function openFilePreview(request: FilePreviewRequest): void {
  const before = routedFilePreview.read()
  const focused = document.activeElement
  const restoreFocus = () => {
    if (focused instanceof HTMLElement && focused.isConnected) focused.focus({ preventScroll: true })
  }
  routedFilePreview.set({ request, restoreFocus: before?.restoreFocus ?? restoreFocus })
}
