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

/** Which file is to be shown, and who asks. */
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
  /** The one on screen beside them. */
  shownSession: Pick<SessionRecord, 'id' | 'worktreeId'> | undefined
  onClose: () => void
  /** They can go on in a window of their own, where there are windows. */
  canPopOut?: boolean
}

/** The person's comments on a note's lines, each below the block that it is about, and the way to write one. */
export interface NoteCommentsProps {
  taskId: string
  note: Note
  /** Holds the drawn note. `sourceLinesOfNode` tells which lines a place of it shows. */
  body: RefObject<HTMLElement | null>
}

export type UpdateOperation = 'rebase' | 'merge'

/** Brings a worktree's branch up to date with its target, by the operation that the person prefers. */
export interface UpdateDialogProps {
  worktreePath: string
  operation: UpdateOperation
  onClose: () => void
}

/** Each is there once it is built. */
export interface ChangesViews {
  TaskChanges: ComponentType<TaskChangesViewProps>
  ChangesPanel: ComponentType<WorktreeChangesPanelProps>
  ChangesOverlay: ComponentType<ChangesOverlayViewProps>
  FileOverlay: ComponentType<FileOverlayViewProps>
  NoteComments: ComponentType<NoteCommentsProps>
  UpdateDialog: ComponentType<UpdateDialogProps>
}
