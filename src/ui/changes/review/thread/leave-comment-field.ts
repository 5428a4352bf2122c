import { commentTexts, type TextKey } from '../comments/comment-texts.ts'
import { commentAttribute, commentEditAttribute, draftAttribute } from './comment-threads.ts'

/** Takes Escape for the field that has the focus. What was typed there stays, and a field without anything new closes. */
export function leaveCommentField(): boolean {
  const focused = document.activeElement
  if (focused?.closest(`[${draftAttribute}]`)) return true
  if (!focused?.closest(`[${commentEditAttribute}]`)) return false
  const id = focused.closest(`[${commentAttribute}]`)?.getAttribute(commentAttribute) ?? ''
  const key: TextKey = `edit:${id}`
  if (commentTexts.read(key)?.trim() === commentTexts.readInitial(key)) commentTexts.set(key, undefined)
  return true
}
