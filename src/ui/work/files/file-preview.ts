import { createPageValue } from '#ui/foundation/page-value.ts'
import type { CommentOrigin } from '../git/comment-home.ts'

/** A file that somebody wants to see, wherever they are in the page. */
export interface FilePreviewRequest {
  /** Absolute. */
  path: string
  /** From 1. */
  line?: number | undefined
  /** The conversation that named it, which gets the comments on it. */
  origin?: CommentOrigin | undefined
}

export interface RoutedFilePreview {
  request: FilePreviewRequest
  restoreFocus: () => void
}

export const routedFilePreview = createPageValue<RoutedFilePreview | null>(null)

/** Shows a file over the page, in place of the one that is shown there. */
export function openFilePreview(request: FilePreviewRequest): void {
  const before = routedFilePreview.read()
  const focused = document.activeElement
  const restoreFocus = () => {
    if (focused instanceof HTMLElement && focused.isConnected) focused.focus({ preventScroll: true })
  }
  routedFilePreview.set({ request, restoreFocus: before?.restoreFocus ?? restoreFocus })
}
