import { createContext, use } from 'react'
import type { StreamingPreview } from '../stream/entries.ts'

/** Apart from the scope of the rows, since it changes with every few letters that arrive. */
export const StreamingPreviewContext = createContext<StreamingPreview | null>(null)

/** The words of a reply that is being written; null for any other row. */
export function useStreamingPreview(entryId: string): StreamingPreview | null {
  const preview = use(StreamingPreviewContext)
  return preview?.id === entryId ? preview : null
}
