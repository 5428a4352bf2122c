import { useRouter } from '@tanstack/react-router'
import { useMemo } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { entityLink } from '#common/links/entity-link.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { frameKindOf } from '#ui/foundation/routes/window-kind.ts'
import type { DraftRef } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { isPlaceholderId } from '#ui/work/git/comment-home.ts'
import { buildReviewPrompt } from '#ui/session/transcript/requests/reviews/review-prompt.ts'
import { draftStarts } from '#ui/work/composer/draft-starts.ts'
import { readDraft } from '#ui/session/composer/drafts/start-from-draft.ts'
import { previewIdOf } from '#ui/work/tasks/preview-ids.ts'

export interface CommentPlaces {
  openSession: (taskId: string, sessionId: string) => void
  /** Opens the composer of the task's next session, with these comments in its prompt. */
  startSessionWith: (taskId: string, items: readonly ReviewItem[]) => Promise<void>
}

/** Leads from comments to the sessions that they go to. `closeView`: closes what lies over the page. */
export function useCommentPlaces(closeView: (() => void) | undefined): CommentPlaces {
  const router = useRouter()
  return useMemo(() => {
    async function show(taskId: string, search: { session: string } | { draft: string }) {
      const page = { to: '/task-detail/$taskId', params: { taskId }, search }
      if (frameKindOf(location) === 'overlay') {
        // A window that shows changes alone goes on doing so, where another one shows the task.
        const link = 'session' in search ? entityLink('session', search.session) : entityLink('task', taskId)
        const { href } = router.buildLocation(page as never)
        const taken = await getHostBridge()
          ?.protocol?.openInWindowShowingTask?.(link, href)
          .catch(() => false)
        if (taken) return
      } else closeView?.()
      if ('session' in search) await showTask(router, { taskId, sessionId: search.session })
      else await toPlace(router, 'task', page)
    }
    return {
      openSession: (taskId, sessionId) =>
        logFailure('opening the session of a comment', show(taskId, { session: sessionId })),
      async startSessionWith(taskId, items) {
        const ref = idleDraftOf(taskId)
        await addToDraft(ref, items)
        await show(taskId, { draft: previewIdOf({ kind: 'draft', ...ref }) })
      },
    }
  }, [router, closeView])
}

/** The task's own draft, or the one after it while that becomes a session, which would not get what is added now. */
function idleDraftOf(taskId: string): DraftRef {
  let ref = { taskId, draftId: '' }
  while (draftStarts.isUnderWay(ref)) {
    ref = { taskId, draftId: readDraft(ref).startIds?.sessionId ?? crypto.randomUUID() }
  }
  return ref
}

async function addToDraft(ref: DraftRef, items: readonly ReviewItem[]): Promise<void> {
  await taskDrafts.ensure(ref)
  const home = items.find(({ root, homeKey }) => root && !isPlaceholderId(homeKey))?.homeKey
  taskDrafts.update(ref, ({ workdirKey: chosen, ...draft }) => {
    // Their files are named as that worktree has them.
    const workdirKey = home !== undefined && draft.text === '' && !draft.branchTarget ? home : chosen
    const rootFor = ({ homeKey, root }: ReviewItem) =>
      workdirKey === undefined || draft.branchTarget || homeKey === workdirKey ? (root ?? undefined) : undefined
    return {
      ...draft,
      ...(workdirKey !== undefined && { workdirKey }),
      text: items.reduce((text, item) => buildReviewPrompt(text, [item], rootFor(item)).prompt, draft.text),
      reviewItemIds: [...new Set([...(draft.reviewItemIds ?? []), ...items.map(({ id }) => id)])],
    }
  })
  // Another window may show the task.
  await taskDrafts.local.save()
}
