import { useRouter } from '@tanstack/react-router'
import { useMemo } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { buildReviewPrompt } from '#ui/session/transcript/requests/reviews/review-prompt.ts'
import { previewIdOf } from '#ui/tasks/page/preview-ids.ts'

export interface CommentPlaces {
  openSession: (taskId: string, sessionId: string) => void
  /** Opens the composer of the task's next session, with these comments in its prompt. */
  startSessionWith: (taskId: string, items: readonly ReviewItem[]) => Promise<void>
}

/** Leads from comments to the sessions that they go to. `closeView`: closes what lies over the page. */
export function useCommentPlaces(closeView: (() => void) | undefined): CommentPlaces {
  const router = useRouter()
  return useMemo(
    () => ({
      openSession(taskId, sessionId) {
        closeView?.()
        void showTask(router, { taskId, sessionId })
      },
      async startSessionWith(taskId, items) {
        await addToTaskDraft(taskId, items)
        closeView?.()
        const search = { draft: previewIdOf({ kind: 'draft', taskId }) }
        await toPlace(router, 'task', { to: '/task-detail/$taskId', params: { taskId }, search })
      },
    }),
    [router, closeView],
  )
}

async function addToTaskDraft(taskId: string, items: readonly ReviewItem[]): Promise<void> {
  const ref = { taskId, draftId: '' }
  await taskDrafts.ensure(ref)
  taskDrafts.update(ref, (draft) => ({
    ...draft,
    text: items.reduce((text, item) => buildReviewPrompt(text, [item], item.root ?? undefined).prompt, draft.text),
    reviewItemIds: [...new Set([...(draft.reviewItemIds ?? []), ...items.map(({ id }) => id)])],
  }))
  // Another window may show the task.
  await taskDrafts.local.save()
}
