import { useCallback, useSyncExternalStore } from 'react'
import type { DraftContent, PromptDraft } from './session-drafts.ts'

/** Selects a part of a draft. The component renders again only when that part changes, and not with each key. */
export function useDraft<Part>(draft: PromptDraft, select: (content: DraftContent) => Part): Part {
  const subscribe = useCallback((listener: () => void) => draft.subscribe(listener), [draft])
  return useSyncExternalStore(subscribe, () => select(draft.read()))
}
