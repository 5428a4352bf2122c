import { useCallback, useMemo, useSyncExternalStore } from 'react'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { quotesOfPrompt } from '#ui/session/composer/editor/markup/quote-blocks.ts'

/** Separates the quotes in one text, so that a key that changes none of them draws nothing. */
const separator = '\0'

/** The passages that stand as quotes in a prompt, in the order in which the composer counts them. */
export function useQuotesInPrompt(draft: PromptDraft | undefined): readonly string[] {
  const subscribe = useCallback((listener: () => void) => draft?.subscribe(listener) ?? (() => {}), [draft])
  const text = useSyncExternalStore(subscribe, () => quotesOfPrompt(draft?.read().text ?? '').join(separator))
  return useMemo(() => (text === '' ? [] : text.split(separator)), [text])
}
