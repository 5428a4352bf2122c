export interface ChangesFileKey {
  path: string
  section: string
}

interface ChangesViewSettings<Scope, View extends string> {
  worktreeResourceId: string
  scope: Scope
  treeVisible: boolean
  treeMode: 'changed' | 'all-files'
  view: View
}

export interface ChangesViewInput<Scope, View extends string> extends ChangesViewSettings<Scope, View> {
  selection: readonly ChangesFileKey[]
  openFile?: ChangesFileKey | null | undefined
  /** In the open file. */
  line?: number | undefined
  file?: string | undefined
  /** A selection that was handed over from elsewhere, and isn't shown yet. */
  incoming?: readonly ChangesFileKey[] | null | undefined
}

export interface ChangesViewState<Scope, View extends string> extends ChangesViewSettings<Scope, View> {
  selection: readonly ChangesFileKey[]
  pinnedScope: true
  incoming?: true
  line?: number
  file?: string
}

/** What a changes view hands over to be restored, or to be opened again in a window of its own. */
export function buildChangesViewState<Scope, View extends string>(
  input: ChangesViewInput<Scope, View>,
): ChangesViewState<Scope, View> {
  const { worktreeResourceId, scope, treeVisible, treeMode, view, incoming, line, file } = input
  const open = incoming ? undefined : input.openFile
  const selection = incoming ?? input.selection
  const isOther = ({ path, section }: ChangesFileKey) => path !== open?.path || section !== open.section
  return {
    worktreeResourceId,
    scope,
    selection: open ? [open, ...selection.filter(isOther)] : selection,
    pinnedScope: true,
    treeVisible,
    treeMode,
    view,
    ...(incoming && { incoming: true }),
    ...(open && view === 'file' && line !== undefined && { line }),
    ...(file !== undefined && { file }),
  }
}
