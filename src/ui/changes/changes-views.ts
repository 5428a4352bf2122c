import { late } from '#ui/foundation/start/lazy-module.tsx'
import type { ChangesViews } from '#ui/work/git/changes-views.ts'

/** What task pages mount of the views of changes and files. Each loads when it is first shown; one that is missing isn't built. */
export const changesViews: Partial<ChangesViews> = {
  TaskChanges: late(() => import('./overlay/changes-overlay.tsx'), 'ChangesOverlay'),
  ChangesOverlay: late(() => import('./overlay/changes-view.tsx'), 'ChangesView'),
  FileOverlay: late(() => import('./files/overlay/file-overlay.tsx'), 'FileOverlay'),
  ChangesPanel: late(() => import('./panel/worktree-changes-panel.tsx'), 'WorktreeChangesPanel'),
  NoteComments: late(() => import('./review/notes/note-comments.tsx'), 'NoteComments'),
  UpdateDialog: late(() => import('./sync/update/update-dialog.tsx'), 'UpdateDialog'),
}
