import { useMemo } from 'react'
import { baseName } from '#common/text/base-name.ts'
import type { FileLocation } from '#contract/requests/directories.ts'
import { useTaskResources } from '#ui/tasks/data/task-resources.ts'
import type { ChangesOverlayViewProps } from '#ui/tasks/resources/changes-views.ts'
import { toChangesWorktree, type ChangesWorktree } from '../data/changes-worktree.ts'
import { ChangesReview } from './changes-review.tsx'
import { wholeFileOrigin } from './controller/whole-file-origin.ts'

/** A file among the changes of the worktree that holds it. */
export function ChangesView({ location, taskId, request, onClose, restoreFocus }: ChangesOverlayViewProps) {
  const { data: resources } = useTaskResources(taskId)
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
      line={request.line}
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

interface PathChangesOverlayProps {
  taskId: string | null
  worktree: ChangesWorktree
  /** The file to begin with, from the worktree's root. */
  path: string
  line: number | undefined
  onClose: () => void
  restoreFocus: () => void
}

/** The changes of a worktree, whether a task has it or not. */
export function PathChangesOverlay({ taskId, worktree, path, line, ...overlay }: PathChangesOverlayProps) {
  const { resourceId } = worktree
  const origin = useMemo(
    // It may have no changes.
    () => wholeFileOrigin(resourceId, path, line),
    [resourceId, path, line],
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
