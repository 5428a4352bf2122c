import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import type { CodeSelectionController } from '#ui/changes/code/selection/code-selection.ts'

/** A text that is shown whole, for whoever leads to places in it. */
export interface FileCodeView {
  itemId: string
  surface: SelectionSurface
  selection: CodeSelectionController
  /** Answers false where nothing is selected. */
  commentOnSelection: () => boolean
}

/** Hears of the view of each text, and when it is gone. */
export type OnFileCodeView = (view: FileCodeView | undefined) => void
