/*
 * Supplies chat answers with ways to reach a reviewed comment, a task page or a note. Each way
 * goes through the router with `taskPageOnly`, and revealing a comment also files a request with
 * the changes view.
 */
import { useRouter } from '@tanstack/react-router'
import { useMemo, type ReactNode } from 'react'
import { requestChanges } from '#ui/work/git/open-changes-here.ts'
import { isCompactLayout } from '#ui/foundation/compact-layout.ts'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { ReviewPlacesContext, type ReviewPlaces } from '#ui/session/transcript/requests/reviews/reply-chips.ts'

/** Leads from an agent's answers in its chat to the comments that it has answered. */
function ReviewPlacesProvider({ children }: { children: ReactNode }) {
  const router = useRouter()
  // Keeps one object until the router changes, so consumers of the context don't render again each
  // time this provider does.
  const places = useMemo(
    (): ReviewPlaces => ({
      // Answers false without navigating on a compact layout, and true once the request has been
      // made.
      async revealInChanges({ taskId, homeKey, itemId }) {
        // A phone has no room for code beside its comments.
        if (isCompactLayout()) return false
        // Awaited first: if showing the task fails, no request is made.
        await showTask(router, { taskId, taskPageOnly: true })
        const scope = { kind: 'working' } as const
        requestChanges({
          taskId,
          origin: { worktreeResourceId: homeKey, scope, selection: [], revealCommentId: itemId },
        })
        return true
      },
      openTaskPage: (taskId) => void showTask(router, { taskId, taskPageOnly: true }),
      openNote: ({ taskId, noteId, commentId }) =>
        void showTask(router, { taskId, note: { noteId, comment: commentId }, taskPageOnly: true }),
    }),
    [router],
  )
  return <ReviewPlacesContext value={places}>{children}</ReviewPlacesContext>
}

export default { order: 80, Component: ReviewPlacesProvider } satisfies ProviderSlot
