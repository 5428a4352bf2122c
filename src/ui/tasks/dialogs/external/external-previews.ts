import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import type { ListedExternal } from './external-conversations.ts'
import { conversationKeyOf } from './external-target.ts'

/** The conversations that were opened to be read since the page began, by their keys. */
const previews = createPageValue<ReadonlyMap<string, ListedExternal>>(new Map())

/** Answers under which key the conversation can be shown; nothing for one that its program has not named. */
export function keepExternalPreview(conversation: ListedExternal): string | undefined {
  const key = conversationKeyOf(conversation.target)
  if (key !== undefined) previews.set(new Map(previews.read()).set(key, conversation))
  return key
}

export const isExternalPreviewKept = (key: string): boolean => previews.read().has(key)

export const useExternalPreviews = (): ReadonlyMap<string, ListedExternal> => usePageValue(previews)
