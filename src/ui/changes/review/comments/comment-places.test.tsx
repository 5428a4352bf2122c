/*
 * Checks in a test window that comments from two worktrees end up in one draft of the task. A
 * button starts the session, and the stored draft is then read for its worktree and its prompt.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useCommentPlaces } from './comment-places.ts'

test('a session that comments start works where the lines of the first are, and is told where the others are', async () => {
  const comment = {
    id: 'c',
    kind: 'comment',
    homeKey: 'commented:till',
    root: '/till',
    path: 'README.md',
    quoted: [],
    scope: 'working',
    body: 'Why?',
  }
  // The path stays the same, so only the root can tell the two files apart in the prompt.
  const other = { ...comment, id: 'd', homeKey: 'commented:shop', root: '/shop' }
  function Review() {
    const { startSessionWith } = useCommentPlaces(undefined)
    return (
      <button
        type="button"
        onClick={() => void startSessionWith('commented', [comment, other] as unknown as ReviewItem[])}
      >
        Start session
      </button>
    )
  }
  await openTestWindow({ pages: { dashboard: Review } })
  await page.getByRole('button', { name: 'Start session' }).click()
  // The click doesn't wait for the draft to be written, hence the polling. `[^]*` also matches
  // across line breaks.
  await expect
    .poll(() => taskDrafts.local.read(keyOf({ taskId: 'commented', draftId: '' })))
    .toMatchObject({
      workdirKey: 'commented:till',
      text: expect.stringMatching(/^Comment on README\.md[^]*Comment on \/shop\/README\.md/),
    })
})
