import type { DiffViewState } from '#ui/foundation/helpers/diff-view-state.ts'
import { untouchedSection } from '#ui/changes/tree/model/tree-rows.ts'

/** Shows one file whole, whether it has changes or not. */
export const wholeFileOrigin = (worktreeResourceId: string, path: string, line: number | undefined): DiffViewState => ({
  worktreeResourceId,
  scope: { kind: 'all' },
  treeMode: 'all-files',
  selection: [{ path, section: untouchedSection }],
  view: 'file',
  file: path,
  pinnedScope: true,
  ...(line !== undefined && { line }),
})
