import { late, trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import type { ChangesViews } from '#ui/tasks/resources/changes-views.ts'

/** What task pages mount of the views of changes and files. Each loads when it is first shown; one that is missing isn't built. */
export const changesViews: Partial<ChangesViews> = {
  TaskChanges: late(trackLazyResidency(() => import('./overlay/changes-overlay.tsx'), 'ChangesOverlay')),
  ChangesOverlay: late(trackLazyResidency(() => import('./overlay/changes-view.tsx'), 'ChangesView')),
  FileOverlay: late(trackLazyResidency(() => import('./files/overlay/file-overlay.tsx'), 'FileOverlay')),
  ChangesPanel: late(trackLazyResidency(() => import('./panel/worktree-changes-panel.tsx'), 'WorktreeChangesPanel')),
  NoteComments: late(trackLazyResidency(() => import('./review/notes/note-comments.tsx'), 'NoteComments')),
  UpdateDialog: late(trackLazyResidency(() => import('./sync/update/update-dialog.tsx'), 'UpdateDialog')),
}
