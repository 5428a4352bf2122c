/*
 * Walks a written comment through the discard question in a real browser: Escape asks, a second
 * Escape returns to the text, and Discard removes the card.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { renderView, sessionOf } from '#ui/session/view/testing/test-view.tsx'
import { browserTabStore, writeBrowserComment, type BrowserComment } from '../tabs.ts'
import { CommentCard } from './comment-card.tsx'

/**
 * Reads the comment from the store as the pane does, so the card goes away once the comment is
 * dropped there.
 */
function Card({ sessionId }: { sessionId: string }) {
  const comment = usePageValue(browserTabStore).comments.get(sessionId)
  return comment && <CommentCard sessionId={sessionId} comment={comment} />
}

test('a comment that was written asks before Escape drops it', async () => {
  const session = sessionOf()
  // The cast leaves out `box` and `picture`; without a box the card gets no inline position.
  writeBrowserComment(session.id, { tabId: 't', text: '', element: { displayName: 'button' } } as BrowserComment)
  await renderView({ session, draw: ({ id }) => <Card sessionId={id} /> })
  const field = page.getByRole('textbox')
  await userEvent.fill(field, 'Too small')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('alertdialog')).toBeVisible()
  // This Escape answers the question and not the card, so the text must still be there afterwards.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  await expect.element(field).toHaveValue('Too small')
  await userEvent.keyboard('{Escape}')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()
  await expect.element(field).not.toBeInTheDocument()
})
