/*
 * Builds the edit controller of one worktree and ties it to React. Saves go to the back end's git
 * client, kept edits come from the store of that worktree, and failures reach the person as
 * toasts. A view creates its controller once on mount and reads the unsaved edits by subscribing
 * to it.
 */
import { useState, useSyncExternalStore } from 'react'
import { errorMessage } from '#common/text/error-message.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { createEditController, type EditController, type UnsavedEdit } from './edit-controller.ts'
import { keptEditsOf } from './kept-edits.ts'

const refusalShownMs = 12_000

/** The file may not come back to any view, so what was typed can be copied at once. */
export function warnOfEditSetAside(worktreePath: string, path: string): void {
  toast.warning({
    id: `edit-set-aside:${path}`,
    title: translate('changesOverlay.editSetAside', { path }),
    showCopy: true,
    copyPayload: keptEditsOf(worktreePath).find(path)?.text,
  })
}

/** Edits of the files of one worktree, for one view. */
export const createWorktreeEdits = ({ git }: Pick<BackendClient, 'git'>, worktreePath: string): EditController =>
  createEditController({
    save: (request) => git.writeWorktreeFile(worktreePath, request),
    kept: keptEditsOf(worktreePath),
    // Tells a stale edit from other failures by its error code.
    isRefusal: (err) => errorCodeOf(err) === 'STALE_EDIT',
    onSaveFailed(path, outcome, err) {
      // Both kinds of failure share this id, one for each path.
      const id = `edit-not-saved:${path}`
      if (outcome === 'refused') {
        const title = translate('changesOverlay.editFileChangedAction')
        toast.warning({ id, title, message: path, duration: refusalShownMs })
      } else {
        // Without an error to quote, the path alone is the message.
        const message = err === undefined ? path : `${path}: ${errorMessage(err)}`
        toast.error({ id, title: translate('changesOverlay.editSaveFailed'), message, cause: err })
      }
    },
    onSetAside: (path) => warnOfEditSetAside(worktreePath, path),
  })

/** Mount the view anew for another worktree. */
export function useEditController(worktreePath: string): EditController {
  const client = useBackendClient()
  // The initializer runs only on mount, so a later `worktreePath` has no effect on these edits.
  const [edits] = useState(() => createWorktreeEdits(client, worktreePath))
  return edits
}

/**
 * Both functions are taken off the controller, so they can't rely on `this`. `editedItems` has to
 * return the same array until something changes, or React would render again without end.
 */
export const useUnsavedEdits = ({ onEditsChanged, editedItems }: EditController): readonly UnsavedEdit[] =>
  useSyncExternalStore(onEditsChanged, editedItems)
