/*
 * Holds what outlives a single worktree's review: the request to show, the panel mode and the
 * layout. A request comes from the origin prop or is pushed by WorktreeReview through onRequest,
 * and it selects the worktree, whose resourceId is the key that mounts the review anew. The same
 * contents go into a plain section in a window or into OverlayFrame over the page. Closing and
 * Escape reach the mounted review through its ref.
 */
import { useEffect, useRef, useState } from 'react'
import { treeVisibility } from '#ui/components/panes/file-tree-state.ts'
import { useFileViewerLayout } from '#ui/components/panes/use-file-viewer-layout.ts'
import { useRoomForTree } from '#ui/work/git/open-changes-here.ts'
import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import { openCommitForm } from '../panel/commit/commit-drafts.ts'
import type { ChangesPanelMode } from '../panel/panel-state.ts'
import { noteShownSession } from '../review/comments/use-comment-delivery.ts'
import { OverlayFrame } from './frame/overlay-frame.tsx'
import styles from './overlay.module.css'
import type { ViewRequest } from './controller/use-worktree-view.ts'
import { WorktreeReview, type ReviewHandle } from './worktree-review.tsx'

export interface ChangesReviewProps {
  /** Null for a repository that is shown without a task. */
  taskId: string | null
  origin: DiffViewState
  /** The session that the changes are looked at from. It gets the comments, unless the person chooses another one. */
  sessionId: string | undefined
  /** At least one. */
  worktrees: readonly ChangesWorktree[]
  /** Over the page, or alone in a window. */
  presentation: 'overlay' | 'window'
  /** Absent where the page can't close itself. */
  onClose: (() => void) | undefined
  onPopOut?: ((origin: DiffViewState, sessionId?: string) => void) | undefined
  restoreFocus?: () => void
}

/** Reads, comments, mends, stages and commits the changes of a task's worktrees. */
export function ChangesReview({
  taskId,
  origin,
  sessionId,
  worktrees,
  presentation,
  onClose,
  onPopOut,
  restoreFocus,
}: ChangesReviewProps) {
  const t = useTranslation()
  const review = useRef<ReviewHandle>(null)
  // Remembers the origin it was pushed over. When the host passes another origin the two no longer
  // match, and the pushed request lapses without being cleared.
  const [pushed, setPushed] = useState<{ over: DiffViewState; request: ViewRequest }>()
  // Kept in state so that request stays the same object from render to render while the origin
  // does.
  const [given, setGiven] = useState<ViewRequest>({ origin, isPushed: false })
  const [mode, setMode] = useState<ChangesPanelMode>('changes')
  // Adjusted while rendering, so the children aren't drawn with the old origin. Origins are
  // compared by identity: an equal but new object counts as a new request and drops a pushed one,
  // so hosts should keep theirs stable.
  if (given.origin !== origin) {
    setGiven({ origin, isPushed: false })
    if (origin.commitMode) setMode('changes')
  }
  const request = pushed?.over === origin ? pushed.request : given

  useEffect(() => {
    if (origin.commitMode) openCommitForm(origin.worktreeResourceId)
  }, [origin])
  const { worktreeResourceId } = origin
  useEffect(() => {
    if (sessionId !== undefined) noteShownSession(worktreeResourceId, sessionId)
  }, [worktreeResourceId, sessionId])
  const [treeWanted, setTreeWanted] = useState(() => origin.treeVisible ?? treeVisibility.get())
  const layout = useFileViewerLayout(treeWanted, setTreeWanted, 'changes')
  const { maximized, setMaximized } = layout
  const hasRoomForTree = useRoomForTree()
  // An unknown resourceId falls back to the first worktree, which is why the list must not be
  // empty.
  const worktree = worktrees.find(({ resourceId }) => resourceId === request.origin.worktreeResourceId) ?? worktrees[0]!

  // Closing goes through the review's leave while one is mounted, and runs onClose directly
  // otherwise. Without onClose nothing happens.
  const close = () => {
    if (onClose && review.current) review.current.leave(onClose)
    else onClose?.()
  }
  const isOverlay = presentation === 'overlay'
  const contents = (
    <WorktreeReview
      key={worktree.resourceId}
      ref={review}
      taskId={taskId}
      worktree={worktree}
      worktrees={worktrees}
      request={request}
      onRequest={(next) => setPushed({ over: origin, request: next })}
      mode={mode}
      onModeChange={setMode}
      frame={{
        treeShown: layout.treeShown && hasRoomForTree,
        treeWanted,
        treeWidthPct: layout.treeWidthPct,
        toggleTree: layout.toggleTree,
        measureBody: layout.measureBody,
        maximize: isOverlay ? { isOn: maximized, toggle: () => setMaximized(!maximized) } : undefined,
        onPopOut,
        onClose: close,
        isClosable: onClose !== undefined,
      }}
    />
  )
  if (!isOverlay) {
    return (
      <section
        data-code-keys=""
        className={styles.window}
        onKeyDown={(event) => {
          // Leaves alone an Escape that something inside has handled, or that belongs to an input
          // method's composition. The default is prevented only when the review answers that it
          // used the key.
          const isEscape = event.key === 'Escape' && !event.defaultPrevented && !event.nativeEvent.isComposing
          if (isEscape && review.current?.handleEscape()) event.preventDefault()
        }}
      >
        {contents}
      </section>
    )
  }
  return (
    <OverlayFrame
      label={t('changesOverlay.modeChanges')}
      maximized={maximized}
      layout={layout}
      onEscape={() => review.current?.handleEscape() ?? false}
      onClose={close}
      {...(restoreFocus && { restoreFocus })}
    >
      {contents}
    </OverlayFrame>
  )
}
