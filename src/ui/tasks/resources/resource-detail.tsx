/*
 * Picks the view for the resource that a selection names. The id is looked up among the task's
 * resources on each render, and the kind of the record found decides which detail component gets
 * it. The switch also narrows the type, so each component receives a record of its own kind. An id
 * that isn't in the list ends in the empty state.
 */
import type { ReactNode } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { TaskSelection } from '#ui/work/tasks/selection.ts'
import type { OpenChanges } from '#ui/work/git/changes-views.ts'
import { DetailEmptyState } from './detail/detail-frame.tsx'
import type { DetailTitleRow } from './detail/title-row.ts'
import { FileDetail } from './files/file-detail.tsx'
import { FolderDetail } from './folders/folder-detail.tsx'
import { LinkDetail } from './links/link-detail.tsx'
import { NoteView, type NoteTitleMode } from './notes/note-view.tsx'
import { WorktreeDetailPane } from './worktrees/worktree-detail.tsx'

export interface ResourceDetailProps {
  taskId: string
  selection: Extract<TaskSelection, { kind: 'resource' }>
  /** All that the task is bound to. */
  resources: readonly TaskResourceRecord[]
  onOpenChanges: OpenChanges
  /** Whoever shows the pane names the folder. */
  chromeless?: boolean
  /**
   * Reaches the note view alone, as chromeless reaches the folder view alone; the other kinds
   * ignore them.
   */
  noteTitle?: NoteTitleMode
  /** In place of the resource's own title. */
  titleRow?: DetailTitleRow | undefined
  /** Leads from a worktree to the task's others. */
  worktreeSwitcher?: ReactNode
}

/** Shows one resource of a task, whatever it is. */
export function ResourceDetail({
  taskId,
  selection,
  resources,
  onOpenChanges,
  chromeless = false,
  noteTitle = 'row',
  titleRow,
  worktreeSwitcher,
}: ResourceDetailProps) {
  const resource = resources.find(({ id }) => id === selection.resourceId)
  // A resource that wasn't found makes this undefined, which has a case of its own below, so no
  // check is needed before the switch.
  switch (resource?.kind) {
    case 'worktree':
      // The key makes React mount a new pane when the selection moves from one worktree to
      // another, so no state of the first is carried over. The other kinds do the same.
      return (
        <WorktreeDetailPane
          key={resource.id}
          taskId={taskId}
          worktree={resource}
          onOpenChanges={onOpenChanges}
          titleRow={titleRow}
          worktreeSwitcher={worktreeSwitcher}
        />
      )
    case 'folder':
      return <FolderDetail key={resource.id} folder={resource} titleRow={titleRow} chromeless={chromeless} />
    case 'file':
      return <FileDetail key={resource.id} taskId={taskId} file={resource} titleRow={titleRow} />
    case 'note':
      return (
        <NoteView
          key={resource.id}
          taskId={taskId}
          resource={resource}
          variant="document"
          noteTitle={noteTitle}
          titleRow={titleRow}
        />
      )
    case 'link':
      return <LinkDetail key={resource.id} taskId={taskId} url={resource.url} titleRow={titleRow} />
    // Also what remains when the selected resource has been removed from the task.
    case undefined:
      return <DetailEmptyState />
  }
}
