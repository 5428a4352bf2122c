import { useCallback, useMemo, useSyncExternalStore } from 'react'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { quotesOfPrompt } from '#ui/session/composer/editor/markup/quote-blocks.ts'

/** Joins the quotes to one text, so that the component renders again only when one of them changes. */
const separator = '\0'

/** The quoted passages of a draft, in the order in which the composer numbers them. */
export function useQuotesInPrompt(draft: PromptDraft | undefined): readonly string[] {
  const subscribe = useCallback((listener: () => void) => draft?.subscribe(listener) ?? (() => {}), [draft])
  const text = useSyncExternalStore(subscribe, () => quotesOfPrompt(draft?.read().text ?? '').join(separator))
  return useMemo(() => (text === '' ? [] : text.split(separator)), [text])
}
