import { useSyncExternalStore } from 'react'
import { createPartsHold, type UnfinishedPart } from '#ui/foundation/drafts/for-next-page.ts'
import { mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'

/** What is being written: a home's new comment, a reply, or a comment's new words. */
export type TextKey = `${'draft' | 'reply' | 'edit'}:${string}`

export interface WrittenText extends UnfinishedPart {
  text: string
  /** What the field began with. Another window may have changed the comment since. */
  initial: string
}

/** Outside of the views: what stands between lines of code goes away with them, and comes back with its text. */
const texts = createPageValue<ReadonlyMap<TextKey, WrittenText>>(new Map())
const holdPage = createPartsHold()

function put(next: ReadonlyMap<TextKey, WrittenText>): void {
  texts.set(next)
  holdPage(next.values().filter(({ text }) => text.trim() !== ''))
}

let awaitingFocus: TextKey | undefined

export const commentTexts = {
  /** The field for this text takes the focus when it is drawn, but not whenever the person scrolls past. */
  focusNext: (key: TextKey): void => void (awaitingFocus = key),
  takeFocus(key: TextKey, field: HTMLElement | null): void {
    if (awaitingFocus !== key || !field) return
    awaitingFocus = undefined
    field.focus()
  },
  /** Missing where nobody writes. */
  read: (key: TextKey): string | undefined => texts.read().get(key)?.text,
  readInitial: (key: TextKey): string | undefined => texts.read().get(key)?.initial,
  subscribe: texts.subscribe,
  /** Without the fields in which nothing stands. */
  list: (): [TextKey, WrittenText][] => [...texts.read()].filter(([, { text }]) => text.trim() !== ''),
  /** Takes over what another page has left. What stands there already comes first. */
  join: (key: TextKey, { text, initial }: WrittenText): void =>
    put(
      new Map(texts.read()).set(key, { text: mergeTexts(commentTexts.read(key) ?? '', text), initial, isLeft: true }),
    ),
  set(key: TextKey, text: string | undefined): void {
    const next = new Map(texts.read())
    if (text === undefined) next.delete(key)
    else next.set(key, { text, initial: next.get(key)?.initial ?? text })
    put(next)
  },
}

export const useCommentText = (key: TextKey): string | undefined =>
  useSyncExternalStore(texts.subscribe, () => texts.read().get(key)?.text)

/** The comment whose words are being changed, if there is one among these. */
export const useEditedComment = (ids: readonly string[]): string | undefined =>
  useSyncExternalStore(texts.subscribe, () => ids.find((id) => texts.read().has(`edit:${id}`)))
