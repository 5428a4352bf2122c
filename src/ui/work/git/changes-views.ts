import type { ComponentType, RefObject } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import type { FileLocation } from '#contract/requests/directories.ts'
import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import type { Note } from '../notes/note-edits.ts'

/** Opens the task's changes. */
export type OpenChanges = (origin: DiffViewState) => void

/** The changes of one worktree, and how its branch stands to its remote and its target. */
export interface WorktreeChangesPanelProps {
  taskId: string
  repoId: string
  worktreePath: string
  worktreeResourceId: string
  title: string
  onOpenChanges: OpenChanges
}

/** A file to show, and where it was opened from. */
export interface FileRequest {
  path: string
  source: 'menu' | 'tab' | 'link'
  line?: number
}

export interface FileOverlayViewProps {
  request: FileRequest
  taskId: string
  /** Gives the focus back to where the file was opened from. */
  restoreFocus: () => void
  onClose: () => void
}

/** A file among the changes of the worktree that holds it. */
export type ChangesOverlayViewProps = FileOverlayViewProps & { location: FileLocation }

/** The changes of a task's worktrees, over its page. */
export interface TaskChangesViewProps {
  taskId: string
  origin: DiffViewState
  worktrees: readonly WorktreeResource[]
  /** The session that is on screen beside the changes. */
  shownSession: Pick<SessionRecord, 'id' | 'worktreeId'> | undefined
  onClose: () => void
  /** The changes can be moved into a window of their own. */
  canPopOut?: boolean
}

/** Shows comments on a note's lines below their blocks, and lets the person write one. */
export interface NoteCommentsProps {
  taskId: string
  note: Note
  /** The element that holds the drawn note. `sourceLinesOfNode` tells which source lines a node in it shows. */
  body: RefObject<HTMLElement | null>
}

export type UpdateOperation = 'rebase' | 'merge'

/** The dialog that updates a worktree's branch from its target. */
export interface UpdateDialogProps {
  worktreePath: string
  operation: UpdateOperation
  onClose: () => void
}

/** The views of changes that the task's page embeds. `src/ui/changes` provides them, which lies on a higher floor. */
export interface ChangesViews {
  TaskChanges: ComponentType<TaskChangesViewProps>
  ChangesPanel: ComponentType<WorktreeChangesPanelProps>
  ChangesOverlay: ComponentType<ChangesOverlayViewProps>
  FileOverlay: ComponentType<FileOverlayViewProps>
  NoteComments: ComponentType<NoteCommentsProps>
  UpdateDialog: ComponentType<UpdateDialogProps>
}
