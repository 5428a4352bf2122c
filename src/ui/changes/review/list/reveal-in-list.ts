import { setCardOpen } from '../comments/open-cards.ts'

let awaited: string | undefined

/** Opens a comment in the list of comments, and leads the keyboard there, also when the list is drawn only now. */
export function revealInList(commentId: string): void {
  setCardOpen(`list:${commentId}`, true)
  setCardOpen(commentId, true)
  awaited = commentId
  const row = document.querySelector<HTMLElement>(`[data-comment-row="${CSS.escape(commentId)}"]`)
  if (row) takeRevealed(commentId, row)
}

/** Each row of the list calls it when it is drawn. */
export function takeRevealed(commentId: string, row: HTMLElement | null): void {
  if (!row || awaited !== commentId) return
  awaited = undefined
  row.focus()
}
