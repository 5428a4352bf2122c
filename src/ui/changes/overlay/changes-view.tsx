import { useMemo } from 'react'
import { baseName } from '#common/text/base-name.ts'
import type { FileLocation } from '#contract/requests/directories.ts'
import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import type { ChangesOverlayViewProps } from '#ui/work/git/changes-views.ts'
import { toChangesWorktree, type ChangesWorktree } from '../data/changes-worktree.ts'
import { ChangesReview, type ChangesReviewProps } from './changes-review.tsx'
import { wholeFileOrigin } from './controller/whole-file-origin.ts'
import { useChangesPopOut } from './use-changes-pop-out.ts'

/** A file among the changes of the worktree that holds it. */
export function ChangesView({ location, taskId, request, onClose, restoreFocus }: ChangesOverlayViewProps) {
  const { data: resources } = useTaskResources(taskId)
  const popOut = useChangesPopOut(taskId)
  const { container } = location
  if (container?.kind !== 'worktree' || !resources) return null
  // Comments belong to the task's worktree; any other one is only read here.
  const own = resources.find(
    (resource) =>
      resource.kind === 'worktree' && resource.worktreeId === container.worktreeId && resource.path !== null,
  )
  const worktree = own?.kind === 'worktree' ? toChangesWorktree(own) : undefined
  return (
    <PathChangesOverlay
      taskId={worktree ? taskId : null}
      worktree={worktree ?? worktreeOfContainer(container)}
      path={container.relPath}
      isFolder={location.kind === 'directory'}
      line={request.line}
      onPopOut={worktree && popOut}
      onClose={onClose}
      restoreFocus={restoreFocus}
    />
  )
}

const worktreeOfContainer = ({
  rootPath: path,
  repoId,
  worktreeId,
}: Extract<FileLocation['container'], { kind: 'worktree' }>): ChangesWorktree => ({
  resourceId: path,
  worktreeId: worktreeId ?? path,
  repoId,
  repoName: baseName(path),
  path,
  branch: null,
})

const folderOrigin = (worktreeResourceId: string, folder: string): DiffViewState => ({
  worktreeResourceId,
  scope: { kind: 'all' },
  selection: [],
  ...(folder === '' ? { root: true } : { folder }),
})

interface PathChangesOverlayProps {
  taskId: string | null
  worktree: ChangesWorktree
  /** What to begin with, from the worktree's root. */
  path: string
  isFolder: boolean
  line: number | undefined
  /** Absent where they can't have a window of their own. */
  onPopOut: ChangesReviewProps['onPopOut']
  onClose: () => void
  restoreFocus: () => void
}

/** The changes of a worktree, whether a task has it or not. */
export function PathChangesOverlay({ taskId, worktree, path, isFolder, line, ...overlay }: PathChangesOverlayProps) {
  const { resourceId } = worktree
  const origin = useMemo(
    // A file may have no changes.
    () => (isFolder ? folderOrigin(resourceId, path) : wholeFileOrigin(resourceId, path, line)),
    [resourceId, path, isFolder, line],
  )
  const worktrees = useMemo(() => [worktree], [worktree])
  return (
    <ChangesReview
      {...overlay}
      taskId={taskId}
      origin={origin}
      sessionId={undefined}
      worktrees={worktrees}
      presentation="overlay"
    />
  )
}
