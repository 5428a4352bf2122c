import type { DiffScope } from '#ui/foundation/helpers/diff-scope.ts'

export type ChangesPanelMode = 'changes' | 'files' | 'comments'

/** One preference for every changes panel. */
export type ListLayout = 'flat' | 'tree'

/** What a mode comes back with after the other was shown. */
export interface HeldPanelState {
  scope: DiffScope
  /** A commit where a selection of a run of commits began. */
  runAnchor: string | null
  activeFile: string | null
}

export interface ChangesPanelState extends HeldPanelState {
  /** `all-files` goes with the scope `all` only. */
  treeMode: 'changed' | 'all-files'
  /** As typed. */
  filter: string
  searchOpen: boolean
  /** Only while all files are shown. */
  heldChanges: HeldPanelState | null
  /** Only while the changes are shown. */
  heldFiles: HeldPanelState | null
}
