import { useRouter } from '@tanstack/react-router'
import { useMemo } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { entityLink } from '#common/links/entity-link.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { frameKindOf } from '#ui/foundation/routes/window-kind.ts'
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
  return useMemo(() => {
    /** A window that shows changes alone goes on doing so, where another one can show the task. */
    const openElsewhere = (link: string): boolean => {
      const protocol = getHostBridge()?.protocol
      if (frameKindOf(location) !== 'overlay' || !protocol?.openLink) return false
      logFailure('opening the session of a comment', protocol.openLink(link))
      return true
    }
    const leaveView = () => {
      if (frameKindOf(location) !== 'overlay') closeView?.()
    }
    return {
      openSession(taskId, sessionId) {
        if (openElsewhere(entityLink('session', sessionId))) return
        leaveView()
        void showTask(router, { taskId, sessionId })
      },
      async startSessionWith(taskId, items) {
        await addToTaskDraft(taskId, items)
        if (openElsewhere(entityLink('task', taskId))) return
        leaveView()
        const search = { draft: previewIdOf({ kind: 'draft', taskId }) }
        await toPlace(router, 'task', { to: '/task-detail/$taskId', params: { taskId }, search })
      },
    }
  }, [router, closeView])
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
