import type { RefObject } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import type { ListSelection, ListSelectionAction } from '#ui/foundation/helpers/list-selection.ts'
import type { ChangesWorktree } from '../data/changes-worktree.ts'
import type { ScopeFiles } from '../data/scope-files.ts'
import type { EditController } from '../edits/edit-controller.ts'
import type { ChangesPanelAction, ChangesPanelMode, ChangesPanelState } from './panel-state.ts'

/** What the view around the sidebar asks of its list of files. */
export interface FileListHandle {
  /** A folder's path ends in a slash. Answers false when it gave up. */
  revealPath: (path: string, options?: { focus?: boolean; expand?: boolean }) => boolean
  /** Answers whether it could take the focus. */
  focus: () => boolean
  /** Opens the filter, or goes to it. */
  focusFilter: () => void
  /** The files as they are listed, without folders. */
  order: () => readonly FileKey[]
}

/** `ChangesSidebar` of this folder, beside the viewer of the changes overlay. */
export interface ChangesSidebarProps {
  /** Null for a repository that is shown without a task: nobody can be told of comments there. */
  taskId: string | null
  worktree: ChangesWorktree
  worktrees: readonly ChangesWorktree[]
  mode: ChangesPanelMode
  onModeChange: (mode: ChangesPanelMode) => void
  state: ChangesPanelState
  /** Asks first when an unsaved edit would leave the view. */
  dispatch: (action: ChangesPanelAction) => void
  files: ScopeFiles
  selection: ListSelection<FileKey>
  select: (action: ListSelectionAction<FileKey>) => void
  edits: EditController | undefined
  onOpenComment: (item: ReviewItem) => void
  /** Closes what lies over the page; undefined for a panel in the page itself. */
  closeView: (() => void) | undefined
  list: RefObject<FileListHandle | null>
}
