import { useCallback, useSyncExternalStore } from 'react'
import type { DraftContent, PromptDraft } from './session-drafts.ts'

/** A part of a draft; the component is drawn anew only when that part is another one, and not on each key. */
export function useDraft<Part>(draft: PromptDraft, select: (content: DraftContent) => Part): Part {
  const subscribe = useCallback((listener: () => void) => draft.subscribe(listener), [draft])
  return useSyncExternalStore(subscribe, () => select(draft.read()))
}
