import type { EditorAdapter } from '../code/selection-surface.ts'
import type { ViewerItem } from '../code/viewer-item.ts'

/** `refused`: the file changed on disk since the edit began. The edit stays, as it does after `failed`. */
export type SaveOutcome = 'saved' | 'refused' | 'failed'

export interface UnsavedEdit {
  itemId: string
  path: string
}

/** Edits of the working copy, where its files are shown. */
export interface EditController {
  /** The file that an edit of this item writes; nothing when it can't be edited. */
  editTarget: (item: ViewerItem) => string | undefined
  editedItems: () => readonly UnsavedEdit[]
  /** Answers the function that ends it. */
  onEditsChanged: (listener: () => void) => () => void
  /** Saves the text as it stands, and goes on editing. */
  saveItem: (itemId: string) => Promise<SaveOutcome>
  /** Ends the edits of these files, or all. */
  finishAll: (action: 'accept' | 'reject', paths?: readonly string[]) => Promise<readonly SaveOutcome[]>
  /** The item as the renderer gets it. `awaiting`: its colours are still being prepared. */
  handItem: (item: ViewerItem, target: string | undefined, awaiting: boolean) => ViewerItem
  /** Edits of items that are no longer shown are set aside. */
  retainItems: (ids: ReadonlySet<string>) => void
  /** The person took them away (discarded, deleted, took a side of a conflict), so their edits go without a warning. */
  dropPaths: (paths: readonly string[]) => void
  armedEditor: (itemId: string) => EditorAdapter | undefined
}
